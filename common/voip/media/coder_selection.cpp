#include "common/voip/channel_event.h"

#include <algorithm>

namespace tarv_os {

namespace {

uint16_t sc_flag(const coder_config& settings) {
    return settings.sc ? coder_entry::silence_compression : 0;
}

coder_entry own_entry(uint16_t coder, const coder_config& settings, const media_address& here) {
    return {.coder = coder,
            .xmit = settings.frame,
            .recv = settings.frame,
            .addr = here.addr,
            .multicast_addr = here.multicast_addr,
            .port = here.port,
            .multicast_port = here.multicast_port,
            .flags = sc_flag(settings)};
}

// Moves entries of an offer to the selection, step by step in our order of preference. A moved
// entry stays in the offer as coder::undefined.
class coder_selection {
public:
    coder_selection(channels& offer, const media_address& here) : offer_(offer), here_(here) {}

    void add_switch(const coder_config& general);
    void add_preferred(const coder_config& wanted, coder_match how);
    void add_others(const coder_config& general, const coder_config& nearby, bool mark_own_ports);
    void add_fax();
    void add_dtmf();
    const std::vector<coder_entry>& result() const { return result_; }

private:
    coder_entry* find_preferred(uint16_t coder);
    void complete_address(coder_entry& entry) const;

    channels& offer_;
    const media_address& here_;
    std::vector<coder_entry> result_;
};

void coder_selection::add_switch(const coder_config& general) {
    coder_entry* offered = offer_.find_coder(coder::switch_pcm);
    if (!offered)
        return;
    offered->coder = coder::undefined;
    if (general.switch_pcm)
        result_.push_back(own_entry(coder::switch_pcm, general, here_));
}

// The first codec of the family, else the first of the offer, unless that is DTMF.
coder_entry* coder_selection::find_preferred(uint16_t coder) {
    const auto of_family = std::ranges::find_if(offer_.coders, [&](const coder_entry& entry) {
        return coder_compatible(coder, entry.coder, coder_match::exclusive);
    });
    if (of_family != offer_.coders.end())
        return &*of_family;
    const auto first =
        std::ranges::find_if(offer_.coders, [](const coder_entry& e) { return e.coder; });
    return first == offer_.coders.end() || first->coder == coder::dtmf ? nullptr : &*first;
}

void coder_selection::add_preferred(const coder_config& wanted, coder_match how) {
    coder_entry* preferred = wanted.coder ? find_preferred(wanted.coder) : nullptr;
    if (!preferred)
        return;
    const uint16_t coder = preferred->coder;
    const auto take = [&](coder_entry& entry) {
        coder_entry taken = own_entry(entry.coder, wanted, here_);
        taken.flags |= entry.flags;
        taken.pt = entry.pt;
        if (coder == coder::t38udp)
            taken.port = here_.t38_port;
        result_.push_back(taken);
        entry.coder = coder::undefined;
    };
    take(*preferred);
    for (coder_entry& entry : offer_.coders)
        if (coder_compatible(coder, entry.coder, how))
            take(entry);
}

// Fills in our address where the offer has none.
void coder_selection::complete_address(coder_entry& entry) const {
    if (!entry.port || ip_addr_is_unspecified(entry.addr))
        entry.addr = here_.addr;
    if (!entry.port)
        entry.port = here_.port;
    if (!entry.multicast_port) {
        entry.multicast_port = here_.multicast_port;
        entry.multicast_addr = here_.multicast_addr;
    }
}

void coder_selection::add_others(const coder_config& general, const coder_config& nearby,
                                 bool mark_own_ports) {
    constexpr uint64_t pictures =
        coder_bit(coder::h264) | coder_bit(coder::jrfb) | coder_bit(coder::data);
    uint64_t wanted = 0;
    if (!general.exclusive)
        wanted |= ~(pictures | t38_coders | coder_bit(coder::dtmf) | coder_bit(coder::undefined));
    if (!general.audio_only)
        wanted |= pictures;

    for (coder_entry& entry : offer_.coders) {
        if (!(coder_bit(entry.coder) & wanted))
            continue;
        coder_entry taken = entry;
        taken.number = 0; // a selection has no stream number and no rate
        taken.rate = 0;
        if (!taken.xmit) {
            const bool is_near = coder_compatible(nearby.coder, taken.coder, coder_match::related);
            const coder_config& settings = is_near ? nearby : general;
            taken.xmit = taken.recv = settings.frame;
            taken.flags |= sc_flag(settings);
        }
        if (mark_own_ports && (taken.port || taken.multicast_port))
            taken.flags |= coder_entry::remote;
        complete_address(taken);
        result_.push_back(taken);
        entry.coder = coder::undefined;
    }
}

void coder_selection::add_fax() {
    if (offer_.find_coder(coder::t38udp))
        result_.push_back({.coder = coder::t38udp, .addr = here_.addr, .port = here_.t38_port});
}

void coder_selection::add_dtmf() {
    for (const coder_entry& entry : offer_.coders)
        if (entry.coder == coder::dtmf)
            result_.push_back(
                {.coder = coder::dtmf, .addr = here_.addr, .port = here_.port, .pt = entry.pt});
}

} // namespace

void channels::select(const coder_config& general, const coder_config& nearby, peer_place peer,
                      const media_address& here) {
    const coder_config& wanted = peer == peer_place::nearby && nearby.coder ? nearby : general;
    if (coders.empty()) {
        add_coder(own_entry(wanted.coder, wanted, here));
        return;
    }
    coder_selection selection(*this, here);
    selection.add_switch(general);
    selection.add_preferred(wanted,
                            general.exclusive ? coder_match::exclusive : coder_match::related);
    selection.add_others(general, nearby, type == channels_type::local);
    if (general.fax)
        selection.add_fax();
    selection.add_dtmf();
    coders = selection.result();
}

} // namespace tarv_os

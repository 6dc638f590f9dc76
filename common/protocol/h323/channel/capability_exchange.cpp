#include "common/protocol/h323/channel/capability_exchange.h"

#include <map>

namespace tarv_os {

using capability_kind = h245_capability::kind;

// ---- Our sets

void capability_exchange::count_as(uint8_t number) {
    last_number_ = number;
    ++tcs_ack_;
    own_sent_ = true;
}

h245_capability_set capability_exchange::count(h245_capability_set set) {
    set.sequence = last_number_ ? *last_number_ + 1 : 0;
    count_as(set.sequence);
    return set;
}

void capability_exchange::send_tcs(const channels& own, bool h235_media) {
    h245_capability_set set;
    const auto add = [&](h245_capability entry) {
        entry.number = static_cast<uint16_t>(set.table.size());
        set.table.push_back(entry);
        return entry.number;
    };
    std::vector<uint16_t> coders;
    for (const coder_entry& entry : own.coders) {
        if (!h245_has_capability(entry.coder))
            continue;
        const h245_media media = media_of(own, entry, entry.recv, h235_media);
        coders.push_back(add({.what = capability_kind::media, .media = media}));
        if (h235_media)
            coders.back() =
                add({.what = capability_kind::security, .media = media, .secured = coders.back()});
    }
    if (!coders.empty())
        set.alternatives.push_back(std::move(coders));
    set.alternatives.push_back(
        {add({.what = capability_kind::strings}), add({.what = capability_kind::dtmf})});
    transport_.send(count(std::move(set)));
}

// A forwarded capability set keeps its number. If our previous set had the same number, the
// forwarded one gets the next number: the peer would otherwise take it for a retransmission.
packet capability_exchange::pass_on(packet set) {
    constexpr size_t place_of_number = 2;
    const auto number = static_cast<uint8_t>(h245_tag::on(set).number);
    const bool repeats = number == last_number_;
    count_as(number + repeats);
    if (!repeats)
        return set;
    std::string octets = set.bytes_only().str();
    octets.at(place_of_number) = static_cast<char>(number + 1);
    packet renumbered(octets);
    renumbered.set_sort_key(set.sort_key());
    return renumbered;
}

// ---- The peer's sets

void capability_exchange::store(h245_capability_set set, packet encoded) {
    set_ = std::move(set);
    encoded_ = std::move(encoded);
    peer_.reset();
}

void capability_exchange::read_fax(const h245_capability& entry) {
    constexpr uint32_t v3_fax_rate = 200;
    if (peer_fax_ != coder::t38udp)
        peer_fax_ = entry.media.coder;
    v3_fax_ |= entry.media.coder == coder::t38tcp && entry.bit_rate == v3_fax_rate;
}

void capability_exchange::read(bool fax_allowed) {
    if (peer_ || !encoded_)
        return;
    channels& peer = peer_.emplace(channels{.type = channels_type::h323});
    peer_fax_ = 0;
    std::map<uint16_t, const h245_capability*> entries;
    for (const h245_capability& entry : set_.table) {
        const bool fax = coder_bit(entry.media.coder) & t38_coders;
        if (fax && !fax_allowed)
            continue;
        entries[entry.number] = &entry;
        peer_accepts_dtmf_ |= entry.what == capability_kind::dtmf;
        if (fax)
            read_fax(entry);
        if (entry.media.coder == coder::switch_pcm) {
            peer.id = entry.media.switch_id;
            peer.device = entry.media.switch_device;
        }
    }

    for (const auto& alternatives : set_.alternatives)
        for (const uint16_t number : alternatives) {
            const h245_capability* entry = entries[number];
            if (entry && entry->what == capability_kind::security)
                entry = entries[entry->secured];
            const uint16_t named = entry ? entry->media.coder : 0;
            if (named && named != coder::t38udp && !peer.find_coder(named))
                peer.add_coder({.coder = named, .recv = entry->media.packet_time});
        }
    if (peer_fax_ == coder::t38udp)
        peer.add_coder({.coder = coder::t38udp});
}

capability_exchange::match capability_exchange::common_coder(const channels& own, bool master,
                                                             uint16_t wanted) const {
    for (const coder_entry& preferred : (master ? own : *peer_).coders)
        for (const coder_entry& other : (master ? *peer_ : own).coders) {
            const match pair = master ? match{&preferred, &other} : match{&other, &preferred};
            if (h245_has_capability(pair.own->coder) &&
                entries_match(own, *pair.own, *peer_, *pair.peer) &&
                (!wanted || coder_compatible(wanted, pair.own->coder, coder_match::exclusive)))
                return pair;
        }
    return {};
}

} // namespace tarv_os

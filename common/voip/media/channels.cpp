#include "common/voip/media/channels.h"

#include "common/lib/crypto/random.h"
#include "common/os/kernel.h"

#include <algorithm>

namespace tarv_os {

// ---- The list of codecs

void channels::add_coder(const coder_entry& entry) {
    insert_coder(coders.size(), entry);
}

void channels::insert_coder(size_t index, const coder_entry& entry) {
    if (coders.size() < max_coders)
        coders.insert(coders.begin() + std::min(index, coders.size()), entry);
}

void channels::remove_coder(size_t index) {
    if (index < coders.size())
        coders.erase(coders.begin() + index);
}

coder_entry* channels::coder_at(size_t index) {
    return index < coders.size() ? &coders[index] : nullptr;
}

coder_entry* channels::find_coder(uint16_t coder) {
    const auto found = std::ranges::find(coders, coder, &coder_entry::coder);
    return found == coders.end() ? nullptr : &*found;
}

void channels::add_packet(const packet& other) {
    channels added = decode(other);
    uint64_t kinds = 0;
    for (const coder_entry& entry : added.coders) {
        add_coder(entry);
        kinds |= coder_bit(entry.coder);
    }
    if (kinds & audio_coders) {
        key = added.key;
        audio = std::move(added.audio);
    }
    if (kinds & video_coders)
        video = std::move(added.video);
    if (kinds & collaboration_coders)
        collab = std::move(added.collab);
    if (kinds & t38_coders)
        t38 = std::move(added.t38);
}

void channels::set_media_addr(const ip_addr& addr, uint16_t port, uint16_t t38_port) {
    for (coder_entry& entry : coders) {
        if (entry.flags & coder_entry::remote)
            continue;
        const bool keeps_port = entry.port && ip_addr_is_unspecified(entry.addr);
        entry.addr = addr;
        if (!keeps_port)
            entry.port = entry.coder == coder::t38udp ? t38_port : port;
    }
}

// The smaller packet size. 0 means that none is set.
static uint16_t common_size(uint16_t own, uint16_t other) {
    return own ? std::min(own, other) : other;
}

std::optional<size_t> channels::match_first(const channels& other) {
    for (size_t i = 0; i < other.coders.size(); ++i) {
        const coder_entry& wanted = other.coders[i];
        if (wanted.coder == coder::switch_pcm && device != other.device)
            continue;
        const auto match = std::ranges::find_if(coders, [&](const coder_entry& entry) {
            return entry.rate == wanted.rate &&
                   coder_compatible(wanted.coder, entry.coder, coder_match::exclusive);
        });
        if (match == coders.end())
            continue;
        match->xmit = common_size(match->xmit, wanted.recv);
        match->recv = common_size(match->recv, wanted.xmit);
        std::swap(*match, coders.front());
        return i;
    }
    return {};
}

// The first audio codec in `from` that `other` has, too. Returns 0 if there is none.
static uint16_t first_common_audio(const channels& from, const channels& other) {
    for (const coder_entry& entry : from.coders)
        if (coder_bit(entry.coder) & audio_coders &&
            std::ranges::any_of(other.coders, [&](const coder_entry& each) {
                return coder_compatible(entry.coder, each.coder, coder_match::exclusive);
            }))
            return entry.coder;
    return 0;
}

uint16_t channels::coder_for_crossed_offer(const channels& other) const {
    const auto prefers_fax = [](const channels& side) {
        return !side.coders.empty() && coder_bit(side.coders.front().coder) & t38_coders;
    };
    if (prefers_fax(*this) || prefers_fax(other))
        return 0;
    const auto [lower, higher] =
        std::minmax({first_common_audio(*this, other), first_common_audio(other, *this)});
    if (lower == higher)
        return 0;
    return higher == coder::g722 ? higher : lower;
}

// ---- ICE

static std::string random_characters(size_t n) {
    static constexpr char alphabet[] =
        "abcdefghijklmnopqrstuvwxyzABCDEFGHIJKLMNOPQRSTUVWXYZ0123456789+/";
    std::string characters(rounded_up(n, 4), '\0'); // each random number gives four characters
    random_bytes({reinterpret_cast<uint8_t*>(characters.data()), characters.size()});
    for (char& c : characters)
        c = alphabet[c & 63];
    characters.resize(n);
    return characters;
}

void candidate_section::new_credentials() {
    usr = {};
    pwd = {};
    if (candidates.empty())
        return;
    usr = std::string_view(random_characters(4));
    pwd = std::string_view(random_characters(22));
}

void channels::new_ice_credentials() {
    audio.new_credentials();
    t38.new_credentials();
}

// ---- The descriptor of an object's own codecs

guid this_device() {
    guid made{};
    const mac_addr mac = kernel::get_mac();
    std::ranges::copy(mac, made.end() - mac.size());
    return made;
}

static uint32_t next_identity() {
    static uint32_t last = 0;
    return ++last;
}

channel_ctrl::channel_ctrl() : identity_(next_identity()) {}

packet channel_ctrl::make_channels(const offer& what) {
    constexpr uint32_t rate = 8000;
    constexpr uint64_t special =
        t38_coders | coder_bit(coder::switch_pcm) | coder_bit(coder::xparent);
    const coder_list list = get_coders();
    channels made{
        .type = channels_type::local, .id = identity_, .flags = list.flag, .device = this_device()};
    const auto add = [&](uint16_t coder) {
        made.add_coder({.coder = coder, .rate = rate, .pt = coder_payload_type(coder, rate)});
    };
    for (const uint16_t coder : list.coders)
        if (!what.skip_special || !(special & coder_bit(coder)))
            add(coder);
    if (what.dtmf && std::ranges::count(list.coders, coder::dtmf) == 0)
        add(coder::dtmf);
    if (what.red)
        add(coder::red);
    return made.encode();
}

} // namespace tarv_os

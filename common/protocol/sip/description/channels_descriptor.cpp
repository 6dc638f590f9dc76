#include "common/protocol/sip/description/channels_descriptor.h"

#include "common/os/debug.h"
#include "common/protocol/sip/description/sip_media_events.h"
#include "common/protocol/sip/description/sip_sdp_text.h"

#include <algorithm>
#include <map>
#include <ranges>

namespace tarv_os {

namespace {

uint32_t stream_bit(uint16_t number) {
    return 1u << number % 32;
}

// Numbers the streams of a description. Each kind of media has one stream. They are counted from 1,
// in order of appearance.
class stream_numbering {
public:
    explicit stream_numbering(const channels& record) : record_(record) {}

    // Gives the entry the number of its stream. Returns false if its codec belongs to none of these
    // kinds.
    bool assign(coder_entry& entry, std::initializer_list<uint64_t> kinds) {
        const auto kind =
            std::ranges::find_if(kinds, [&](uint64_t k) { return coder_among(k, entry.coder); });
        if (kind == kinds.end())
            return false;
        uint16_t& stream = streams_[*kind];
        if (entry.number)
            stream = entry.number;
        else
            entry.number = stream = stream ? stream : unused();
        return true;
    }

    uint16_t unused() {
        do
            ++last_;
        while (channels_has_stream(record_, last_));
        return last_;
    }

private:
    const channels& record_;
    std::map<uint64_t, uint16_t> streams_;
    uint16_t last_ = 0;
};

// Returns the record's entries with their static payload types (RFC 3551). If the whole record has
// SRTP, each entry is marked as SRTP.
std::vector<coder_entry> entries_for_sdp(const channels& record) {
    const bool all_srtp = record.key.suite && !channels_has_srtp_alternatives(record);
    std::vector<coder_entry> entries = record.coders;
    for (coder_entry& entry : entries) {
        if (const auto fixed = coder_static_payload_type(entry.coder, entry.rate);
            fixed != no_payload_type)
            entry.pt = fixed;
        if (all_srtp)
            entry.flags |= coder_entry::srtp;
    }
    return entries;
}

} // namespace

void channels_descriptor::set_offer(const channels& offer, str::view description,
                                    bool alternatives) {
    const bool keeps_fax =
        side_ == sip_side::peer || coder_among(t38_coders, channels_first_coder(offer));
    stream_numbering streams(offer);
    std::vector<coder_entry> taken;
    for (coder_entry entry : entries_for_sdp(offer)) {
        if (ip_addr_is_multicast(entry.addr)) {
            entry.multicast_addr = std::exchange(entry.addr, {});
            entry.multicast_port = std::exchange(entry.port, 0);
        }
        if (streams.assign(entry, {audio_stream_coders, video_coders, collaboration_coders,
                                   keeps_fax ? t38_coders : 0}))
            taken.push_back(entry);
    }
    copy_all_but_coders(offer, description);
    record.coders = std::move(taken);
    srtp_alternatives = alternatives;
    if (record.type != channels_type::local && channels_has_srtp_alternatives(record))
        mark_srtp_streams();
    if (alternatives && record.type == channels_type::local && channels_has_srtp(record))
        add_srtp_alternatives();
}

// Offers the same audio on two streams, with and without SRTP, for peers that refuse SRTP.
void channels_descriptor::add_srtp_alternatives() {
    if (!channels_has_srtp_alternatives(record)) {
        const uint16_t stream = stream_numbering(record).unused();
        for (coder_entry& entry : record.coders)
            entry.flags &= ~coder_entry::srtp;
        for (coder_entry entry : std::vector(record.coders)) {
            entry.number = stream;
            entry.flags |= coder_entry::srtp;
            if (coder_among(audio_coders, entry.coder))
                record.add_coder(entry);
        }
    }
    mark_srtp_streams();
}

void channels_descriptor::mark_srtp_streams() {
    for (const coder_entry& entry : record.coders)
        if (entry_is_srtp(entry))
            srtp_streams |= stream_bit(entry.number);
}

void channels_descriptor::set_answer(const channels& answer, str::view description) {
    stream_numbering streams(answer);
    std::vector<coder_entry> taken;
    for (coder_entry entry : entries_for_sdp(answer)) {
        if (!entry.coder || (coder_among(t38_coders, entry.coder) && !entry.port))
            continue;
        streams.assign(entry, {audio_stream_coders, video_coders, t38_coders});
        taken.push_back(entry);
    }
    copy_all_but_coders(answer, description);
    record.coders = std::move(taken);
}

void channels_descriptor::copy_all_but_coders(const channels& from, str::view description) {
    if (!set_sdp(description))
        sdp = {};
    srtp_streams = 0;
    record.type = from.type;
    record.key = from.key;
    record.audio = from.audio;
    record.video = from.video;
    record.collab = from.collab;
    record.t38 = from.t38;
}

bool channels_descriptor::has_srtp() const {
    return channels_has_srtp(record) || str::contains(sdp.view(), "a=crypto");
}

bool channels_descriptor::insists_on_srtp() const {
    const sip_sdp_text description(sdp.view());
    return sip_have_only_srtp(description.sections | std::views::transform([](const auto& section) {
                                  return sip_media_line(section);
                              }));
}

bool channels_descriptor::is_srtp_stream(uint16_t number) const {
    return srtp_streams & stream_bit(number);
}

void channels_descriptor::keep_srtp_variant(bool srtp) {
    const auto stays = [&](const coder_entry& entry) {
        return is_srtp_stream(entry.number) == srtp;
    };
    const auto is_audio = [](const coder_entry& entry) {
        return coder_among(audio_stream_coders, entry.coder);
    };
    const auto has_variant = [&](const coder_entry& entry) {
        return std::ranges::any_of(record.coders, [&](const coder_entry& other) {
            return coder_among(audio_coders, other.coder) == is_audio(entry) &&
                   entry_has_port(other) && stays(other) &&
                   (is_audio(entry) || other.coder == entry.coder);
        });
    };
    for (coder_entry& entry : record.coders)
        if (!stays(entry) && has_variant(entry))
            entry.port = 0;
}

void channels_descriptor::drop_srtp() {
    // Without an SRTP key, the alternatives would offer the same audio twice.
    const auto is_alternative = [&](const coder_entry& entry) {
        return is_srtp_stream(entry.number);
    };
    const bool has_plain_audio = !std::ranges::all_of(record.coders, is_alternative);
    if (side_ == sip_side::app && has_plain_audio)
        std::erase_if(record.coders, is_alternative);
    record.key = {};
    record.audio.fingerprint = record.video.fingerprint = {};
    srtp_streams = 0;
    srtp_alternatives = false;
    sdp = video_key = {};
}

void channels_descriptor::clear() {
    record.coders.clear();
    srtp_streams = 0;
    sdp = {};
}

bool channels_descriptor::set_sdp(str::view description) {
    if (description.empty() || description.size() > sdp::max_read)
        return false;
    sdp = text(description);
    video_key = text(sip_sdp_text(description).video_key());
    return true;
}

packet channels_descriptor::get_sdp() const {
    if (sdp.empty())
        return {};
    packet copy(sdp.view());
    copy.set_sort_key(sdp_packet_key);
    return copy;
}

void channels_descriptor::dump() const {
    debug::printf("%s: %u channel(s) encrypted=%x key_mode=%x audio_ice_count=%u "
                  "video_ice_count=%u t38_ice_count=%u",
                  offers() ? "Chnls-Offer" : "Chnls-Answer", record.coders.size(), srtp_streams,
                  record.key.suite, record.audio.candidates.size(), record.video.candidates.size(),
                  record.t38.candidates.size());
    for (const coder_entry& entry : record.coders)
        debug::printf("    %s", coder_entry_text(entry));
}

} // namespace tarv_os

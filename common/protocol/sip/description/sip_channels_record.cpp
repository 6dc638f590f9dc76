#include "common/protocol/sip/description/sip_channels_record.h"

#include <algorithm>

namespace tarv_os {

bool entry_has_address(const coder_entry& entry) {
    return !ip_addr_is_any(entry.addr) || !ip_addr_is_any(entry.multicast_addr);
}

bool entries_share_address(const coder_entry& a, const coder_entry& b) {
    return a.addr == b.addr && a.port == b.port;
}

bool coders_match(uint16_t a, uint16_t b) {
    return a == b || coder_compatible(a, b, coder_match::exclusive);
}

bool same_candidates(const candidate_section& a, const candidate_section& b) {
    const auto same = [](const candidate& x, const candidate& y) {
        return x.addr == y.addr && x.rtp_port == y.rtp_port && x.rtcp_port == y.rtcp_port &&
               x.type == y.type;
    };
    return a.usr == b.usr.view() && a.pwd == b.pwd.view() &&
           std::ranges::equal(a.candidates, b.candidates, same);
}

// ---- Queries

bool channels_has_audio(const channels& record) {
    return std::ranges::any_of(record.coders, [](const coder_entry& entry) {
        return coder_among(audio_coders, entry.coder);
    });
}

bool channels_has_stream(const channels& record, uint16_t number) {
    return std::ranges::count(record.coders, number, &coder_entry::number) > 0;
}

const coder_entry* channels_find_new_stream(const channels& record, const channels& earlier) {
    for (const coder_entry& entry : record.coders)
        if (entry.number && !channels_has_stream(earlier, entry.number))
            return &entry;
    return nullptr;
}

bool channels_has_srtp(const channels& record) {
    return record.key.suite || channels_has_fingerprint(record);
}

bool channels_has_fingerprint(const channels& record) {
    return !record.audio.fingerprint.empty();
}

uint16_t channels_first_coder(const channels& record) {
    return record.coders.empty() ? uint16_t{coder::undefined} : record.coders.front().coder;
}

bool channels_has_open_audio(const channels& record) {
    return std::ranges::any_of(record.coders, [](const coder_entry& entry) {
        return coder_among(audio_coders, entry.coder) && entry_has_port(entry);
    });
}

bool channels_switches_to_fax(const channels& offer) {
    const auto is_fax = [](const coder_entry& entry) {
        return coder_among(t38_coders, entry.coder);
    };
    return coder_among(t38_coders, channels_first_coder(offer)) ||
           (std::ranges::any_of(offer.coders, is_fax) && !channels_has_open_audio(offer));
}

uint16_t channels_payload_type(const channels& record, uint16_t coder) {
    const auto found = std::ranges::find(record.coders, coder, &coder_entry::coder);
    return found == record.coders.end() ? no_payload_type : found->pt;
}

bool channels_equal(const channels& a, const channels& b) {
    const auto same = [](const coder_entry& x, const coder_entry& y) {
        return x.coder == y.coder && x.pt == y.pt && x.rate == y.rate && x.port == y.port &&
               x.addr == y.addr;
    };
    return a.key == b.key && std::ranges::equal(a.coders, b.coders, same);
}

bool channels_has_srtp_alternatives(const channels& record) {
    if (!record.key.suite)
        return false;
    const auto is_audio = [](const coder_entry& entry) {
        return coder_among(audio_coders, entry.coder);
    };
    for (const coder_entry& a : record.coders)
        for (const coder_entry& b : record.coders)
            if (entry_is_srtp(a) != entry_is_srtp(b) &&
                (a.coder == b.coder || (is_audio(a) && is_audio(b))))
                return true;
    return false;
}

bool channels_mixes_media_kinds(const channels& record) {
    const uint16_t first = channels_first_coder(record);
    for (const coder_entry& entry : record.coders)
        for (const uint64_t kind : {audio_coders, video_coders, t38_coders})
            if (coder_among(kind, entry.coder) && !coder_among(kind, first))
                return true;
    return false;
}

// ---- Editing

void channels_add_dtmf(channels& record, uint16_t payload_type) {
    if (record.coders.empty() || record.find_coder(coder::dtmf))
        return;
    coder_entry dtmf = record.coders.back();
    dtmf.coder = coder::dtmf;
    dtmf.pt = payload_type;
    record.add_coder(dtmf);
}

// Blanks payload type 101 in the media line at `line`, but not a port of 101.
static void blank_dtmf_format(std::string& sdp, size_t line) {
    constexpr std::string_view format = " 101";
    constexpr int fields_before_formats = 3;
    const size_t end = std::min(sdp.find_first_of("\r\n", line), sdp.size());
    int field = 1;
    for (size_t at = sdp.find(' ', line); at < end; ++field) {
        const size_t next = std::min(sdp.find(' ', at + 1), end);
        if (field >= fields_before_formats && sdp.compare(at, next - at, format) == 0) {
            sdp.replace(at, format.size(), format.size(), ' ');
            return;
        }
        at = next;
    }
}

static size_t next_media_line(const std::string& sdp, size_t from) {
    const size_t line_feed = sdp.find("\nm=", from);
    return line_feed == sdp.npos ? sdp.npos : line_feed + 1;
}

void strip_sdp_dtmf(std::string& sdp) {
    for (size_t line = next_media_line(sdp, 0); line != sdp.npos; line = next_media_line(sdp, line))
        blank_dtmf_format(sdp, line);
}

void channels_remove_dtmf(channels& record, std::string& sdp) {
    const auto dtmf = std::ranges::find(record.coders, coder::dtmf, &coder_entry::coder);
    if (dtmf == record.coders.end())
        return;
    record.coders.erase(dtmf);
    if (const size_t line = next_media_line(sdp, 0); line != sdp.npos)
        blank_dtmf_format(sdp, line);
}

channels channels_without_closed_audio(channels record) {
    if (channels_has_open_audio(record))
        std::erase_if(record.coders, [](const coder_entry& entry) {
            return coder_among(audio_stream_coders, entry.coder) && !entry_has_port(entry);
        });
    return record;
}

void channels_remove_cn(channels& record) {
    for (coder_entry& entry : record.coders) {
        if (entry.coder == coder::g729b)
            entry.coder = coder::g729;
        else if (entry.coder == coder::g729ab)
            entry.coder = coder::g729a;
    }
}

void channels_remove_video(channels& record) {
    std::erase_if(record.coders,
                  [](const coder_entry& entry) { return coder_among(video_coders, entry.coder); });
}

void channels_remove_fingerprints(channels& record) {
    for (candidate_section* section : {&record.audio, &record.video, &record.collab, &record.t38})
        section->fingerprint = {};
}

size_t channels_keep_compatible(channels& record, uint16_t coder) {
    std::erase_if(record.coders, [&](const coder_entry& entry) {
        return entry.coder == coder::dtmf ? coder_among(t38_coders, coder)
                                          : !coders_match(coder, entry.coder);
    });
    return record.coders.size();
}

void channels_prefer_coder(channels& record, const coder_entry& preferred) {
    const bool fax_wanted = coder_among(t38_coders, preferred.coder);
    std::ranges::stable_sort(record.coders, {}, [&](const coder_entry& entry) {
        const bool same_rate = !entry.rate || !preferred.rate || entry.rate == preferred.rate;
        if (coders_match(entry.coder, preferred.coder) && same_rate)
            return 0;
        return coder_among(t38_coders, entry.coder) == fax_wanted ? 1 : 2;
    });
}

void channels_silence(channels& record) {
    record.audio = {};
    const bool is_refused = std::ranges::none_of(record.coders, entry_has_port);
    for (coder_entry& each : record.coders)
        if (each.port || is_refused)
            each.port = discard_port;
}

coder_entry silent_entry(uint16_t coder, uint16_t packet_time) {
    return {.coder = coder,
            .xmit = packet_time,
            .recv = packet_time,
            .rate = narrowband_rate,
            .port = discard_port};
}

} // namespace tarv_os

// Short forms of SDP and media descriptors, for tables.
#pragma once

#include "common/media/sdp/sdp.h"
#include "common/protocol/sip/description/sip_channels_record.h"
#include "common/protocol/sip/description/sip_media_events.h"
#include "common/voip/sig_event.h"
#include "test/unit/protocol/sip/sip_peer.h"

#include <sstream>

namespace tarv_os {

inline const std::string crypto_line =
    "a=crypto:3 AES_CM_128_HMAC_SHA1_80 inline:S0tLS0tLS0tLS0tLS0tLS0tLS0tLS0tLS0tLS0tL";

// Returns the SDP lines that begin with one of `starts`.
inline std::string lines_of(const std::string& sdp,
                            std::initializer_list<const char*> starts = {"m="}) {
    std::string found;
    std::istringstream all(sdp);
    for (std::string line; std::getline(all, line, '\r'); all.ignore())
        for (const char* start : starts)
            if (line.starts_with(start))
                found += (found.empty() ? "" : ";") + line;
    return found;
}

// Converts codecs such as "G711A G729 DTMF" to a descriptor of the call layer, which has no
// streams.
inline channels record_of(const std::string& coders, channels_type type = channels_type::remote,
                          uint16_t port = 4000) {
    channels record{.type = type};
    std::istringstream names(coders);
    for (std::string name; names >> name;) {
        const uint16_t coder = coder_from_name(name);
        record.add_coder({.coder = coder,
                          .xmit = 20,
                          .recv = 20,
                          .rate = coder_among(video_coders | t38_coders, coder) ? 0u : 8000u,
                          .addr = port ? ip_addr::v4(10, 0, 0, 2) : ip_addr{},
                          .port = port,
                          .pt = coder_payload_type(coder, 8000)});
    }
    return record;
}

inline std::string coders_of(const channels& record) {
    std::string names;
    for (const coder_entry& entry : record.coders)
        names += (names.empty() ? "" : " ") + std::string(coder_text(entry.coder));
    return names;
}

inline call_media media_of(const char* coders, channels_command command,
                           channels_type type = channels_type::remote, uint16_t port = 4000) {
    return {.channels = record_of(coders, type, port).encode(),
            .command = command,
            .channel = any_channel};
}

inline call_media protected_media_of(const char* coders,
                                     channels_command command = channels_command::select) {
    channels record = record_of(coders);
    record.key = {.tag = 3, .suite = srtp_suite::aes128_80, .material = {1}};
    return {.channels = record.encode(), .command = command, .channel = any_channel};
}

// Returns media as the call layer receives them from a SIP call on its other leg. That phone has
// the address 10.0.0.8. Separate the lines of its SDP by ';'.
inline call_media sdp_media(const std::string& lines, channels_command command,
                            unsigned version = 1) {
    const std::string sdp = sdp_at("10.0.0.8", lines, version);
    channels record{.type = channels_type::remote};
    channels_from_sdp(sdp, record);
    packet text(sdp);
    text.set_sort_key(sdp_packet_key);
    call_media media{.channels = record.encode(), .command = command, .channel = any_channel};
    media.faststart.add(std::move(text));
    return media;
}

// Describes media as "SELECT G711A".
inline std::string media_text(const call_media& media) {
    return channel_command_name(media.command) +
           (" " + coders_of(channels::decode(media.channels)));
}

inline sip_extra offering(const std::string& lines, unsigned version = 1) {
    return {.body = sdp_at("10.0.0.9", lines, version)};
}

} // namespace tarv_os

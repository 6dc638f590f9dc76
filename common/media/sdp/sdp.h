// Session descriptions (RFC 4566) to and from the media channel descriptor, with SDES keys
// (RFC 4568), DTLS fingerprints (RFC 4572) and ICE (RFC 5245).
#pragma once

#include "common/lib/crypto/tls_role.h"
#include "common/voip/media/channels.h"

namespace tarv_os {

namespace sdp {

constexpr size_t max_read = 8191;   // longer descriptions are refused
constexpr size_t max_length = 4095; // maximum length of a written description
constexpr size_t max_sections = 10; // further media sections are ignored

enum class media_type : uint8_t {
    unknown,
    audio,
    video,
    image,
    application,
    data,
    control,
    message,
    x_ms_message,
};

enum class direction : uint8_t { inactive, recvonly, sendonly, sendrecv };
const char* direction_name(direction which);

// Ways of writing SDP that differ between peers. Answers and new offers use the peer's variants.
struct text_variants {
    bool rfc6188_suites = false; // SRTP suites with longer keys have their names from RFC 6188
    uint32_t dtls_streams = 0;   // bit n: stream n is UDP/TLS/RTP/SAVP, not RTP/SAVP (RFC 5764)
    bool feedback = false;       // the profile is SAVPF, with feedback (RFC 5124)
    tls_role peer_role = tls_role::none; // the peer's DTLS role (RFC 5763); none: we choose
};

// ---- Reading

struct media_section {
    media_type type = media_type::unknown;
    uint16_t port = 0; // 0: rejected
    // Other values only for audio and fax with a port.
    sdp::direction direction = direction::sendrecv;
};

// The contents of a description other than codecs, key and candidates.
struct session {
    int64_t id = 0; // session id in the origin line
    int64_t version = 0;
    bool has_plain_rtp = false;  // a stream without SRTP is open
    bool mixed_profiles = false; // the description has both RTP and SRTP streams that are open
    uint32_t srtp_streams = 0;   // bit n: stream n has an SRTP profile
    text_variants variants;
    std::vector<media_section> sections; // the first is stream 1

    // Returns the direction of the first audio with a port, or else of the first fax. Without both,
    // returns sendrecv.
    sdp::direction audio_direction() const;
};

// Replaces the codecs and the key of the descriptor, and adds to its candidate sections. The
// `number` of a codec is its stream. If the text is too long or has a line without "=", returns
// none and leaves no codecs. Anything else that can't be read is skipped.
std::optional<session> decode(str::view description, channels& into);

// ---- Writing

enum class t38_declaration : uint8_t { media_line, capability, none };

struct options {
    std::optional<std::string> session_name; // none: no "s=" line
    std::optional<std::string> origin;       // everything after "o="
    bool one_coder_per_stream = false;       // used for answers; DTMF, CN and RED don't count
    sdp::direction direction = direction::sendrecv;
    t38_declaration t38 = t38_declaration::media_line;
    bool t38_first_only = false; // if T.38 comes first, nothing else is written
    bool no_t38 = false;
    bool no_sdes = false;
    bool no_fingerprint = false;
    bool hold_address = false;        // the connection address is 0.0.0.0 (RFC 2543)
    bool session_connection = false;  // writes a "c=" line for the session, too
    bool silence_suppression = false; // audio streams announce comfort noise
    uint32_t srtp_streams = 0;        // bit n: encrypt stream n; 0: encrypt all RTP streams
    bool optional_key = false;        // offers plain RTP with a key, so that the peer may choose
    bool feedback_profile = false;    // RFC 4585
    text_variants variants;
};

// Omits the lines that don't fit into max_length.
std::string encode(const channels& media, const options& how = {});

const char* address_type(const ip_addr& addr); // "IP4" or "IP6"; "IP4" if unspecified
// Returns the address of the first codec; unspecified if there is none.
ip_addr first_addr(const channels& media);

} // namespace sdp

// The description of an instant messaging session.
packet sdp_encode_message_session(const ip_addr& addr, uint16_t port);

// Decodes a description for callers that need only the descriptor.
bool channels_from_sdp(str::view description, channels& into);
enum class rtp_profile : uint8_t { plain, feedback };
std::string channels_to_sdp(const channels& media, std::optional<std::string> session_name = {},
                            std::optional<std::string> origin = {},
                            rtp_profile profile = rtp_profile::plain);

} // namespace tarv_os

// The names of codecs, SRTP suites and media types in session descriptions.
#pragma once

#include "common/media/sdp/sdp.h"

namespace tarv_os::sdp {

// Clock rates of RTP (RFC 3551): the default, and the rate of all video.
constexpr uint32_t default_clock_rate = 8000, video_clock_rate = 90000;

media_type media_type_from_name(std::string_view name); // for most types, the first letter decides
media_type media_type_of_coder(uint16_t number);        // unknown if SDP can't contain the codec

// Returns the candidates for that type of media, or null if the type doesn't use ICE.
const candidate_section* candidates_for(media_type type, const channels& media);
candidate_section* candidates_for(media_type type, channels& media);

const char* encoding_name(uint16_t number);               // null if there is none
uint16_t coder_from_encoding_name(std::string_view name); // ignores case; 0 if unknown
uint16_t coder_from_static_payload_type(uint32_t type);   // 0 if unknown

// Devices of the same vendor don't use the names of RFC 6188 for the suites with longer keys.
const char* suite_name(uint16_t suite, bool by_rfc6188 = false); // "UNKNOWN" for other suites
uint16_t suite_from_name(std::string_view name);                 // accepts both names; 0 if unknown

const char* hash_name(size_t digest_length); // null for none
bool is_hash_name(std::string_view name);    // ignores case

const char* candidate_type_name(candidate_type type);
candidate_type candidate_type_from_name(std::string_view name); // host for other names

} // namespace tarv_os::sdp

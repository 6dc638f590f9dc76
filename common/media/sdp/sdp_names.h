// What session descriptions call the system's coders, suites and kinds of media.
#pragma once

#include "common/media/sdp/sdp.h"

namespace tarv_os::sdp {

// The clocks of RTP time stamps: where a format names none, and of all video (RFC 3551).
constexpr uint32_t default_clock_rate = 8000, video_clock_rate = 90000;

media_type media_type_from_name(std::string_view name); // mostly by its first letter
media_type media_type_of_coder(uint16_t number);        // unknown: no description can hold it

// The candidates for that kind of media; null for a kind that has none.
const candidate_section* candidates_for(media_type type, const channels& media);
candidate_section* candidates_for(media_type type, channels& media);

const char* encoding_name(uint16_t number);               // null for a coder without one
uint16_t coder_from_encoding_name(std::string_view name); // in any case; 0 for none
uint16_t coder_from_static_payload_type(uint32_t type);   // 0 for none

// RFC 6188 gives the suites with longer keys other names than devices of the own make do.
const char* suite_name(uint16_t suite, bool by_rfc6188 = false); // "UNKNOWN" for others
uint16_t suite_from_name(std::string_view name);                 // either; 0 for none

const char* hash_name(size_t digest_length); // null for none
bool is_hash_name(std::string_view name);    // in any case

const char* candidate_type_name(candidate_type type);
candidate_type candidate_type_from_name(std::string_view name); // host for others

} // namespace tarv_os::sdp

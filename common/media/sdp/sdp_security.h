// Attributes for SRTP keys, DTLS fingerprints and ICE candidates. The functions read and write the
// part after the attribute's name and colon.
#pragma once

#include "common/voip/media/channels.h"

namespace tarv_os::sdp {

std::optional<srtp_key> read_crypto(std::string_view value); // none if there is no inline key
std::string write_crypto(const srtp_key& key, bool by_rfc6188 = false);

using fingerprint = decltype(candidate_section::fingerprint);
std::optional<fingerprint> read_fingerprint(std::string_view value); // none if the hash is unknown
// Returns none if no hash has that length.
std::optional<std::string> write_fingerprint(const fingerprint& digest);

// SDP has one candidate line for RTP and one for RTCP. Both are stored in one candidate, found by
// its foundation. Returns false if the line was ignored.
bool read_candidate(std::string_view value, candidate_section& into);
// Returns one line for each component.
std::vector<std::string> write_candidates(const candidate_section& from);

} // namespace tarv_os::sdp

// Attributes for SRTP keys, DTLS fingerprints and ICE candidates. The functions read and write the
// part after the attribute's name and colon.
#pragma once

#include "common/voip/media/channels.h"

namespace tarv_os::sdp {

std::optional<srtp_key> read_crypto(std::string_view value); // none if there is no inline key
std::string write_crypto(const srtp_key& key, bool by_rfc6188 = false);

using fingerprint = decltype(candidate_section::fingerprint);
std::optional<fingerprint> read_fingerprint(std::string_view value);     // none for an unknown hash
std::optional<std::string> write_fingerprint(const fingerprint& digest); // the same

// Adds a component to the UDP candidate with the same foundation, or to a new one. Returns false if
// nothing was stored.
bool read_candidate(std::string_view value, candidate_section& into);
std::vector<std::string> write_candidates(const candidate_section& from); // one for each component

} // namespace tarv_os::sdp

// The attributes that protect a stream and find its way: keys, fingerprints and candidates. Readers
// take what stands behind the attribute's name and colon, writers give the same.
#pragma once

#include "common/voip/media/channels.h"

namespace tarv_os::sdp {

std::optional<srtp_key> read_crypto(std::string_view value); // none without a key inline
std::string write_crypto(const srtp_key& key, bool by_rfc6188 = false);

using fingerprint = decltype(candidate_section::fingerprint);
std::optional<fingerprint> read_fingerprint(std::string_view value);     // none for an unknown hash
std::optional<std::string> write_fingerprint(const fingerprint& digest); // the same

// Adds a component of a UDP candidate to the one of its foundation; false when nothing is stored.
bool read_candidate(std::string_view value, candidate_section& into);
std::vector<std::string> write_candidates(const candidate_section& from); // one for each component

} // namespace tarv_os::sdp

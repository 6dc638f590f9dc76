// The answer to a server's challenge, from which each request gets its credentials.
#pragma once

#include "common/protocol/sip/message/sip_headers_auth.h"
#include "common/protocol/sip/transaction/sip_password.h"

namespace tarv_os {

// A registration, a call or a subscription keeps one as a value and replaces it with every new
// challenge. Until the first one it is none, and authorizes nothing.
struct sip_auth_data {
    unsigned status = 0;                              // of the challenge: 401 or 407
    sip_auth_scheme scheme = sip_auth_scheme::digest; // or NTLM
    std::string realm, qop, opaque;

    // Digest
    std::string method, uri, user, nonce;
    std::string cnonce; // empty: the requests are not counted
    sip_password password;
    uint32_t nonce_count = 0; // the requests that were signed so far

    // NTLM
    std::string target_name;
    std::string gssapi_data; // in base64; empty asks the server for its CHALLENGE
    uint32_t version = 0;

    explicit operator bool() const { return status != 0; }

    // The value of the Authorization header for one more request; a Digest is computed over the
    // given method, or without one over that of the record. Empty for another scheme.
    std::string next_authorization(str::view other_method = {});
};

} // namespace tarv_os

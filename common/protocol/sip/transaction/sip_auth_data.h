// Data for answering a server's challenge. Each request gets its credentials from it.
#pragma once

#include "common/protocol/sip/message/sip_headers_auth.h"
#include "common/protocol/sip/transaction/sip_password.h"

namespace tarv_os {

// Each registration, call and subscription has its own, and replaces it with every new challenge.
// Before the first challenge it is empty and authorises nothing.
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

    // The value of the Authorization header for the next request. A Digest is computed over the
    // given method, or over `method` if that is empty. Empty for other schemes.
    std::string next_authorization(str::view other_method = {});
};

} // namespace tarv_os

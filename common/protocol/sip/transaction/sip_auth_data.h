// The data from which a request's Authorization header is computed, after a server has challenged
// us.
#pragma once

#include "common/protocol/sip/message/sip_headers_auth.h"
#include "common/protocol/sip/transaction/sip_password.h"

namespace tarv_os {

// Every registration, call and subscription has its own object, and replaces it after each new
// challenge. An empty object (before the first challenge) adds no credentials.
struct sip_auth_data {
    unsigned status = 0; // status code of the challenge: 401 or 407
    sip_auth_scheme scheme = sip_auth_scheme::digest;
    std::string realm, qop, opaque;

    // Data for Digest
    std::string method, uri, user, nonce;
    std::string cnonce; // empty: no nonce count is sent
    sip_password password;
    uint32_t nonce_count = 0; // number of requests signed so far

    // Data for NTLM
    std::string target_name;
    // In base64. The first request sends an empty text, to ask the server for its CHALLENGE.
    std::string gssapi_data;
    uint32_t version = 0;

    explicit operator bool() const { return status != 0; }

    // Returns the value of the Authorization header for the next request. A Digest signs the given
    // method, or by default the method of the challenged request. Empty if the scheme isn't
    // supported.
    std::string next_authorization(str::view other_method = {});
};

} // namespace tarv_os

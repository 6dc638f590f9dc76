// Checking the credentials that a peer sends (RFC 3261, section 22.4).
#pragma once

#include "common/protocol/sip/message/sip_headers_auth.h"
#include "common/protocol/sip/sip_forward.h"

namespace tarv_os {

// Which parts of them are those of the endpoint.
struct sip_digest_check {
    bool realm = false, user = false, nonce = false, password = false;

    // A REGISTER may be signed under any name, since only the password's owner can sign it.
    bool lets_register() const { return realm && nonce && password; }
    bool lets_act() const { return lets_register() && user; }
    // All is right but the nonce, which was once: whoever isn't told takes his password for wrong.
    bool is_stale() const { return realm && password && !nonce; }
};

// The name of the operation is for the trace.
sip_digest_check sip_check_digest(const sip_client& client, const sip_credentials& shown,
                                  str::view method, const ip_addr& source, const char* operation);

} // namespace tarv_os

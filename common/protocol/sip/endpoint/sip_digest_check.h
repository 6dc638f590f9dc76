// Checking the credentials that a peer sends (RFC 3261, section 22.4).
#pragma once

#include "common/protocol/sip/message/sip_headers_auth.h"
#include "common/protocol/sip/sip_forward.h"

namespace tarv_os {

// Tells which parts of the credentials match the endpoint.
//
// All phones get the same nonce, so anybody could replay an overheard signature. If a signature
// comes from a second address, that sender gets a nonce that is valid only for its own address. To
// a phone this looks as if the last nonce were stale.
struct sip_digest_check {
    bool realm = false, user = false, nonce = false, password = false;
    bool own_nonce = false; // the sender must sign a nonce of its own

    // A REGISTER may be signed under any name, since only the password's owner can sign it.
    bool lets_register() const { return realm && nonce && password; }
    bool lets_act() const { return lets_register() && user; }
    // Without "stale", a phone would take its password for wrong. Whether the password is right
    // shows only when the new nonce is signed: otherwise senders could test passwords with any
    // nonce.
    bool is_stale() const { return realm && !nonce; }

    void ask_for_own_nonce() {
        nonce = false;
        own_nonce = true;
    }
};

// `operation` is only for the trace.
sip_digest_check sip_check_digest(const sip_client& client, const sip_credentials& shown,
                                  str::view method, const ip_addr& source, const char* operation);

// The nonce that a sender must sign next, after it has failed the check.
std::string sip_next_nonce(const sip_provider& provider, const sip_digest_check& failed,
                           const ip_addr& source);

} // namespace tarv_os

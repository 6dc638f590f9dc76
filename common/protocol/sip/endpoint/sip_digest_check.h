// Checking the credentials that a peer sends (RFC 3261, section 22.4).
#pragma once

#include "common/protocol/sip/message/sip_headers_auth.h"
#include "common/protocol/sip/sip_forward.h"

namespace tarv_os {

// Which parts of them are those of the endpoint.
//
// All phones are given the same nonce, so one whose signature was overheard could be played by
// anybody. Whoever comes with what another address has signed is therefore given a nonce that
// counts only for his own. A phone signs that as if the last one were stale.
struct sip_digest_check {
    bool realm = false, user = false, nonce = false, password = false;
    bool own_nonce = false; // the sender has to sign one of his own

    // A REGISTER may be signed under any name, since only the password's owner can sign it.
    bool lets_register() const { return realm && nonce && password; }
    bool lets_act() const { return lets_register() && user; }
    // Whoever isn't told that only his nonce is old takes his password for wrong. Whether that is
    // right he hears when he has signed the new one: else he could try words on nonces of his own.
    bool is_stale() const { return realm && !nonce; }

    void ask_for_own_nonce() {
        nonce = false;
        own_nonce = true;
    }
};

// The name of the operation is for the trace.
sip_digest_check sip_check_digest(const sip_client& client, const sip_credentials& shown,
                                  str::view method, const ip_addr& source, const char* operation);

// What a sender who has failed that check is to sign next.
std::string sip_next_nonce(const sip_provider& provider, const sip_digest_check& failed,
                           const ip_addr& source);

} // namespace tarv_os

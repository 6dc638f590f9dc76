// Checks the credentials of a peer (RFC 3261, section 22.4).
#pragma once

#include "common/protocol/sip/message/sip_headers_auth.h"
#include "common/protocol/sip/sip_forward.h"

namespace tarv_os {

// Shows which parts of the credentials are valid.
//
// All phones get the same nonce, so a recorded signature could be sent again by others. Therefore a
// signature is only accepted from the address that has sent it first. Another sender gets a nonce
// that is valid only for its own address. To a phone, this looks as if the old nonce were outdated.
struct sip_digest_check {
    bool realm = false, user = false, nonce = false, password = false;
    bool own_nonce = false; // true if the sender must sign a nonce made for its own address

    // A REGISTER may have any user name, because only the owner of the password can sign it.
    bool lets_register() const { return realm && nonce && password; }
    bool lets_act() const { return lets_register() && user; }
    // True if the challenge must say "stale"; without that, a phone would consider its password
    // wrong. The password isn't checked here: otherwise senders could use any nonce to test
    // passwords.
    bool is_stale() const { return realm && !nonce; }

    void ask_for_own_nonce() {
        nonce = false;
        own_nonce = true;
    }
};

// `operation` is only used in traces.
sip_digest_check sip_check_digest(const sip_client& client, const sip_credentials& shown,
                                  str::view method, const ip_addr& source, const char* operation);

// Returns the nonce for the next challenge, after the check has failed.
std::string sip_next_nonce(const sip_provider& provider, const sip_digest_check& failed,
                           const ip_addr& source);

} // namespace tarv_os

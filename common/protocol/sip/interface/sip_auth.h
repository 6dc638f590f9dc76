// Answers challenges of servers.
#pragma once

#include "common/protocol/sip/sip_forward.h"
#include "common/protocol/sip/transaction/sip_auth_data.h"

namespace tarv_os {

// User name and password of an interface or registration at its server.
struct sip_account {
    std::string user;
    sip_password password;

    friend bool operator==(const sip_account&, const sip_account&) = default;
};

// These functions store the data for signed requests in `record`. This one reads the Digest
// challenge of a 401 or 407, and returns true if the server says that the last nonce was stale.
bool calc_auth_data(sip_provider& provider, const SIPMessage& response, str::view uri,
                    const sip_account& account, sip_auth_data& record);
void calc_auth_data(sip_provider& provider, unsigned status, str::view method, str::view uri,
                    const SIP_Digest_Authenticate& challenge, const sip_account& account,
                    sip_auth_data& record);
// Returns false, and leaves the record unchanged, if the server's CHALLENGE message is malformed.
bool calc_auth_data(sip_provider& provider, unsigned status, const SIP_NTLM_Authenticate& challenge,
                    const sip_account& account, sip_auth_data& record);

// Returns true if a challenged request may be repeated with credentials: only if it had none, and
// there is a password. Otherwise writes the reason to the debug output.
bool sip_can_authorize(const sip_transaction& challenged, const sip_account& account,
                       str::view aor);

} // namespace tarv_os

// Answering the challenges of servers.
#pragma once

#include "common/protocol/sip/sip_forward.h"
#include "common/protocol/sip/transaction/sip_auth_data.h"

namespace tarv_os {

// Under which an interface or a registration is known to its server.
struct sip_account {
    std::string user;
    sip_password password;

    friend bool operator==(const sip_account&, const sip_account&) = default;
};

// Each replaces the record. The first reads the Digest challenge of a 401 or 407, and tells whether
// that calls the last nonce stale.
bool calc_auth_data(sip_provider& provider, const SIPMessage& response, str::view uri,
                    const sip_account& account, sip_auth_data& record);
void calc_auth_data(sip_provider& provider, unsigned status, str::view method, str::view uri,
                    const SIP_Digest_Authenticate& challenge, const sip_account& account,
                    sip_auth_data& record);
// False, and the record stays, for a CHALLENGE message whose parts don't lie where it says.
bool calc_auth_data(sip_provider& provider, unsigned status, const SIP_NTLM_Authenticate& challenge,
                    const sip_account& account, sip_auth_data& record);

// Whether a request that was challenged is worth sending again: it had no credentials, and there is
// a password. If not, the debug output says why.
bool sip_can_authorize(const sip_transaction& challenged, const sip_account& account,
                       str::view aor);

} // namespace tarv_os

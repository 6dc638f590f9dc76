// Answers to the challenges of servers.
#pragma once

#include "common/protocol/sip/sip_forward.h"
#include "common/protocol/sip/transaction/sip_auth_data.h"

namespace tarv_os {

// The account of an interface or a registration at its server.
struct sip_account {
    std::string user;
    sip_password password;

    friend bool operator==(const sip_account&, const sip_account&) = default;
};

// These functions replace the record. The first one reads the Digest challenge of a 401 or 407, and
// returns whether that marks the last nonce as stale.
bool calc_auth_data(sip_provider& provider, const SIPMessage& response, str::view uri,
                    const sip_account& account, sip_auth_data& record);
void calc_auth_data(sip_provider& provider, unsigned status, str::view method, str::view uri,
                    const SIP_Digest_Authenticate& challenge, const sip_account& account,
                    sip_auth_data& record);
// False, with an unchanged record, if offsets in the CHALLENGE message are invalid.
bool calc_auth_data(sip_provider& provider, unsigned status, const SIP_NTLM_Authenticate& challenge,
                    const sip_account& account, sip_auth_data& record);

// Whether a challenged request should be sent again: it had no credentials, and there is a
// password. Otherwise the debug output gives the reason.
bool sip_can_authorize(const sip_transaction& challenged, const sip_account& account,
                       str::view aor);

} // namespace tarv_os

// User name, password and credentials of a registration.
#pragma once

#include "common/protocol/sip/interface/sip_auth.h"

#include <utility>

namespace tarv_os {

class sip_reg_login {
public:
    explicit sip_reg_login(sip_provider& provider) : provider_(provider) {}

    // Changes the account, but keeps the credentials.
    void set_account(sip_account account) { account_ = std::move(account); }
    void set_password(const sip_password& password);
    const sip_account& account() const { return account_; }

    // Credentials for the last challenge. Later requests use them again, with a higher nonce count.
    sip_auth_data& answer() { return answer_; }
    void forget() { answer_ = {}; }

    // These functions repeat a challenged request with credentials. They return false if it isn't
    // repeated.
    bool repeat_register(sip_tac& tac, const SIPMessage& challenge, str::view uri);
    bool repeat_once(sip_tac& tac, const SIPMessage& challenge, str::view uri, str::view aor);

private:
    bool answer_ntlm(const SIPMessage& challenge);

    sip_provider& provider_;
    sip_account account_;
    sip_auth_data answer_;
    bool ntlm_under_way_ = false;
};

} // namespace tarv_os

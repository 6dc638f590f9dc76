// Authentication of a registration.
#pragma once

#include "common/protocol/sip/interface/sip_auth.h"

#include <utility>

namespace tarv_os {

class sip_reg_login {
public:
    explicit sip_reg_login(sip_provider& provider) : provider_(provider) {}

    void set_account(sip_account account) { account_ = std::move(account); } // keeps the answer
    void set_password(const sip_password& password);
    const sip_account& account() const { return account_; }

    // The answer to the last challenge. Further requests use it, too, and count its uses.
    sip_auth_data& answer() { return answer_; }
    void forget() { answer_ = {}; }

    // Both send a challenged request again. False: the challenge is its final response.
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

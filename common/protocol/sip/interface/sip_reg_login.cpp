#include "common/protocol/sip/interface/sip_reg_login.h"

#include "common/protocol/sip/message/sip_headers.h"
#include "common/protocol/sip/provider/sip_provider.h"
#include "common/protocol/sip/transaction/sip_tac.h"
#include "common/protocol/sip/transaction/sip_transaction_user.h"

namespace tarv_os {

void sip_reg_login::set_password(const sip_password& password) {
    account_.password = password;
    forget();
}

bool sip_reg_login::repeat_register(sip_tac& tac, const SIPMessage& challenge, str::view uri) {
    // Many servers answer a wrong password with a new nonce each time, so the number of attempts is
    // limited.
    constexpr unsigned most_challenges = 5;
    if (tac.restart_count() >= most_challenges)
        return false;
    if (!tac.restart_count())
        ntlm_under_way_ = false;

    const SIP_Digest_Authenticate digest(challenge);
    if (digest.nonce.empty())
        return answer_ntlm(challenge) && tac.restart(answer_, tac.user().next_cseq());
    const bool repeated = digest.nonce == answer_.nonce && !digest.stale;
    calc_auth_data(provider_, challenge.response_code(), "REGISTER", uri, digest, account_,
                   answer_);
    return !repeated && tac.restart(answer_, tac.user().next_cseq());
}

bool sip_reg_login::answer_ntlm(const SIPMessage& challenge) {
    const SIP_NTLM_Authenticate ntlm(challenge);
    if (!ntlm.present)
        return false;
    const bool has_data = !ntlm.gssapi_data.empty();
    const bool was_under_way = std::exchange(ntlm_under_way_, has_data);
    if (was_under_way && !has_data) { // the server begins again
        debug::print("DEBUG NTLM authentication failed");
        return false;
    }
    return calc_auth_data(provider_, challenge.response_code(), ntlm, account_, answer_);
}

bool sip_reg_login::repeat_once(sip_tac& tac, const SIPMessage& challenge, str::view uri,
                                str::view aor) {
    if (!sip_is_challenge(challenge.response_code()) || !sip_can_authorize(tac, account_, aor))
        return false;
    calc_auth_data(provider_, challenge, uri, account_, answer_);
    return tac.restart(answer_, tac.user().next_cseq());
}

} // namespace tarv_os

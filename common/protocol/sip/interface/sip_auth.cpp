// Digest (RFC 2617).
#include "common/protocol/sip/interface/sip_auth.h"

#include "common/protocol/sip/message/sip_headers_dialog.h"
#include "common/protocol/sip/provider/sip_provider.h"
#include "common/protocol/sip/transaction/sip_transaction.h"

namespace tarv_os {

static sip_auth_data digest_record(const sip_provider& provider, unsigned status, str::view method,
                                   str::view uri, const SIP_Digest_Authenticate& challenge,
                                   const sip_account& account) {
    const bool counted = str::contains(challenge.qop, "auth");
    return {.status = status,
            .scheme = sip_auth_scheme::digest,
            .realm = challenge.realm,
            .qop = counted ? "auth" : challenge.qop,
            .opaque = challenge.opaque,
            .method = std::string(method),
            .uri = std::string(uri),
            .user = account.user,
            .nonce = challenge.nonce,
            .cnonce = counted ? provider.nonce() : "",
            .password = account.password};
}

// Every month counts as 30 days, which is exact enough to compare two clocks.
static int64_t rough_seconds(const std::tm& time) {
    const int64_t days = time.tm_year * int64_t{365} + time.tm_mon * int64_t{30} + time.tm_mday;
    return ((days * 24 + time.tm_hour) * 60 + time.tm_min) * 60 + time.tm_sec;
}

bool calc_auth_data(sip_provider& provider, const SIPMessage& response, str::view uri,
                    const sip_account& account, sip_auth_data& record) {
    const unsigned status = response.response_code();
    provider.note("sip::calc_auth_data(%u) scheme=%u ...", status, sip_auth_scheme::digest);
    if (const SIP_Date date(response); date.present && provider.note)
        provider.note("sip::calc_auth_data(%u) clock skew: %isecs", status,
                      rough_seconds(date.time) - rough_seconds(kernel::get_local_date()));

    const SIP_Digest_Authenticate challenge(response);
    record = digest_record(provider, status, sip_method_name(SIP_CSeq(response).method), uri,
                           challenge, account);
    return challenge.stale;
}

void calc_auth_data(sip_provider& provider, unsigned status, str::view method, str::view uri,
                    const SIP_Digest_Authenticate& challenge, const sip_account& account,
                    sip_auth_data& record) {
    provider.note("sip::calc_auth_data(%u) DIGEST ...", status);
    record = digest_record(provider, status, method, uri, challenge, account);
}

bool sip_can_authorize(const sip_transaction& challenged, const sip_account& account,
                       str::view aor) {
    if (account.password.empty())
        debug::printf("SIP: No password for authorization of %s", aor);
    else if (challenged.is_signed())
        debug::printf("SIP: Wrong password for authorization of %s", aor);
    else
        return true;
    return false;
}

} // namespace tarv_os

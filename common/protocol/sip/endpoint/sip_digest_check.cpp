#include "common/protocol/sip/endpoint/sip_digest_check.h"

#include "common/lib/crypto/hmac.h"
#include "common/protocol/sip/endpoint/sip_client.h"
#include "common/protocol/sip/message/sip_identifiers.h"
#include "common/protocol/sip/provider/sip_aliases.h"
#include "common/protocol/sip/provider/sip_provider.h"

namespace tarv_os {

static bool is_user_of(const sip_client& client, const std::string& user) {
    constexpr size_t limit = 256;
    return sip_aliases_contain(client.registration.aliases(), user) ||
           sip_aliases_contain(client.registration.aliases(), str::url_decode(user, limit)) ||
           client.aor.view() == user;
}

static bool is_signed_with(const sip_password& password, const sip_credentials& shown,
                           str::view method) {
    const std::string expected = sip_digest_response({.user = shown.username,
                                                      .realm = shown.realm,
                                                      .password = password.reveal().view(),
                                                      .method = method,
                                                      .uri = shown.uri,
                                                      .nonce = shown.nonce,
                                                      .nc = shown.nc,
                                                      .cnonce = shown.cnonce,
                                                      .qop = shown.qop});
    return same_secret(expected, shown.response);
}

// One that was overheard is as good as stale. Without qop a phone has no other for the same nonce.
static bool is_overheard(const sip_client& client, const sip_credentials& shown,
                         const ip_addr& source) {
    proof_memory& proofs = client.provider.proofs;
    if (shown.qop.empty())
        return false;
    if (proofs.is_of_another(shown.response, source))
        return true;
    proofs.note(shown.response, source);
    return false;
}

sip_digest_check sip_check_digest(const sip_client& client, const sip_credentials& shown,
                                  str::view method, const ip_addr& source, const char* operation) {
    sip_digest_check check{
        .realm = shown.realm == client.domain.view(),
        .user = is_user_of(client, shown.username),
        .nonce = shown.nonce == client.provider.nonce(),
        .password = is_signed_with(client.registration.password(), shown, method),
    };
    const auto tell = [&](const char* part, bool holds) {
        client.note("sip_client::%s(%s.%u) Check %s %u", operation, client.name(), client.level(),
                    part, holds);
    };
    tell("realm:   ", check.realm);
    tell("username:", check.user);
    tell("nonce:   ", check.nonce);
    tell("password:", check.password);
    if (check.lets_register() && is_overheard(client, shown, source))
        check.nonce = false;
    return check;
}

} // namespace tarv_os

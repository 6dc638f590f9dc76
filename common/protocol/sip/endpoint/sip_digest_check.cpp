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

// A nonce that was made for one address ends with a digest of that address. So it can be recognised
// even if it is outdated.
static std::string half_of_digest(std::string_view text) {
    return lib_string("%H", digest_of<md5>(text)).substr(0, md5::size);
}

static std::string mark_of(const ip_addr& source) {
    return half_of_digest(lib_string("%H", source.bytes));
}

static std::string nonce_for(const sip_provider& provider, const ip_addr& source) {
    const std::string mark = mark_of(source);
    return half_of_digest(provider.nonce() + mark) + mark;
}

std::string sip_next_nonce(const sip_provider& provider, const sip_digest_check& failed,
                           const ip_addr& source) {
    return failed.own_nonce ? nonce_for(provider, source) : provider.nonce();
}

sip_digest_check sip_check_digest(const sip_client& client, const sip_credentials& shown,
                                  str::view method, const ip_addr& source, const char* operation) {
    sip_provider& provider = client.provider;
    const bool common_nonce = shown.nonce == provider.nonce();
    const bool own_nonce = !common_nonce && shown.nonce.ends_with(mark_of(source));
    sip_digest_check check{
        .realm = shown.realm == client.domain.view(),
        .user = is_user_of(client, shown.username),
        .nonce = common_nonce || (own_nonce && shown.nonce == nonce_for(provider, source)),
        .password = is_signed_with(client.registration.password(), shown, method),
        .own_nonce = own_nonce,
    };
    const auto trace_check = [&](const char* part, bool holds) {
        client.note_function(operation, "Check %s %u", part, holds);
    };
    trace_check("realm:   ", check.realm);
    trace_check("username:", check.user);
    trace_check("nonce:   ", check.nonce);
    trace_check("password:", check.password);
    if (common_nonce && check.lets_register()) {
        if (provider.proofs.is_of_another(shown.response, source))
            check.ask_for_own_nonce();
        else
            provider.proofs.record(shown.response, source);
    }
    return check;
}

} // namespace tarv_os

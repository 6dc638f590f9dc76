#include "common/protocol/sip/transaction/sip_auth_data.h"

#include "common/protocol/sip/message/sip_identifiers.h"

namespace tarv_os {

static std::string digest_authorization(sip_auth_data& auth, std::string_view method) {
    const std::string count = auth.cnonce.empty() ? "" : lib_string("%08x", ++auth.nonce_count);
    const std::string response = sip_digest_response({.user = auth.user,
                                                      .realm = auth.realm,
                                                      .password = auth.password.reveal().view(),
                                                      .method = method,
                                                      .uri = auth.uri,
                                                      .nonce = auth.nonce,
                                                      .nc = count,
                                                      .cnonce = auth.cnonce,
                                                      .qop = auth.qop});
    const sip_credentials credentials{.username = auth.user,
                                      .cnonce = auth.cnonce,
                                      .response = response,
                                      .uri = auth.uri,
                                      .qop = auth.qop,
                                      .nc = count,
                                      .realm = auth.realm,
                                      .nonce = auth.nonce,
                                      .opaque = auth.opaque};
    return SIP_Authorization(sip_challenger_of(auth.status), credentials).encode();
}

static std::string ntlm_authorization(const sip_auth_data& auth) {
    std::string value = "NTLM";
    const auto add = [&](const char* name, const std::string& field) {
        if (!field.empty())
            value += lib_string("%s=\"%s\"", name, field);
    };
    add(" qop", auth.qop);
    add(",opaque", auth.opaque);
    add(",realm", auth.realm);
    add(",targetname", auth.target_name);
    value += ",gssapi-data=\"" + auth.gssapi_data + '"';
    if (auth.version)
        value += lib_string(",version=%u", auth.version);
    return value;
}

std::string sip_auth_data::next_authorization(str::view other_method) {
    if (!*this)
        return {};
    switch (scheme) {
    case sip_auth_scheme::digest:
        return digest_authorization(*this, other_method.empty() ? method : other_method);
    case sip_auth_scheme::ntlm:
        return ntlm_authorization(*this);
    case sip_auth_scheme::kerberos:
    case sip_auth_scheme::tls_dsk:
        break;
    }
    return {};
}

} // namespace tarv_os

#include "common/protocol/sip/transaction/sip_auth_data.h"

#include "common/protocol/sip/message/sip_header_fields.h"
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
    sip_header_writer out("NTLM", str::no_limit);
    out.optional_quoted(" qop=", auth.qop).optional_quoted(",opaque=", auth.opaque);
    out.optional_quoted(",realm=", auth.realm).optional_quoted(",targetname=", auth.target_name);
    out.quoted(",gssapi-data=", auth.gssapi_data);
    if (auth.version)
        out.add(",version=").add(std::to_string(auth.version));
    return out.done();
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

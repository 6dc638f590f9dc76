#include "common/protocol/sip/message/sip_headers_auth.h"

#include "common/lib/codec/base64.h"
#include "common/protocol/sip/message/sip_header_fields.h"

#include <algorithm>

namespace tarv_os {

struct auth_parameter {
    std::string_view name;
    std::string& value;
};

// These parameters are separated by commas instead of semicolons, and blanks may surround '='.
static void read_auth_parameters(std::string_view text,
                                 std::initializer_list<auth_parameter> wanted) {
    for (const std::string_view token : sip_tokens(text, ",")) {
        const std::optional<sip_pair> pair = sip_split_pair(token, '=', sip_quotes::remove);
        for (const auth_parameter& parameter : wanted)
            if (pair && str::equal_nocase(pair->name, parameter.name))
                parameter.value = pair->value;
    }
}

static std::string_view take_auth_scheme(std::string_view& value) {
    return sip_next_token(value, " \t").value_or("");
}

// ---- Credentials

static std::optional<sip_auth_scheme> auth_scheme_named(std::string_view name) {
    constexpr std::pair<std::string_view, sip_auth_scheme> schemes[] = {
        {"Digest", sip_auth_scheme::digest},
        {"Kerberos", sip_auth_scheme::kerberos},
        {"NTLM", sip_auth_scheme::ntlm},
        {"TLS-DSK", sip_auth_scheme::tls_dsk},
    };
    for (const auto& [known, scheme] : schemes)
        if (str::equal_nocase(name, known))
            return scheme;
    return std::nullopt;
}

SIP_Authorization::SIP_Authorization(const SIPMessage& request, sip_challenger asked_by)
    : challenger(asked_by) {
    std::string_view value = request.header(get_header_index());
    const std::optional<sip_auth_scheme> named = auth_scheme_named(take_auth_scheme(value));
    if (!named)
        return;
    scheme = *named;
    read_auth_parameters(value, {{"username", username},
                                 {"cnonce", cnonce},
                                 {"response", response},
                                 {"uri", uri},
                                 {"qop", qop},
                                 {"nc", nc},
                                 {"realm", realm},
                                 {"nonce", nonce},
                                 {"opaque", opaque}});
}

SIP_Authorization::SIP_Authorization(sip_challenger asked_by, sip_credentials credentials)
    : sip_credentials(std::move(credentials)), challenger(asked_by) {}

sip_header SIP_Authorization::get_header_index() const {
    return sip_credentials_row(challenger);
}

static std::string digest_credentials_text(const sip_credentials& c) {
    sip_header_writer out("Digest", str::no_limit);
    out.quoted(" username=", c.username).quoted(",realm=", c.realm).quoted(",nonce=", c.nonce);
    out.quoted(",response=", c.response).quoted(",uri=", c.uri);
    if (!c.qop.empty())
        out.add(",qop=").add(c.qop).quoted(",cnonce=", c.cnonce).add(",nc=").add(c.nc);
    return out.optional_quoted(",opaque=", c.opaque).add(",algorithm=MD5").done();
}

static std::string gssapi_credentials_text(const sip_credentials& c, sip_auth_scheme scheme) {
    const bool kerberos = scheme == sip_auth_scheme::kerberos;
    sip_header_writer out(kerberos ? "Kerberos" : "NTLM", str::no_limit);
    out.add(" qop=").add(c.qop).quoted(",realm=", c.realm).quoted(",targetname=", c.targetname);
    if (kerberos)
        out.quoted(",gssapi-data=", c.gssapi_data);
    return out.quoted(",version=", c.version).optional_quoted(",opaque=", c.opaque).done();
}

std::string SIP_Authorization::encode() const {
    switch (scheme) {
    case sip_auth_scheme::digest:
        return digest_credentials_text(*this);
    case sip_auth_scheme::kerberos:
    case sip_auth_scheme::ntlm:
        return gssapi_credentials_text(*this, scheme);
    case sip_auth_scheme::tls_dsk:
        break;
    }
    return {};
}

// ---- Challenges

sip_header sip_challenge::get_header_index() const {
    return challenger == sip_challenger::proxy ? sip_header::proxy_authenticate
                                               : sip_header::www_authenticate;
}

// True if we support the algorithm of this challenge. Servers list better algorithms than MD5 first
// (RFC 8760).
static bool has_known_algorithm(std::string_view challenge) {
    std::string algorithm;
    read_auth_parameters(challenge, {{"algorithm", algorithm}});
    return algorithm.empty() || str::equal_nocase(algorithm, "MD5");
}

std::string_view sip_challenge::read_challenge(const SIPMessage& response,
                                               std::string_view scheme) {
    std::string_view chosen;
    for (std::string_view line : response.headers(get_header_index())) {
        if (!str::equal_nocase(take_auth_scheme(line), scheme))
            continue;
        const bool known = has_known_algorithm(line);
        if (!present || known)
            chosen = line;
        present = true;
        if (known)
            break;
    }
    read_auth_parameters(chosen, {{"realm", realm}, {"opaque", opaque}});
    return chosen;
}

SIP_Digest_Authenticate::SIP_Digest_Authenticate(const SIPMessage& response,
                                                 sip_challenger asked_by)
    : sip_challenge(asked_by) {
    std::string staleness;
    read_auth_parameters(read_challenge(response, "Digest"), {{"domain", domain},
                                                              {"nonce", nonce},
                                                              {"qop", qop},
                                                              {"version", version},
                                                              {"stale", staleness}});
    stale = str::equal_nocase(staleness, "true");
}

SIP_Digest_Authenticate::SIP_Digest_Authenticate(sip_challenger asked_by,
                                                 const sip_digest_challenge_values& values)
    : sip_challenge(asked_by), domain(values.domain), nonce(values.nonce), qop(values.qop) {
    present = true;
    realm = values.realm;
}

std::string SIP_Digest_Authenticate::encode() const {
    sip_header_writer out("Digest", str::no_limit);
    out.quoted(" realm=", realm).quoted(",nonce=", nonce);
    if (!domain.empty())
        out.quoted(",domain=", "sip:" + domain);
    out.optional_quoted(",opaque=", opaque).optional_quoted(",qop=", qop);
    return out.add(stale ? ",stale=true" : "").add(",algorithm=MD5").done();
}

SIP_NTLM_Authenticate::SIP_NTLM_Authenticate(const SIPMessage& response, sip_challenger asked_by)
    : sip_challenge(asked_by) {
    std::string digits;
    read_auth_parameters(
        read_challenge(response, "NTLM"),
        {{"targetname", targetname}, {"gssapi-data", gssapi_data}, {"version", digits}});
    version = sip_number_or_zero(digits);
    decoded_data = base64_decode(gssapi_data);
}

std::string SIP_NTLM_Authenticate::encode() const {
    sip_header_writer out("NTLM", str::no_limit);
    out.quoted(" realm=", realm).quoted(",targetname=", targetname);
    return out.add(",version=").add(std::to_string(version)).done();
}

// ---- Security agreement

constexpr unsigned full_preference = 1000;

static unsigned security_preference_of(std::string_view parameter) {
    const std::optional<std::string_view> q = str::after_prefix(parameter, "q=");
    if (!q)
        return full_preference;
    const sip_pair number = sip_split_pair(*q, '.').value_or(sip_pair{.name = *q});
    const uint64_t preference = uint64_t{sip_number_or_zero(number.name)} * full_preference +
                                sip_number_or_zero(number.value);
    return preference > full_preference ? 0 : static_cast<unsigned>(preference);
}

sip_security_preferences sip_security_preferences::read(std::string_view text) {
    sip_security_preferences offered;
    const std::pair<std::string_view, unsigned&> mechanisms[] = {
        {"digest", offered.digest},
        {"tls", offered.tls},
        {"ipsec-ike", offered.ipsec_ike},
        {"ipsec-man", offered.ipsec_man},
    };
    for (const std::string_view element : sip_tokens(text, ",")) {
        const auto [mechanism, parameter] = sip_leading_tokens<2>(element, ";");
        for (const auto& [name, preference] : mechanisms)
            if (str::equal_nocase(mechanism, name))
                preference = security_preference_of(parameter);
    }
    return offered;
}

sip_security_preferences sip_security_preferences::limited() const {
    return {std::min(digest, full_preference), std::min(tls, full_preference),
            std::min(ipsec_ike, full_preference), std::min(ipsec_man, full_preference)};
}

std::string sip_security_preferences::write() const {
    if (digest == 0)
        return {};
    return lib_string("digest;q=%u.%u", digest / full_preference, digest % full_preference);
}

} // namespace tarv_os

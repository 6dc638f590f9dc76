// Challenges and credentials. Their values are never shortened, because a part of a nonce is
// useless.
#pragma once

#include "common/protocol/sip/message/sip_header_forms.h"

namespace tarv_os {

constexpr bool sip_is_challenge(unsigned code) {
    return code == 401 || code == 407;
}

// The sender of a challenge: a server (401, WWW-Authenticate) or a proxy (407, Proxy-Authenticate).
enum class sip_challenger : uint8_t { server, proxy };

constexpr sip_challenger sip_challenger_of(unsigned status) {
    return status == 407 ? sip_challenger::proxy : sip_challenger::server;
}

constexpr sip_header sip_credentials_row(sip_challenger asked_by) {
    return asked_by == sip_challenger::proxy ? sip_header::proxy_authorization
                                             : sip_header::authorization;
}

enum class sip_auth_scheme : uint8_t { digest, kerberos, ntlm, tls_dsk };

struct sip_credentials {
    std::string username;
    std::string cnonce;
    std::string response;
    std::string uri;
    std::string qop;
    std::string nc;
    std::string realm;
    std::string nonce;
    std::string opaque;
    // For NTLM and Kerberos, as are targetname and version; only written, never read.
    std::string gssapi_data;
    std::string targetname;
    std::string version;
};

// The header Authorization or Proxy-Authorization. If the scheme is unknown, it is read as a Digest
// without values.
struct SIP_Authorization : SIP_Generic_Parameter, sip_credentials {
    SIP_Authorization(const SIPMessage& request, sip_challenger asked_by);
    SIP_Authorization(sip_challenger asked_by, sip_credentials credentials);
    sip_header get_header_index() const final;
    std::string encode() const override; // returns an empty text for TLS-DSK

    sip_challenger challenger = sip_challenger::server;
    sip_auth_scheme scheme = sip_auth_scheme::digest;
};

// The header WWW-Authenticate or Proxy-Authenticate. Each derived class reads the first line with
// its own scheme.
struct sip_challenge : SIP_Generic_Parameter {
    sip_header get_header_index() const final;

    sip_challenger challenger = sip_challenger::server;
    bool present = false; // true if the response offers this scheme
    std::string realm;
    std::string opaque;

protected:
    explicit sip_challenge(sip_challenger asked_by) : challenger(asked_by) {}
    // Reads the fields that all schemes have. Returns the remaining parameters, which point into
    // the response.
    std::string_view read_challenge(const SIPMessage& response, std::string_view scheme);
};

struct sip_digest_challenge_values {
    str::view realm;
    str::view domain;
    str::view nonce;
    str::view qop;
};

struct SIP_Digest_Authenticate : sip_challenge {
    // Reads the header that belongs to the response code.
    explicit SIP_Digest_Authenticate(const SIPMessage& response)
        : SIP_Digest_Authenticate(response, sip_challenger_of(response.response_code())) {}
    SIP_Digest_Authenticate(const SIPMessage& response, sip_challenger asked_by);
    SIP_Digest_Authenticate(sip_challenger asked_by, const sip_digest_challenge_values& values);
    std::string encode() const override;

    std::string domain;
    std::string nonce;
    std::string qop;
    std::string version;
    bool stale = false;
};

struct SIP_NTLM_Authenticate : sip_challenge {
    explicit SIP_NTLM_Authenticate(const SIPMessage& response)
        : SIP_NTLM_Authenticate(response, sip_challenger_of(response.response_code())) {}
    SIP_NTLM_Authenticate(const SIPMessage& response, sip_challenger asked_by);
    std::string encode() const override;

    std::string targetname;
    std::string gssapi_data; // in base64
    std::string decoded_data;
    uint32_t version = 0;
};

// Preference for each security mechanism of RFC 3329, from 0 (not offered) to 1000. The digits
// after the decimal point are read as an integer: "0.5" gives 5, and "0.500" gives 500.
struct sip_security_preferences {
    unsigned digest = 0;
    unsigned tls = 0;
    unsigned ipsec_ike = 0;
    unsigned ipsec_man = 0;

    static sip_security_preferences read(std::string_view text);
    sip_security_preferences limited() const;
    std::string write() const; // writes the preference for Digest only
};

template <sip_header Row>
struct sip_security_header : sip_header_in<Row>, sip_security_preferences {
    explicit sip_security_header(const SIPMessage& message, size_t n = 0)
        : sip_security_preferences(read(sip_read_header(message, Row, n))) {}
    explicit sip_security_header(const sip_security_preferences& preferences)
        : sip_security_preferences(preferences.limited()) {}
    std::string encode() const override { return write(); }
};
using SIP_Security_Client = sip_security_header<sip_header::security_client>;
using SIP_Security_Server = sip_security_header<sip_header::security_server>;

} // namespace tarv_os

// Digest authentication with MD5, as HTTP and SIP use it (RFC 2617).
#pragma once

#include <string>
#include <string_view>

namespace tarv_os {

struct digest_credentials {
    std::string_view user, realm, password, method, uri, nonce;
    std::string_view nc, cnonce, qop; // ignored if `qop` is empty (RFC 2069)
    bool session = false;             // the algorithm is MD5-sess
};

// 32 lower-case hexadecimal digits.
std::string digest_response(const digest_credentials& credentials);

} // namespace tarv_os

// Authenticates a connection of the HTTP client to its server (RFC 2617).
#pragma once

#include "common/protocol/httpclient/http_request_text.h"

namespace tarv_os {

class http_auth {
public:
    // States of the authentication, with the numbers that traces show.
    enum class state : uint8_t {
        none,
        must_resend,
        resent,   // the request was sent again with credentials
        accepted, // the credentials are also used for further requests
        failed,   // the user receives the 401
    };

    explicit http_auth(const ip_addr& server); // draws a random client nonce

    state progress() const { return state_; }
    void begin_request();
    void probe_passed(); // the PUT itself follows, without credentials
    void succeeded();
    // challenged() and read_challenges() return the reason for a failure, or null.
    const char* challenged(const http_request_text& request, bool can_repeat);
    const char* read_challenges(const std::vector<std::string>& challenges);

    // The Authorization line for the next transmission, or an empty text.
    std::string header_line(const http_request_text& request);

private:
    struct digest_challenge {
        std::string realm, nonce, qop, algorithm;
    };
    std::string digest_line(const http_request_text& request);

    state state_ = state::none;
    bool basic_ = false; // true if the server offers Basic authentication
    std::optional<digest_challenge> digest_;
    const std::string cnonce_;
    uint32_t nonce_count_ = 1;
};

} // namespace tarv_os

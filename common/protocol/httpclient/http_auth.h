// Authenticates a connection of the HTTP client to its server (RFC 2617).
#pragma once

#include "common/protocol/httpclient/http_request_text.h"

namespace tarv_os {

class http_auth {
public:
    // Traces show these numbers.
    enum class state : uint8_t {
        none,
        must_resend,
        resent,   // with credentials
        accepted, // also for further requests
        failed,   // the user gets the 401
    };

    explicit http_auth(const ip_addr& server); // draws its cnonce

    state now() const { return state_; }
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
    bool basic_ = false; // what the server offers
    std::optional<digest_challenge> digest_;
    const std::string cnonce_;
    uint32_t nonce_count_ = 1;
};

} // namespace tarv_os

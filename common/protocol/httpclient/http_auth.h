// How a connection of the HTTP client answers a server that asks who it is (RFC 2617).
#pragma once

#include "common/protocol/httpclient/http_request_text.h"

namespace tarv_os {

class http_auth {
public:
    // Traces show the numbers.
    enum class state : uint8_t {
        none,
        repeat,   // the request must go out again
        repeated, // it has, with our answer
        accepted, // and so do all further ones
        failed,   // the user gets the 401
    };

    explicit http_auth(const ip_addr& server); // draws its cnonce

    state now() const { return state_; }
    void begin_request();
    void probe_passed(); // the PUT itself follows, without credentials
    void succeeded();
    // Both give why it has failed, or null.
    const char* challenged(const http_request_text& request, bool can_repeat);
    const char* take_challenges(const std::vector<std::string>& challenges);

    std::string header_line(const http_request_text& request); // for sending it now; may be empty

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

// A request of the HTTP client as it goes out.
#pragma once

#include "common/protocol/httpclient/http_target.h"
#include "common/protocol/httpclient/httpclient.h"

namespace tarv_os {

struct http_request_text {
    enum class body_mode : uint8_t {
        other,   // than a PUT
        whole,   // is given with the request
        rest,    // follows
        chunked, // follows, and has no length
    };

    // The path of a redirection is escaped already.
    http_request_text(httpclient_event_request asked, http_target target, int redirects,
                      bool through_proxy);

    bool is_streamed() const { return mode == body_mode::rest || mode == body_mode::chunked; }
    // These two lack the empty line.
    std::string header() const;
    std::string probe() const; // a PUT without its body, to learn whether it needs a password

    httpclient_event_request asked;
    http_target target; // with its path as in the request line
    int redirects;      // that have led here
    std::string uri;
    body_mode mode = body_mode::other;

private:
    std::string common_lines() const;
};

std::string http_header_for_trace(std::string_view header); // without its credentials

} // namespace tarv_os

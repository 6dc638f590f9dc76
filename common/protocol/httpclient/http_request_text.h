// A request of the HTTP client, ready to be sent.
#pragma once

#include "common/protocol/httpclient/http_target.h"
#include "common/protocol/httpclient/httpclient.h"

namespace tarv_os {

struct http_request_text {
    enum class body_mode : uint8_t {
        other,   // any method but PUT
        whole,   // PUT: the request has the whole body
        rest,    // PUT: the rest of the body follows
        chunked, // PUT: the body follows, without a length
    };

    // If `redirects` isn't 0, the path comes from a redirection, and is already escaped.
    http_request_text(httpclient_event_request asked, http_target target, int redirects,
                      bool through_proxy);

    bool is_streamed() const { return mode == body_mode::rest || mode == body_mode::chunked; }
    // header() and probe() return header lines without the empty line at the end.
    std::string header() const;
    std::string probe() const; // a PUT without its body, to learn whether it needs a password

    httpclient_event_request asked;
    http_target target; // the URL, with its path as in the request line
    int redirects;      // number of redirections followed so far
    std::string uri;
    body_mode mode = body_mode::other;

private:
    std::string common_lines() const;
};

std::string http_header_for_trace(std::string_view header); // the header without credentials

} // namespace tarv_os

// The parsed URL of a request.
#pragma once

#include "common/lib/ip_addr.h"

#include <optional>
#include <string>

namespace tarv_os {

// A server, or a proxy.
struct http_host {
    std::string name; // empty: `addr` is used
    ip_addr addr;
    uint16_t port = 0;

    std::string str() const;       // the name or address, without brackets
    std::string with_port() const; // returns a text like "[2001:db8::1]:80"
    friend bool operator==(const http_host&, const http_host&) = default;
};

struct http_target {
    enum class protocol : uint8_t { http, https, tftp };

    // The file name is appended to a path that ends in "/". A URL without a scheme is taken for
    // HTTP.
    http_target(std::string_view url, std::string_view file_name);

    bool has_default_port() const;
    std::string_view file() const; // the path without its query
    // Resolves a Location header relative to this URL. Null for schemes other than HTTP and HTTPS.
    std::optional<std::string> redirected_to(std::string_view location) const;

    protocol scheme = protocol::http;
    http_host server;
    std::string path; // begins with "/", and includes the query
};

std::string http_escape_path(std::string_view path); // escapes a path for the request line
std::string http_escape_url(std::string_view url);   // escapes only the path in a URL

} // namespace tarv_os

#include "common/protocol/httpclient/http_target.h"

#include "common/lib/enum_words.h"
#include "common/protocol/inet/dns_event.h"

namespace tarv_os {

// Schemes and default ports, in the order of http_target::protocol.
constexpr struct {
    const char* prefix;
    uint16_t port;
} url_schemes[] = {{"http://", 80}, {"https://", 443}, {"tftp://", 69}};
static_assert(std::size(url_schemes) == enum_size<http_target::protocol>());

std::string http_host::str() const {
    return name.empty() ? lib_string("%a", addr) : name;
}

std::string http_host::with_port() const {
    return name.empty() ? lib_string("%#a:%i", addr, port) : lib_string("%s:%i", name, port);
}

http_target::http_target(std::string_view url, std::string_view file_name) {
    url.remove_prefix(std::min(url.find_first_not_of('/'), url.size()));
    for (size_t i = 0; i < std::size(url_schemes); ++i) {
        if (const auto rest = str::after_prefix(url, url_schemes[i].prefix)) {
            scheme = static_cast<protocol>(i);
            url = *rest;
            break;
        }
    }
    const std::string_view authority = url.substr(0, url.find_first_of("/?"));
    size_t host_end = std::min(authority.find(':'), authority.size());
    if (const auto literal = dns_ip_literal(authority)) {
        server.addr = *literal;
        host_end = str::to_ip(authority).end;
    } else {
        server.name = str::escape_controls(authority.substr(0, host_end));
    }
    server.port = host_end < authority.size()
                      ? static_cast<uint16_t>(str::to_unsigned(authority.substr(host_end + 1), 10))
                      : url_schemes[static_cast<size_t>(scheme)].port;

    path = url.substr(authority.size());
    if (!path.starts_with('/'))
        path.insert(0, "/");
    if (file().ends_with('/'))
        path.insert(file().size(), file_name);
}

bool http_target::has_default_port() const {
    return server.port == url_schemes[static_cast<size_t>(scheme)].port;
}

std::string_view http_target::file() const {
    return std::string_view(path).substr(0, path.find('?'));
}

std::optional<std::string> http_target::redirected_to(std::string_view location) const {
    if (str::after_prefix(location, "http://") || str::after_prefix(location, "https://"))
        return std::string(location);
    if (location.find(':') < location.find_first_of("/?#"))
        return {};
    const char* prefix = url_schemes[static_cast<size_t>(scheme)].prefix;
    if (location.starts_with("//"))
        return lib_string("%s%s", prefix, location.substr(2));
    const size_t kept = location.starts_with('/')   ? 0
                        : location.starts_with('?') ? file().size()
                                                    : file().rfind('/') + 1;
    std::string authority = server.with_port();
    if (has_default_port()) // configured URLs omit a default port
        authority.erase(authority.rfind(':'));
    return lib_string("%s%s%s%s", prefix, authority, file().substr(0, kept), location);
}

std::string http_escape_path(std::string_view path) {
    return str::percent_escape(path, [](char c) {
        return !str::is_alnum(c) && !str::contains("!*-./_", {&c, 1});
    });
}

std::string http_escape_url(std::string_view url) {
    size_t path = url.find('/');
    if (path != url.npos && url.substr(path).starts_with("//"))
        path = url.find('/', path + 2);
    path = std::min(path, url.size());
    return str::escape_controls(url.substr(0, path)) + http_escape_path(url.substr(path));
}

} // namespace tarv_os

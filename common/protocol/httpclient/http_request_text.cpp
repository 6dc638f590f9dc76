#include "common/protocol/httpclient/http_request_text.h"

#include "common/lib/str.h"
#include "common/os/debug.h"
#include "common/os/kernel.h"

namespace tarv_os {

constexpr size_t max_request_path = 7999;

static std::string with_escaped_destination(std::string header) {
    constexpr std::string_view name = "Destination:";
    size_t at = header.find(name);
    if (at == header.npos)
        return header;
    at += name.size();
    const std::string value = header.substr(at, header.find_first_of("\r\n", at) - at);
    return header.replace(at, value.size(), http_escape_url(value));
}

http_request_text::http_request_text(httpclient_event_request request, http_target to,
                                     int redirects, bool through_proxy)
    : asked(std::move(request)), target(std::move(to)), redirects(redirects) {
    if (target.path.size() > max_request_path) {
        target.path = "HTTPCLIENT-URI-oversized";
        debug::print(target.path);
    }
    if (!redirects)
        target.path = http_escape_path(target.file()) + target.path.substr(target.file().size());
    target.path = str::escape_controls(target.path);
    uri = through_proxy ? "http://" + target.server.with_port() + target.path : target.path;
    if (!std::exchange(asked.header_escaped, true))
        asked.header = with_escaped_destination(asked.header.c_str());

    if (asked.method == httpclient_method::put)
        mode = !asked.content_length                        ? body_mode::chunked
               : asked.content_length > asked.body.length() ? body_mode::rest
                                                            : body_mode::whole;
}

std::string http_request_text::common_lines() const {
    std::string lines = lib_string(
        "%s %s HTTP/1.1\r\nUser-Agent: %s-%s/%s\r\n", httpclient_method_name(asked.method), uri,
        kernel::get_manufacturer(), kernel::get_product_short(), kernel::get_build());
    if (!str::contains(asked.header, "Host:")) {
        std::string host = target.server.with_port();
        if (target.has_default_port())
            host.erase(host.rfind(':'));
        lines += lib_string("Host: %s\r\n", host);
    }
    return lines.append(asked.header);
}

std::string http_request_text::header() const {
    if (mode == body_mode::chunked)
        return common_lines() + "Transfer-Encoding: chunked\r\n";
    if (asked.method == httpclient_method::get || !asked.content_length)
        return common_lines();
    return common_lines() + lib_string("Content-Length: %i\r\n", asked.content_length);
}

std::string http_request_text::probe() const {
    return common_lines() + "Content-Length: 0\r\nConnection: Keep-Alive\r\n";
}

std::string http_header_for_trace(std::string_view header) {
    std::string shown;
    while (!header.empty()) {
        std::string_view rest = header;
        const std::string_view line = str::take_until(header, "\n");
        if (!str::contains(str::to_lower(str::take_until(rest, ":\n")), "authorization"))
            shown.append(line).append("\n");
    }
    return shown;
}

} // namespace tarv_os

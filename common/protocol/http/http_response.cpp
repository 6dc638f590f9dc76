#include "common/protocol/http/http_response.h"

#include "common/lib/enum_words.h"
#include "common/lib/str.h"
#include "common/protocol/http/httpfile.h"

namespace tarv_os {

// The statuses and texts of the answers, in the order of http_code.
constexpr struct {
    const char* line;
    const char* body = "\n";
} http_status_table[] = {
    {"200 OK\r\nDAV: 1\r\n"
     "Public: OPTIONS, GET, HEAD, DELETE, PUT, POST, COPY, MOVE, MKCOL, PROPFIND\r\n"
     "Allow: OPTIONS, GET, HEAD, DELETE, PUT, POST, COPY, MOVE, MKCOL, PROPFIND"},
    {"301 Moved Permanently"},
    {"301 Moved Permanently"},
    {"307 Temporary Redirect"},
    {"400 Bad Request",
     "<HTML><HEAD><TITLE>400 Bad Request</TITLE></HEAD>\n<BODY><H1>400 Bad Request</H1>\n"
     "Your client has issued a malformed or illegal request.\n</BODY></HTML>\n"},
    {"401 Unauthorized",
     "<HTML><HEAD><TITLE>401 Unauthorized</TITLE></HEAD>\n<BODY><H1>401 Unauthorized</H1>\n"
     "The requested URL was not authorized.\n</BODY></HTML>\n"},
    {"403 Forbidden",
     "<HTML><HEAD><TITLE>403 Forbidden</TITLE></HEAD>\n<BODY><H1>403 Forbidden</H1>\n"
     "Your client has issued a forbidden request.\n</BODY></HTML>\n"},
    {"403 Forbidden",
     "<HTML><HEAD><TITLE>403 Forbidden - HTTPS required</TITLE></HEAD>\n"
     "<BODY><H1>403 Forbidden - HTTPS required</H1>\n"
     "HTTPS is required for logging in using Kerberos accounts.\n</BODY></HTML>\n"},
    {"404 Not Found",
     "<HTML><HEAD><TITLE>404 Not Found</TITLE></HEAD>\n<BODY><H1>404 Not Found</H1>\n"
     "The requested URL was not found on this server.\n</BODY></HTML>\n"},
    {"500 Internal Server Error", nullptr},
    {"501 Not implemented",
     "<HTML><HEAD><TITLE>501 Not implemented</TITLE></HEAD>\n<BODY><H1>501 Not implemented</H1>\n"
     "Not implemented on this server.\n</BODY></HTML>\n"},
    {"505 HTTP version not supported",
     "<HTML><HEAD><TITLE>505 Version Not Supported</TITLE></HEAD>\n"
     "<BODY><H1>505 Version Not Supported</H1>\n"
     "The requested HTTP version was not implemented on this server.\n</BODY></HTML>\n"},
};
static_assert(std::size(http_status_table) == enum_size<http_code>());

static char minor_version(const http_head& request) {
    return request.version_11 ? '1' : '0';
}

std::string_view http_status::body() const {
    const char* fixed = http_status_table[static_cast<size_t>(code)].body;
    const std::string_view whole = fixed ? fixed : std::string_view(text);
    return whole.substr(0, whole.size() - !whole.empty());
}

std::string http_status::header(const http_head& request, std::string_view fields) const {
    return lib_string("HTTP/1.%c %s\r\n%sContent-length: %u\r\n\r\n", minor_version(request),
                      http_status_table[static_cast<size_t>(code)].line, fields, body().size());
}

std::string http_secure_location(http_code code, const http_head& request, uint32_t https_port) {
    const std::string_view host = request.host;
    const size_t after_address = host.starts_with('[') ? host.find(']') : 0;
    const std::string location =
        lib_string("%s://%.100s%s%.1000s%.500s", code == http_code::moved_to_wss ? "wss" : "https",
                   host.substr(0, host.find(':', after_address)),
                   https_port == 443 ? "" : lib_string(":%i", https_port),
                   request.uri.empty() ? "/" : request.uri, request.suffix);
    return lib_string("Location: %s\r\n", str::escape_controls(location));
}

const char* http_cache_field(uint16_t file_flags) {
    return file_flags & httpfile_flag::cached ? "Cache-Control: max-age=60"
                                              : "expires: Friday, 25-Jul-97 00:00:00 GMT";
}

bool http_redirects(const http_head& request) {
    return !str::view(request.query.find("redirect")).empty();
}

std::string http_content_header(const http_head& request, uint16_t file_flags,
                                std::optional<int> length) {
    const bool redirects = http_redirects(request);
    std::string header =
        lib_string("HTTP/1.%c %i OK \r\n", minor_version(request), redirects ? 302 : 200);
    if (redirects)
        header +=
            lib_string("Location: %s\r\n",
                       str::escape_controls(lib_string("%e", request.query.find("redirect"))));
    header += lib_string("%s\r\n", http_cache_field(file_flags));

    const char* saved_as = request.query.find("cd");
    if (saved_as)
        header += lib_string(
            "Content-Disposition: attachment; filename=\"%s\";\r\n",
            str::percent_escape(saved_as, [](char c) { return str::is_control(c) || c == '"'; }));
    header += lib_string("Content-type: %s%s\r\n",
                         saved_as ? "application/octet-stream" : request.content_type,
                         request.add_charset ? "; charset=utf-8" : "");
    if (request.version_11)
        header += length ? lib_string("Content-length: %u\r\n", *length)
                         : "Transfer-Encoding: chunked\r\n";
    return header + "\r\n";
}

packet http_chunk(packet content, piece which) {
    if (content.empty()) {
        content = {};
    } else {
        content.put_head(lib_string("%x\r\n", content.length()));
        content.put_tail("\r\n");
    }
    if (which == piece::last)
        content.put_tail("0\r\n\r\n");
    return content;
}

} // namespace tarv_os

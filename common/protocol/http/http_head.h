// The parsed header of a request.
#pragma once

#include "common/lib/packet.h"

#include <optional>

namespace tarv_os {

// HTTP methods, with the numbers that traces show.
enum class http_method : uint8_t {
    none,
    get,
    post,
    put,
    options,
    head,
    propfind,
    proppatch,
    del,
    mkcol,
    move,
    copy,
    lock,
    unlock,
    trace,
    websocket, // a GET that has changed the protocol
};
const char* http_method_name(http_method method);
bool http_method_has_body(http_method method);

// Answers that the server itself generates.
enum class http_code : uint8_t {
    options,
    moved_to_https,
    moved_to_wss,
    temporary_redirect,
    bad_request,
    unauthorized,
    forbidden,
    https_required,
    not_found,
    server_error,
    not_implemented,
    bad_version,
};

// The arguments of a query or the fields of a form, in their order. They stay URL-encoded: the
// modules decode them.
class http_query {
public:
    struct argument {
        std::string name, value;
    };

    static http_query of_uri(std::string_view query);
    // Reads the fields up to the first one without a value.
    static http_query of_form(std::string_view body);

    // Value of the first match, ignoring case, or null.
    const char* find(std::string_view name) const;
    auto begin() const { return arguments_.begin(); }
    auto end() const { return arguments_.end(); }

private:
    enum class bare_name : uint8_t { is_an_argument, is_the_last };
    static http_query read(std::string_view text, bare_name rule);

    std::vector<argument> arguments_;
};

struct http_credentials { // user name and password as sent in the clear
    enum class source : uint8_t { cookie, basic } from;
    std::string user, password;
};

struct http_head {
    // An empty target stands for the home page. If the header lacks `depth`, `overwrite` or
    // `timeout`, those of the earlier request on the connection still count, as existing scripts
    // expect. Destinations and lock tokens never carry over: the next request may come from another
    // client behind the same proxy.
    static http_head read(std::string text, std::string_view home, const http_head& earlier);

    std::string text;                 // the header as received
    std::optional<http_code> refusal; // the answer to an invalid header
    http_method method = http_method::none;
    bool version_11 = false;
    bool keep_alive = false;
    bool close_after = false;
    bool upgrade = false; // true if the client requests another protocol

    // The parts of the target, such as "/a/b/page.htm?x=1":
    std::string target;    // "/a/b/page.htm?x=1"
    std::string uri;       // "/a/b/page.htm"; empty for the target "/"
    std::string path;      // without the first slash and the query: "a/b/page.htm"
    std::string domain;    // the directory: "a/b"
    std::string file_name; // "page.htm"
    std::string suffix;    // the query: "?x=1"
    http_query query;
    // Type of the answer, by the file name's extension.
    const char* content_type = "application/octet-stream";
    bool add_charset = false;

    int32_t content_length = 0; // negative: the end of the body is unknown
    bool has_length = false;
    bool chunked = false;
    bool encoded = false; // true if the body has an unsupported transfer coding
    bool expect_continue = false;
    std::string boundary; // separates the parts of a multipart body
    std::string host;
    std::string range;

    std::vector<http_credentials> credentials; // the last permitted one counts
    std::optional<std::string> digest;         // parameters of the first Digest line

    std::string destination; // this and the following fields belong to WebDAV
    std::string if_tokens;
    std::string lock_token;
    int32_t depth = 0; // the Depth header; -1: infinity
    bool overwrite = false;
    uint32_t timeout = 0; // timeout of a WebDAV lock in seconds

private:
    void read_request_line(std::string_view line, std::string_view home);
    void read_target(std::string_view home);
    void read_framing(std::string_view name, std::string_view value);
    void read_field(std::string_view name, std::string_view value);
    void read_cookie(std::string_view value);
    void read_authorization(std::string_view value);
};

// Collects the header of a request, looking at each byte only once.
class http_head_reader {
public:
    enum class result : uint8_t { incomplete, found, too_long, endless };

    result read(packet& input); // takes the header, and leaves the bytes after it
    std::string text();         // text of the header; resets the reader for the next one
    size_t buffered() const { return text_.size(); }

private:
    std::string text_;
    size_t length_ = 0; // length up to the last byte that isn't a line end
    bool after_line_feed_ = false;
};

} // namespace tarv_os

#include "common/protocol/http/http_head.h"

#include "common/lib/codec/base64.h"
#include "common/lib/enum_words.h"
#include "common/lib/header_parameters.h"
#include "common/lib/str.h"
#include "common/os/debug.h"

namespace tarv_os {

constexpr size_t max_head = 7999;
constexpr size_t max_head_without_end = 10000;
constexpr size_t max_query_arguments = 1024;

// ---- Methods

constexpr enum_words<http_method> http_method_names{
    "",       "GET",   "POST", "PUT",  "OPTIONS", "HEAD",   "PROPFIND", "PROPPATCH",
    "DELETE", "MKCOL", "MOVE", "COPY", "LOCK",    "UNLOCK", "TRACE",    "WEBSOCKET"};

const char* http_method_name(http_method method) {
    return http_method_names[method];
}

static http_method http_method_of(std::string_view name) {
    const auto method = http_method_names.value_of(name).value_or(http_method::none);
    return method == http_method::websocket ? http_method::none : method;
}

bool http_method_has_body(http_method method) {
    using enum http_method;
    constexpr http_method with_body[] = {post, put,  propfind, proppatch,
                                         move, copy, lock,     websocket};
    return std::ranges::count(with_body, method);
}

// ---- Queries

http_query http_query::read(std::string_view text, bare_name rule) {
    http_query query;
    while (!text.empty() && query.arguments_.size() < max_query_arguments) {
        std::string_view value = str::take_until(text, "&?");
        const bool bare = !str::contains(value, "=");
        const std::string_view name = str::take_until(value, "=");
        query.arguments_.push_back({std::string(name), std::string(value)});
        if (bare && rule == bare_name::is_the_last)
            return query;
    }
    if (!text.empty())
        debug::printf("query string too long");
    return query;
}

http_query http_query::of_uri(std::string_view query) {
    return read(query, bare_name::is_an_argument);
}

http_query http_query::of_form(std::string_view body) {
    return read(up_to_zero(body), bare_name::is_the_last);
}

const char* http_query::find(std::string_view name) const {
    for (const argument& each : arguments_)
        if (str::equal_nocase(each.name, name))
            return each.value.c_str();
    return nullptr;
}

// ---- The request line

constexpr struct {
    const char* extension;
    const char* type;
    bool add_charset = false;
} http_content_types[] = {
    {"bin", "application/x-tarvelonics"},
    {"jar", "java/*"},
    {"wav", "audio/wav"},
    {"ogg", "audio/ogg"},
    {"mp3", "audio/mpeg"},
    {"gif", "image/gif"},
    {"png", "image/png"},
    {"bmp", "image/bmp"},
    {"ico", "image/x-icon"},
    {"txt", "text/plain", true},
    {"soap", "text/xml; charset=UTF-8"},
    {"xml", "text/xml"},
    {"xsl", "text/xml"},
    {"css", "text/css"},
    {"js", "text/javascript"},
    {"htm", "text/html", true},
    {"html", "text/html", true},
    {"svg", "image/svg+xml"},
};

void http_head::read_request_line(std::string_view line, std::string_view home) {
    const std::string_view method_name = str::take_word(line);
    const std::string_view received_target = str::take_word(line);
    const std::string_view version = str::take_word(line);
    if (version.empty() || !str::take_word(line).empty()) {
        refusal = http_code::not_implemented;
        return;
    }
    target = received_target;
    keep_alive = version_11 = version == "HTTP/1.1";
    if (!version_11 && version != "HTTP/1.0")
        refusal = http_code::bad_version;

    const http_method named = http_method_of(method_name);
    if (named == http_method::none || named == http_method::trace) {
        refusal = named == http_method::trace ? http_code::forbidden : http_code::bad_request;
        return;
    }
    method = named;
    read_target(home);
}

void http_head::read_target(std::string_view home) {
    const std::string_view wanted = target.size() > 1 ? std::string_view(target).substr(1) : home;
    path = wanted.substr(0, wanted.find_first_of("#?"));
    const std::string_view after_path = wanted.substr(path.size());
    if (target.size() > 1) {
        uri = target[0] + path;
        suffix = after_path;
    }
    if (const size_t mark = after_path.find('?'); mark != after_path.npos)
        query = http_query::of_uri(after_path.substr(mark + 1));

    if (const size_t dot = path.rfind('.'); dot != path.npos)
        for (const auto& row : http_content_types)
            if (str::equal_nocase(std::string_view(path).substr(dot + 1), row.extension)) {
                content_type = row.type;
                add_charset = row.add_charset;
            }

    // A trailing "/" belongs to the file name.
    const bool one_name = path.size() < 2 || path[0] == '!';
    const size_t slash = one_name ? path.npos : path.rfind('/', path.size() - 2);
    file_name = path.substr(slash + 1);
    if (slash != path.npos)
        domain = path.substr(0, path.rfind('/'));
}

// ---- Header fields

void http_head::read_framing(std::string_view name, std::string_view value) {
    if (str::equal_nocase(name, "Content-Length")) {
        const std::string_view word = str::take_word(value);
        size_t digits = 0;
        const auto length = static_cast<int32_t>(str::to_unsigned(word, 10, &digits));
        const bool differs = std::exchange(has_length, true) && length != content_length;
        content_length = differs || digits != word.size() ? -1 : length; // negative from 2 GB on
    } else if (str::equal_nocase(name, "Transfer-Encoding")) {
        while (!value.empty()) {
            const std::string_view coding = str::trim(str::take_until(value, ","));
            if (coding.empty() || str::equal_nocase(coding, "identity"))
                continue;
            chunked = str::equal_nocase(coding, "chunked");
            encoded |= !chunked;
        }
    }
}

void http_head::read_field(std::string_view name, std::string_view value) {
    std::string_view rest = value;
    const std::string_view word = str::take_word(rest);
    const auto is = [&](const char* known) { return str::equal_nocase(name, known); };
    const auto says = [&](const char* keyword) { return str::equal_nocase(word, keyword); };

    if (is("Host")) {
        host = word.substr(0, 179);
    } else if (is("Connection")) {
        if (says("close") || says("Upgrade")) {
            close_after = says("close");
            upgrade = !close_after;
            keep_alive = false;
        }
        keep_alive |= says("Keep-Alive");
    } else if (is("Content-Type")) {
        if (const auto parameters = str::after_prefix(value, "multipart/form-data;"))
            boundary = header_parameters(*parameters, ';')["boundary"];
    } else if (is("Authorization")) {
        read_authorization(value);
    } else if (is("Cookie")) {
        read_cookie(value);
    } else if (is("Expect")) {
        expect_continue |= says("100-continue");
    } else if (is("Range")) {
        range = word;
    } else if (is("Depth")) {
        depth = says("infinity") ? -1 : str::to_int(word, 10);
    } else if (is("Destination")) {
        destination = word;
    } else if (is("If")) {
        if_tokens = value;
    } else if (is("Lock-Token")) {
        lock_token = word;
    } else if (is("Overwrite")) {
        overwrite = str::after_prefix(word, "T").has_value();
    } else if (is("Timeout")) {
        timeout = str::to_unsigned(str::after_prefix(word, "Second-").value_or(""), 10);
    }
}

void http_head::read_cookie(std::string_view value) {
    auto user = str::after_prefix(str::take_word(value), "user=");
    auto password = str::after_prefix(str::take_word(value), "password=");
    if (user && password)
        credentials.push_back({http_credentials::source::cookie,
                               std::string(str::take_until(*user, ";").substr(0, 128)),
                               std::string(str::take_until(*password, ";").substr(0, 128))});
}

void http_head::read_authorization(std::string_view value) {
    const std::string_view scheme = str::take_word(value);
    if (str::equal_nocase(scheme, "Digest") && !digest) {
        digest = value;
    } else if (str::equal_nocase(scheme, "Basic")) {
        const std::string pair = base64_decode(str::take_word(value), 253);
        std::string_view password = up_to_zero(pair);
        const std::string_view user = str::take_until(password, ":");
        credentials.push_back(
            {http_credentials::source::basic, std::string(user), std::string(password)});
    }
}

http_head http_head::read(std::string text, std::string_view home, const http_head& earlier) {
    http_head head;
    head.depth = earlier.depth;
    head.overwrite = earlier.overwrite;
    head.timeout = earlier.timeout;
    head.text = std::move(text);
    std::string_view lines = head.text;
    head.read_request_line(up_to_zero(str::take_line(lines)), home);
    while (!lines.empty()) {
        std::string_view value = up_to_zero(str::take_line(lines));
        const std::string_view name = str::take_until(value, ":");
        // Read the length of the body even if the request is refused: otherwise the body would be
        // read as the next request.
        head.read_framing(name, value);
        if (!head.refusal)
            head.read_field(name, str::trim(value));
    }
    if (head.encoded && !head.chunked) // only a final "chunked" tells where the body ends
        head.content_length = -1;
    if (head.content_length < 0 && !head.refusal)
        head.refusal = http_code::bad_request;
    if (head.encoded && !head.refusal)
        head.refusal = http_code::not_implemented;
    return head;
}

// ---- Finding the end of a header

http_head_reader::result http_head_reader::read(packet& input) {
    int taken = 0;
    packet_cursor at;
    for (auto bytes = input.next_buffer(at); !bytes.empty(); bytes = input.next_buffer(at)) {
        for (const char c : bytes) {
            ++taken;
            const bool ends_line = c == '\n' || c == '\r';
            if (ends_line && text_.empty())
                continue; // an empty line before a request (RFC 9112, 2.2)
            text_ += c;
            if (c == '\n' && std::exchange(after_line_feed_, true)) {
                input.drop_head(taken);
                return length_ > max_head ? result::too_long : result::found;
            }
            if (!ends_line) {
                after_line_feed_ = false;
                length_ = text_.size();
            }
        }
    }
    input = {};
    return text_.size() > max_head_without_end ? result::endless : result::incomplete;
}

std::string http_head_reader::text() {
    http_head_reader done = std::exchange(*this, {});
    done.text_.resize(done.length_);
    return std::move(done.text_);
}

} // namespace tarv_os

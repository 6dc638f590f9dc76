#include "common/protocol/httpclient/http_response_head.h"

#include "common/lib/str.h"

#include <cstdlib>

namespace tarv_os {

http_response_head::http_response_head(std::string_view text) {
    text = str::trim(text); // the text may begin with the end of the previous part
    std::string_view first = str::take_line(text);
    const std::string_view version = str::take_word(first);
    closes = str::equal_nocase(version, "HTTP/1.0"); // unless a header says otherwise
    if (const std::string_view code = str::take_word(first);
        !code.empty() && !version.starts_with("--"))
        status = str::to_int(code, 10);
    while (!text.empty() && !multipart)
        read_line(str::take_line(text));
}

void http_response_head::read_line(std::string_view line) {
    std::string_view value = line;
    const std::string_view name = str::take_until(value, ":");
    value = str::trim(value);
    std::string_view rest = value;
    const std::string_view word = str::take_word(rest);
    const auto is = [&](const char* known) { return str::equal_nocase(name, known); };
    if (word.empty())
        return;
    if (is("Content-Length"))
        content_length = std::max<int64_t>(strtoll(std::string(word).c_str(), nullptr, 10), 0);
    else if (is("Transfer-Encoding"))
        // The value may be a list such as "gzip, chunked".
        chunked |= str::contains(str::to_lower(value), "chunked");
    else if (is("Connection") || is("Proxy-Connection")) {
        const std::string options = str::to_lower(value); // a list such as "upgrade, close"
        says_close |= str::contains(options, "close");
        closes = says_close || (closes && !str::contains(options, "keep-alive"));
    } else if (is("WWW-Authenticate"))
        challenges.emplace_back(value);
    else if (is("Location"))
        location = word;
    else if (is("Content-Type"))
        multipart = str::after_prefix(word, "multipart/x-mixed-replace;") ||
                    str::after_prefix(word, "multipart/mixed;boundary=");
    else
        other_lines.emplace_back(line);
}

} // namespace tarv_os

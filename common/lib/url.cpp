#include "common/lib/url.h"

#include "common/lib/str.h"

#include <algorithm>

namespace tarv_os {

// Removes and returns the text up to the first of the characters, which stays in `rest`.
static std::string_view take_before(std::string_view& rest, std::string_view characters) {
    const size_t end = std::min(rest.find_first_of(characters), rest.size());
    const std::string_view taken = rest.substr(0, end);
    rest.remove_prefix(end);
    return taken;
}

static bool digit_at(std::string_view text, size_t i) {
    return i < text.size() && str::is_digit(text[i]);
}

bool url::parse(std::string_view text) {
    *this = {};
    if (text.empty())
        return false;
    std::string_view rest = text;
    const std::string_view first = take_before(rest, ":/?#");
    if (rest.starts_with(':') && !first.starts_with('.')) {
        scheme = first;
        rest.remove_prefix(1);
        if (rest.empty())
            return false;
        slashes = rest.substr(0, rest.starts_with("//") ? 2 : rest.starts_with('/'));
        rest.remove_prefix(slashes.size());
        if (const std::string_view authority = take_before(rest, "/;?#"); !authority.empty())
            set_authority(authority);
    } else {
        rest = text;
    }

    if (rest.starts_with(';')) {
        rest.remove_prefix(1);
        parameters = take_before(rest, "/?#");
    }
    if (const std::string_view path = take_before(rest, "?#"); !path.empty())
        set_path(path);

    if (rest.empty())
        return true;
    const bool fragment_first = rest[0] == '#';
    rest.remove_prefix(1);
    (fragment_first ? fragment : query) = take_before(rest, fragment_first ? "?" : "#");
    if (!rest.empty())
        (fragment_first ? query : fragment) = rest.substr(1);
    return true;
}

void url::set_authority(std::string_view text) {
    if (const size_t at = text.find('@'); at != text.npos) {
        user = text.substr(0, at);
        if (const size_t colon = user.find(':'); colon != user.npos) {
            password = user.substr(colon + 1);
            user = user.substr(0, colon);
        }
        text.remove_prefix(at + 1);
    }
    const size_t colon = text.rfind(':');
    if (colon != text.npos && digit_at(text, colon + 1) && text.find(']', colon) == text.npos) {
        port = text.substr(colon + 1);
        text = text.substr(0, colon);
    }
    (digit_at(text, 0) ? host_number : host_name) = text;
}

void url::set_path(std::string_view text) {
    const size_t slash = text.rfind('/');
    if (slash != text.npos)
        directory = text.substr(0, slash + 1);
    segment = text.substr(directory.size());
    const size_t semicolon = text.find(';');
    if (semicolon != text.npos && !parameters.data())
        parameters = text.substr(semicolon + 1);
}

std::string url::compose(unsigned parts) const {
    std::string text;
    const auto put = [&](unsigned part, const char* separator, std::string_view value) {
        if (parts & part)
            text.append(separator).append(value);
    };
    const std::string_view host = host_number.data() ? host_number : host_name;

    put(with_scheme, "", scheme);
    put(with_slashes, parts & with_scheme && scheme.data() ? ":" : "", slashes);
    const size_t before_user = text.size();
    put(with_user, "", user);
    put(with_password, parts & with_user && password.data() ? ":" : "", password);
    put(with_host, text.size() > before_user && host.data() ? "@" : "", host);
    put(with_port, parts & with_host && port.data() ? ":" : "", port);
    put(with_parameters, parts & with_host && parameters.data() ? ";" : "", parameters);
    put(with_directory, "", directory);
    put(with_segment, "", segment);
    put(with_fragment, parts & with_segment && fragment.data() ? "#" : "", fragment);
    put(with_query, parts & with_segment && query.data() ? "?" : "", query);
    return text;
}

} // namespace tarv_os

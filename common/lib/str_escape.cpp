#include "common/lib/str.h"

#include <algorithm>

namespace tarv_os::str {

// Joins the pieces for all characters until one would exceed the limit.
template <class Piece>
static std::string join_pieces(std::string_view text, size_t limit, Piece piece_of) {
    std::string joined;
    for (const char& c : text) {
        const std::string_view piece = piece_of(c);
        if (piece.size() > limit - joined.size())
            break;
        joined += piece;
    }
    return joined;
}

std::string url_encode(view text, size_t limit) {
    std::string encoded(std::min(limit, 3 * text.size()), 0);
    encoded.resize(lib_url_encode(text.data(), text.size(), encoded.data(), encoded.size()));
    return encoded;
}

std::string url_escape_light(view text, size_t limit) {
    char escape[4];
    return join_pieces(text, limit, [&](const char& c) -> std::string_view {
        if (c == ' ')
            return "+";
        if (std::string_view("\r\n%+<>{}").find(c) == std::string_view::npos)
            return {&c, 1};
        return {escape, lib_snprintf(escape, sizeof escape, "%%%02X", static_cast<uint8_t>(c))};
    });
}

std::string percent_escape(view text, bool (*needs_it)(char)) {
    char escape[4];
    return join_pieces(text, no_limit, [&](const char& c) -> std::string_view {
        if (!needs_it(c))
            return {&c, 1};
        return {escape, lib_snprintf(escape, sizeof escape, "%%%02X", static_cast<uint8_t>(c))};
    });
}

// The byte encoded as "%XX" at that position; -1 if there is none.
static int escaped_byte(std::string_view text, size_t at) {
    if (text[at] != '%' || at + 2 >= text.size())
        return -1;
    const int high = hex_value(text[at + 1]), low = hex_value(text[at + 2]);
    return high < 0 || low < 0 ? -1 : high << 4 | low;
}

std::string percent_decode(view text) {
    std::string decoded;
    for (size_t i = 0; i < text.size(); ++i) {
        const int byte = escaped_byte(text, i);
        decoded += byte < 0 ? text[i] : static_cast<char>(byte);
        i += byte < 0 ? 0 : 2;
    }
    return decoded;
}

std::string url_decode(view text, size_t limit) {
    std::string decoded;
    for (size_t i = 0; i < text.size() && decoded.size() < limit; ++i) {
        if (const int byte = escaped_byte(text, i); byte >= 0) {
            i += 2;
            if (byte)
                decoded += static_cast<char>(byte);
            continue;
        }
        decoded += text[i] == '+' ? ' ' : text[i];
    }
    return decoded;
}

std::string xml_escape(view text, size_t limit) {
    return join_pieces(text, limit, [](const char& c) -> std::string_view {
        const std::string_view entity = xml_entity(c);
        return entity.empty() ? std::string_view(&c, 1) : entity;
    });
}

std::string escape_quotes(view text, size_t limit) {
    return join_pieces(text, limit, [](const char& c) -> std::string_view {
        return c == '"' ? "\\\"" : c == '\'' ? "\\'" : c == '\\' ? "\\\\" : std::string_view(&c, 1);
    });
}

size_t hex_to_bytes(view text, std::span<uint8_t> to, size_t* end) {
    size_t count = 0;
    for (; count < to.size() && 2 * count + 1 < text.size(); ++count) {
        const int high = hex_value(text[2 * count]);
        const int low = hex_value(text[2 * count + 1]);
        if (high < 0 || low < 0)
            break;
        to[count] = static_cast<uint8_t>(high << 4 | low);
    }
    std::ranges::fill(to.subspan(count), 0);
    if (end)
        *end = 2 * count;
    return count;
}

std::optional<mac_addr> parse_mac(view text, size_t* end) {
    mac_addr mac;
    size_t at = 0;
    size_t pairs = 0;
    while (pairs < mac.size() && hex_to_bytes(text.substr(at), std::span(mac).subspan(pairs, 1))) {
        at += 2;
        ++pairs;
        if (pairs == mac.size() || !text.substr(at).starts_with('-'))
            break;
        ++at;
    }
    if (end)
        *end = at;
    if (pairs < mac.size() || text.substr(at).starts_with('-'))
        return {};
    return mac;
}

} // namespace tarv_os::str

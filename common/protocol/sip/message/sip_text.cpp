#include "common/protocol/sip/message/sip_text.h"

#include <algorithm>

namespace tarv_os {

// Returns the text from this position on, or an empty text if the position is after the end.
static std::string_view text_from(std::string_view text, size_t position) {
    return text.substr(std::min(position, text.size()));
}

// ---- Tokens and lines

static size_t closing_quote(std::string_view text, size_t opening) {
    for (size_t at = opening + 1; at < text.size(); ++at) {
        if (text[at] == text[opening])
            return at;
        if (text[at] == '\\')
            ++at;
    }
    return text.npos;
}

// The first and last character may be quotes that don't belong together: "Anna" <sip:a@b>;c="d"
std::string_view sip_trim(str::view untrimmed, std::string_view characters, sip_quotes quotes) {
    const std::string_view text = str::trim(untrimmed, characters);
    const bool quoted = (text.starts_with('"') || text.starts_with('\'')) &&
                        closing_quote(text, 0) == text.size() - 1;
    return quoted && quotes == sip_quotes::remove ? text.substr(1, text.size() - 2) : text;
}

// If this character opens quotes or brackets, returns the position of the closing character;
// otherwise returns `at`.
static size_t end_of_enclosed(std::string_view text, size_t at) {
    switch (text[at]) {
    case '"':
        return closing_quote(text, at);
    case '(':
        return text.find(')', at);
    case '<':
        return text.find('>', at);
    case '[':
        return text.find(']', at);
    default:
        return at;
    }
}

// Letters and digits never separate or open anything, so they can be skipped quickly.
static bool is_letter_or_digit(char c) {
    return str::char_classes[static_cast<uint8_t>(c)] &
           (str::upper_letter | str::lower_letter | str::digit);
}

static size_t find_separator(std::string_view text, std::string_view separators) {
    for (size_t at = 0; at < text.size(); ++at) {
        if (is_letter_or_digit(text[at]))
            continue;
        const size_t end = end_of_enclosed(text, at);
        if (end == text.npos)
            break;
        if (end == at && str::is_one_of(text[at], separators))
            return at;
        at = end;
    }
    return text.size();
}

std::optional<std::string_view> sip_next_token(std::string_view& cursor,
                                               std::string_view separators) {
    if (cursor.empty())
        return std::nullopt;
    const std::string_view token = cursor.substr(0, find_separator(cursor, separators));
    const auto skipped = [&](char c) {
        return c == ' ' || c == '\t' || str::is_one_of(c, separators);
    };
    cursor.remove_prefix(token.size());
    while (!cursor.empty() && skipped(cursor.front()))
        cursor.remove_prefix(1);
    return sip_trim(token, str::white_space, sip_quotes::remove);
}

std::string_view sip_first_token(str::view text, std::string_view separators) {
    return sip_next_token(text, separators).value_or("");
}

// Searches in short steps. If a text has only CR or only LF, the search for the missing character
// would otherwise read the whole text for each line.
static size_t find_line_end(std::string_view text) {
    constexpr size_t stretch = 128;
    for (size_t at = 0; at < text.size(); at += stretch) {
        const std::string_view part = text.substr(at, stretch);
        const size_t cr = part.find('\r');
        if (const size_t end = std::min(cr, part.substr(0, cr).find('\n')); end != part.npos)
            return at + end;
    }
    return text.size();
}

std::optional<std::string_view> sip_next_line(std::string_view& cursor) {
    if (cursor.empty())
        return std::nullopt;
    const std::string_view line = cursor.substr(0, find_line_end(cursor));
    cursor.remove_prefix(line.size());
    for (const char line_end : {'\r', '\n'})
        if (cursor.starts_with(line_end))
            cursor.remove_prefix(1);
    return line;
}

std::optional<sip_pair> sip_split_pair(str::view text, char separator, sip_quotes quotes) {
    const size_t at = text.find(separator);
    if (at == text.npos)
        return std::nullopt;
    return sip_pair{sip_trim(text.substr(0, at), str::white_space, quotes),
                    sip_trim(text.substr(at + 1), str::white_space, quotes)};
}

std::optional<uint32_t> sip_parse_number(str::view text) {
    return str::to_decimal(text);
}

// ---- Escaping

std::string sip_remove_backslashes(str::view text) {
    std::string plain;
    for (size_t at = 0; at < text.size(); ++at)
        if (text[at] != '\\' || ++at < text.size())
            plain += text[at];
    return plain;
}

// Never cuts after a backslash, because that would escape the closing quote.
std::string sip_escape_quoted(str::view text, size_t limit) {
    std::string escaped;
    for (const char c : text) {
        const bool special = c == '\\' || c == '"';
        if (escaped.size() + special >= limit)
            break;
        if (special)
            escaped += '\\';
        escaped += c;
    }
    return escaped;
}

static bool may_stand_in_user(char c) { // characters allowed by RFC 3261, section 25.1
    const char lower = str::lower_char(c);
    return (lower >= 'a' && lower <= 'z') || str::is_digit(c) ||
           std::string_view("-_.!~*'()&=+$,;?/").find(c) != std::string_view::npos;
}

std::string sip_escape_user(str::view text, size_t limit) {
    std::string escaped;
    for (const char c : text) {
        const std::string piece = may_stand_in_user(c)
                                      ? std::string(1, c)
                                      : lib_string("%%%02X", static_cast<uint8_t>(c));
        if (escaped.size() + piece.size() > limit)
            break;
        escaped += piece;
    }
    return escaped;
}

std::string sip_unescape(str::view text) {
    std::string plain;
    for (size_t at = 0; at < text.size(); ++at) {
        uint8_t byte = 0;
        if (text[at] != '%' || !str::hex_to_bytes(text.substr(at + 1), {&byte, 1})) {
            plain += text[at];
            continue;
        }
        if (byte)
            plain += static_cast<char>(byte);
        at += 2;
    }
    return plain;
}

std::u16string sip_unescape_to_ucs2(str::view text, size_t limit) {
    return str::utf8_to_ucs2(str::url_decode(text, sip_header_limit), limit);
}

// ---- Parts of a From, To or Contact value

// A quote that is never closed counts as an ordinary character.
static size_t find_unquoted(std::string_view text, std::string_view wanted) {
    for (size_t at = 0; at < text.size(); ++at) {
        if (str::is_one_of(text[at], wanted))
            return at;
        if (text[at] != '"')
            continue;
        const size_t closing = closing_quote(text, at);
        if (closing == text.npos)
            return text.find_first_of(wanted, at);
        at = closing;
    }
    return text.npos;
}

std::optional<sip_name_addr_parts> sip_split_name_addr(str::view text) {
    const size_t opening = find_unquoted(text, "<");
    const size_t closing = text.find('>', opening);
    if (closing == text.npos)
        return std::nullopt;
    return sip_name_addr_parts{.display_name = text.substr(0, opening),
                               .uri = text.substr(opening + 1, closing - opening - 1),
                               .parameters = text.substr(closing + 1)};
}

std::string_view sip_skip_display_name(str::view text) {
    const size_t opening = find_unquoted(text, "<");
    return opening == text.npos ? std::string_view(text) : text.substr(opening);
}

std::string_view sip_get_uri(str::view text, size_t limit) {
    const std::string_view address = sip_skip_display_name(text);
    if (!address.starts_with('<'))
        return address.substr(0, std::min(address.find(';'), limit));
    const std::string_view uri = address.substr(1);
    return uri.substr(0, std::min(uri.find_first_of(">;"), limit));
}

std::string_view sip_get_uri_with_params(str::view text, size_t limit) {
    const auto parts = sip_split_name_addr(text);
    const std::string_view uri = parts ? parts->uri : text;
    return uri.substr(0, std::min(uri.find('?'), limit));
}

std::string_view sip_get_name_addr(str::view text, size_t limit) {
    const auto parts = sip_split_name_addr(text);
    if (!parts)
        return text.substr(0, limit);
    return text.substr(parts->display_name.size(), std::min(parts->uri.size() + 2, limit));
}

std::string_view sip_without_tag(str::view text) {
    const auto parts = sip_split_name_addr(text);
    const size_t parameters = parts ? text.size() - parts->parameters.size() : 0;
    return text.substr(0, text.find(";tag=", parameters));
}

std::string_view sip_get_tag(str::view text, size_t limit) {
    constexpr std::string_view delimiters = " \t;=";
    const auto parts = sip_split_name_addr(text);
    std::string_view rest = parts ? parts->parameters : text;
    while (!rest.empty()) {
        rest = text_from(rest, find_unquoted(rest, delimiters));
        rest = text_from(rest, rest.find_first_not_of(delimiters));
        const std::string_view word = rest.substr(0, rest.find_first_of(delimiters));
        if (!str::equal_nocase(word, "tag"))
            continue;
        const std::string_view value =
            text_from(rest, rest.find_first_not_of(delimiters, word.size()));
        return value.substr(0, std::min(value.find_first_of(delimiters), limit));
    }
    return "";
}

} // namespace tarv_os

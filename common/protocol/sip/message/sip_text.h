// Functions that read SIP texts. They never change their input. Returned views point into the
// input, and aren't zero-terminated. Limits are in characters.
#pragma once

#include "common/lib/str.h"

#include <iterator>
#include <optional>

namespace tarv_os {

constexpr size_t sip_header_limit = 511; // limit for characters read from a header value or a URI

// ---- Tokens and lines

// Whether to remove one enclosing pair of '"' or '\''.
enum class sip_quotes : uint8_t { keep, remove };

std::string_view sip_trim(str::view text, std::string_view characters = str::white_space,
                          sip_quotes quotes = sip_quotes::keep);

// Returns the text up to the next separator, trimmed and without enclosing quotes, or none if the
// cursor is empty. The cursor moves past all following separators and blanks. Separators within
// quotes, (), <> and [] don't count. If a quote or bracket isn't closed, the token is the rest of
// the text.
std::optional<std::string_view> sip_next_token(std::string_view& cursor,
                                               std::string_view separators);

// Returns only the first token. Empty if there is none.
std::string_view sip_first_token(str::view text, std::string_view separators);

// Usage: for (std::string_view parameter : sip_tokens(value, ";"))
class sip_tokens {
public:
    sip_tokens(str::view text, std::string_view separators) : rest_(text), separators_(separators) {
        ++*this;
    }

    sip_tokens begin() const { return *this; }
    std::default_sentinel_t end() const { return {}; }
    std::string_view operator*() const { return *token_; }
    sip_tokens& operator++() {
        token_ = sip_next_token(rest_, separators_);
        return *this;
    }
    bool operator==(std::default_sentinel_t) const { return !token_; }

private:
    std::string_view rest_, separators_;
    std::optional<std::string_view> token_;
};

// Returns the text up to the next CR or LF, and skips one CR and one LF. None if the cursor is
// empty.
std::optional<std::string_view> sip_next_line(std::string_view& cursor);

struct sip_pair {
    std::string_view name, value;
};
// Returns the trimmed texts before and after the first separator, or none if there is no separator.
std::optional<sip_pair> sip_split_pair(str::view text, char separator,
                                       sip_quotes quotes = sip_quotes::keep);

// Returns the decimal number at the start of the text, at most 0xffffffff, or none if there is no
// digit.
std::optional<uint32_t> sip_parse_number(str::view text);
inline uint32_t sip_number_or_zero(str::view text) {
    return sip_parse_number(text).value_or(0);
}

// ---- Escaping

// Removes each backslash, but keeps the character after it.
std::string sip_remove_backslashes(str::view text);
// Puts a backslash before each '\' and '"'.
std::string sip_escape_quoted(str::view text, size_t limit = str::no_limit);

// Escapes the user part of a URI, with %XX for characters that aren't allowed there.
std::string sip_escape_user(str::view text, size_t limit = str::no_limit);
// Decodes %XX, but drops %00, and keeps a '%' without two digits.
std::string sip_unescape(str::view text);
// Decodes like a URL, where '+' stands for a blank.
std::u16string sip_unescape_to_ucs2(str::view text, size_t limit = str::no_limit);

// ---- Parts of a From, To or Contact value. Quoted display names are never searched.

struct sip_name_addr_parts {
    std::string_view display_name; // display name, with its quotes and blanks
    std::string_view uri;          // the text between the angle brackets
    std::string_view parameters;   // the text after the closing '>'
};
// Returns none if the text has no angle brackets.
std::optional<sip_name_addr_parts> sip_split_name_addr(str::view text);

// For "Al" <sip:al@host;user=phone?x=1>;tag=7 these functions return, in this order:
//
//     sip:al@host
//     sip:al@host;user=phone
//     <sip:al@host;user=phone?x=1>
//     7, or empty if there is no tag
std::string_view sip_get_uri(str::view text, size_t limit = sip_header_limit);
std::string_view sip_get_uri_with_params(str::view text, size_t limit = sip_header_limit);
std::string_view sip_get_name_addr(str::view text, size_t limit = sip_header_limit);
std::string_view sip_get_tag(str::view text, size_t limit = sip_header_limit);

// Returns the text up to its tag, or the whole text if it has none.
std::string_view sip_without_tag(str::view text);
// Returns the text from the '<' on, or the whole text if there is no '<'.
std::string_view sip_skip_display_name(str::view text);

} // namespace tarv_os

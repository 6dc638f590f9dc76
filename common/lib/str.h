// Functions on texts: comparisons without regard to case, character sets, escaping, numbers and
// addresses. The internal form of all text is UTF-8.
#pragma once

#include "common/lib/format.h"
#include "common/lib/identifiers.h"

#include <optional>
#include <vector>

namespace tarv_os {

namespace str {

// A text to read. Null reads as the empty text, so whatever an option or an attribute gave can be
// handed on.
class view : public std::string_view {
public:
    constexpr view() = default;
    constexpr view(const char* text) : std::string_view(text ? text : "") {}
    constexpr view(std::string_view text) : std::string_view(text) {}
    view(const std::string& text) : std::string_view(text) {}
    view(const text& text) : std::string_view(text) {}
};

// Functions with a limit write at most so many characters, never a part of one or of an escape.
constexpr size_t no_limit = std::string_view::npos;

// ---- Numbers

// C numbers of 32 bits that saturate: blanks, a sign, and in base 16 an optional "0x". Base 0 takes
// the base from the text: "0x" hexadecimal, "0" octal, else decimal. `end` gives where the number
// ends; 0 when there is none, and the result is 0 then.
int32_t to_int(view text, int base = 0, size_t* end = nullptr);
uint32_t to_unsigned(view text, int base = 0, size_t* end = nullptr); // a '-' wraps around
std::optional<uint32_t> to_decimal(view text); // to_unsigned in base 10; none without a digit

// ---- Letters

// The other case of U+0000 to U+07FF; what has none stands for itself.
using case_table = std::array<char16_t, 2048>;
extern const case_table upper_case;
extern const case_table lower_case;

// What a Latin-1 byte is; several may hold.
enum char_class : uint8_t {
    upper_letter = 0x01,
    lower_letter = 0x02,
    digit = 0x04,
    dial_sign = 0x08, // '#' and '*'
    punctuation = 0x10,
    control = 0x20,
    hex_letter = 0x40,
    blank = 0x80,
};
extern const std::array<uint8_t, 256> char_classes;

constexpr bool is_digit(char c) {
    return c >= '0' && c <= '9';
}
constexpr bool is_alnum(char c) { // of ASCII
    return is_digit(c) || (c >= 'a' && c <= 'z') || (c >= 'A' && c <= 'Z');
}
constexpr char lower_char(char c) { // of ASCII
    return c >= 'A' && c <= 'Z' ? static_cast<char>(c + 0x20) : c;
}
constexpr char upper_char(char c) {
    return c >= 'a' && c <= 'z' ? static_cast<char>(c - 0x20) : c;
}
inline uint8_t fold_char(char c) { // of Latin-1
    return static_cast<uint8_t>(upper_case[static_cast<uint8_t>(c)]);
}
constexpr int hex_value(char c) { // -1 for what is no digit
    if (is_digit(c))
        return c - '0';
    c = upper_char(c);
    return c >= 'A' && c <= 'F' ? c - 'A' + 10 : -1;
}
// For sets of a few characters: the library's searches make a call for each one of the text.
constexpr bool is_one_of(char c, std::string_view set) {
    for (const char member : set)
        if (c == member)
            return true;
    return false;
}
std::string to_lower(view text);
std::string to_upper(view text, size_t n = no_limit); // changes the first n bytes

// ---- Finding and cutting. The views that come back lie in the text.

inline bool equal_nocase(view a, view b) { // ASCII letters alike in both cases
    size_t same = 0;
    while (same < a.size() && same < b.size() && lower_char(a[same]) == lower_char(b[same]))
        ++same;
    return same == a.size() && same == b.size();
}
inline bool contains(view text, std::string_view part) { // case counts
    return text.find(part) != text.npos;
}
// What follows the prefix, whose case doesn't count: after_prefix(parameter, "expires=").
inline std::optional<std::string_view> after_prefix(view text, std::string_view prefix) {
    if (!equal_nocase(text.substr(0, prefix.size()), prefix))
        return {};
    return text.substr(prefix.size());
}

constexpr std::string_view white_space = " \t\r\n";
inline std::string_view trim(view text, std::string_view characters = white_space) { // at both ends
    while (!text.empty() && is_one_of(text.front(), characters))
        text.remove_prefix(1);
    while (!text.empty() && is_one_of(text.back(), characters))
        text.remove_suffix(1);
    return text;
}

// Each takes its piece off the front of the rest, with what ends it.
std::string_view take_until(std::string_view& rest, std::string_view separators);
std::string_view take_line(std::string_view& rest); // without its line end
std::string_view take_word(std::string_view& rest); // between white space; empty behind the last

// What stands between the separators, empty pieces too. None of an empty text.
std::vector<std::string_view> split(view text, char separator = ',');

// ---- Comparisons: negative, 0 or positive. A text that ends first comes first.

int casecmp(view a, view b); // ASCII letters alike in both cases
int n_casecmp(view a, view b, size_t n);

// Latin-1 letters alike in both cases; null comes before every text.
int casecmp_null(const char* a, const char* b);
int n_casecmp_null(const char* a, const char* b, size_t n);

// By character, with the letters of case_table alike in both cases. From a malformed sequence on
// the bytes count.
int utf8_casecmp(view a, view b);
int n_utf8_casecmp(view a, view b, size_t n);
int utf8_casecmp_table(view a, view b, const case_table& table);
int ucs2_n_casecmp(std::u16string_view a, std::u16string_view b);

int diff_pos(view a, view b); // the first byte that differs; -1 for equal texts

// Whether the text begins with the keyword. With `rest` it gives what follows; without, the text
// must end there.
bool match_prefix(view keyword, const char* text, const char** rest = nullptr);
bool match_prefix_nocase(view keyword, const char* text, const char** rest = nullptr);

bool is_true(view text); // "true" or "on" in any case

// '*' in the pattern stands for any characters, "\2a" for an asterisk. Letters match in both cases.
bool wildcard_match(view pattern, view text);

// ---- Copies

std::string copy(view text, size_t limit);
std::string copy_utf8(view text, size_t limit); // a sequence that the limit would cut is left out
std::string copy_utf8_valid(view text, size_t limit); // up to the first malformed sequence
std::string collapse_blanks(view text);               // none at the ends, one between words
id8 to_id8(view text);

// ---- Character sets. Texts end at a zero character.

bool is_utf8(view text);                        // false for an empty one
size_t put_utf8(char* out, char32_t character); // one to four bytes
// The length of the well-formed sequence at the start of the text; 0 for none.
size_t get_utf8(std::string_view text, char32_t& character);
// Takes the first character off the text, as upper case. A byte that belongs to no sequence gives a
// value behind all characters.
char32_t utf8_next(std::string_view& text);

std::string latin1_to_utf8(view text, size_t limit = no_limit);
std::u16string latin1_to_ucs2(view text, size_t limit = no_limit);
std::string ucs2_to_utf8(std::u16string_view units, size_t limit = no_limit);
size_t n_ucs2_to_utf8(const char16_t* units, size_t count, char* out, size_t room);
std::string ucs2_to_latin1(std::u16string_view units, size_t limit = no_limit); // the low bytes
// Characters above U+FFFF take two units. Leaves out malformed sequences, with all bytes from 0x80
// up behind them.
std::u16string utf8_to_ucs2(view text, size_t limit = no_limit);
// From the first character on that Latin-1 lacks the text stays as it is, and debug output tells.
std::string to_latin1(view text, size_t limit = no_limit);
std::string n_to_latin1(view text, size_t limit = no_limit);

// The form of RFC 3492, without "xn--"; none when it would pass the limit. With case flags, one a
// character, the letters tell which ones are meant as capitals.
std::optional<std::string> punycode_encode(std::u32string_view text, size_t limit = no_limit,
                                           std::span<const bool> case_flags = {});
// Of a label of a domain name; empty for an ASCII one, which needs none, and on failure.
std::string punycode_encode_utf8(view label, size_t limit = no_limit);

// ---- Escaping

std::string url_encode(view text, size_t limit = no_limit);
std::string url_escape_light(view text, size_t limit = no_limit); // line ends and "%+<>{}" only
std::string url_decode(view text, size_t limit = no_limit);       // zero bytes are dropped
// "%XX" for the bytes that need it, and back. A '+' stays as it is, and zero bytes count.
std::string percent_escape(view text, bool (*needs_it)(char));
std::string percent_decode(view text);
constexpr bool is_control(char c) { // of ASCII
    return static_cast<uint8_t>(c) < ' ' || c == 0x7f;
}
inline std::string escape_controls(view text) { // so that it can't end the line of a header
    return percent_escape(text, is_control);
}
constexpr std::string_view xml_entity(char c) { // empty for a character that needs none
    switch (c) {
    case '"':
        return "&quot;";
    case '&':
        return "&amp;";
    case '\'':
        return "&apos;";
    case '<':
        return "&lt;";
    case '>':
        return "&gt;";
    default:
        return {};
    }
}
std::string xml_escape(view text, size_t limit = no_limit);    // quotes, "&<>"
std::string escape_quotes(view text, size_t limit = no_limit); // '\' before quotes and itself

// ---- Hexadecimal texts

// Pairs of digits up to another character or the end of the room, whose rest is cleared. The result
// counts the bytes.
size_t hex_to_bytes(view text, std::span<uint8_t> to, size_t* end = nullptr);
std::optional<mac_addr> parse_mac(view text, size_t* end = nullptr); // 02-00-00-01-02-03

// ---- Addresses

// What a text tells of an address; false, and the address unspecified, when it is none.
struct ip_text {
    bool valid = false;
    ip_addr address;
    int prefix = 128; // its length in bits
    size_t end = 0;   // where the address ends, or the error in strict texts

    explicit operator bool() const { return valid; }
};

// An address at the start of the text: IPv6, IPv6 in brackets, or IPv4. What follows is the
// caller's, a ":5060" for instance; "/24" too, unless the prefix is asked for.
enum class ip_prefix : uint8_t { ignored, read };
ip_text to_ip(view text, ip_prefix prefix = ip_prefix::ignored);

// Strictly IPv6 with nothing but a prefix behind it; the prefix is 0 when none is given.
ip_text to_ip6_prefix(view text);

struct ipv4_text {
    std::array<uint8_t, 4> address{}; // zeros when the text is none
    size_t end = 0;
};
ipv4_text to_ipv4(view text); // numbers above 255 count modulo 256

} // namespace str

// Whether the text begins with the lower-case keyword, in any case; `rest` as in match_prefix.
bool lib_match_prefix(const char* keyword, const char* text, const char** rest = nullptr);

} // namespace tarv_os

// Text functions: case-insensitive comparison, character sets, escaping, numbers and addresses.
// Internally all text is UTF-8.
#pragma once

#include "common/lib/format.h"
#include "common/lib/identifiers.h"

#include <optional>
#include <vector>

namespace tarv_os {

namespace str {

// A read-only text. Null becomes the empty text, so the value of a missing option or attribute can
// be passed on directly.
class view : public std::string_view {
public:
    constexpr view() = default;
    constexpr view(const char* text) : std::string_view(text ? text : "") {}
    constexpr view(std::string_view text) : std::string_view(text) {}
    view(const std::string& text) : std::string_view(text) {}
    view(const text& text) : std::string_view(text) {}
};

// Functions with a limit write at most that many characters, and never part of a character or
// escape.
constexpr size_t no_limit = std::string_view::npos;

// ---- Numbers

// Read a 32-bit number as C does: leading blanks, a sign and, in base 16, "0x" are allowed. Values
// out of range saturate. Base 0 takes the base from the text: "0x" hexadecimal, "0" octal, else
// decimal. `end` receives the position after the number. Without a number, it and the result are 0.
int32_t to_int(view text, int base = 0, size_t* end = nullptr);
uint32_t to_unsigned(view text, int base = 0, size_t* end = nullptr); // a '-' wraps around
std::optional<uint32_t> to_decimal(view text); // none if the text doesn't begin with a number

// ---- Letters

// Case mappings of U+0000 to U+07FF. Characters without another case map to themselves.
using case_table = std::array<char16_t, 2048>;
extern const case_table upper_case;
extern const case_table lower_case;

// Classes of the Latin-1 characters. A character can have several.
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
constexpr bool is_alnum(char c) { // true for ASCII letters and digits
    return is_digit(c) || (c >= 'a' && c <= 'z') || (c >= 'A' && c <= 'Z');
}
constexpr char lower_char(char c) { // converts only ASCII letters
    return c >= 'A' && c <= 'Z' ? static_cast<char>(c + 0x20) : c;
}
constexpr char upper_char(char c) {
    return c >= 'a' && c <= 'z' ? static_cast<char>(c - 0x20) : c;
}
inline uint8_t fold_char(char c) { // converts to upper case, including Latin-1 letters
    return static_cast<uint8_t>(upper_case[static_cast<uint8_t>(c)]);
}
constexpr int hex_value(char c) { // -1 if it isn't a hexadecimal digit
    if (is_digit(c))
        return c - '0';
    c = upper_char(c);
    return c >= 'A' && c <= 'F' ? c - 'A' + 10 : -1;
}
// True if a small set contains the character. This is faster than the library's searches, which
// make a call for each character.
constexpr bool is_one_of(char c, std::string_view set) {
    for (const char member : set)
        if (c == member)
            return true;
    return false;
}
std::string to_lower(view text);
std::string to_upper(view text, size_t n = no_limit); // changes the first n bytes

// ---- Finding and cutting. The returned views point into the text.

inline bool equal_nocase(view a, view b) { // ignores the case of ASCII letters
    size_t same = 0;
    while (same < a.size() && same < b.size() && lower_char(a[same]) == lower_char(b[same]))
        ++same;
    return same == a.size() && same == b.size();
}
inline bool contains(view text, std::string_view part) { // case-sensitive
    return text.find(part) != text.npos;
}
// The text after the prefix, ignoring the prefix's case: after_prefix(parameter, "expires=").
inline std::optional<std::string_view> after_prefix(view text, std::string_view prefix) {
    if (!equal_nocase(text.substr(0, prefix.size()), prefix))
        return {};
    return text.substr(prefix.size());
}

constexpr std::string_view white_space = " \t\r\n";
// Removes the characters at both ends.
inline std::string_view trim(view text, std::string_view characters = white_space) {
    while (!text.empty() && is_one_of(text.front(), characters))
        text.remove_prefix(1);
    while (!text.empty() && is_one_of(text.back(), characters))
        text.remove_suffix(1);
    return text;
}

// The take functions remove a piece and its separator from the front of `rest`, and return the
// piece.
std::string_view take_until(std::string_view& rest, std::string_view separators);
std::string_view take_line(std::string_view& rest); // returns the line without its line end
std::string_view take_word(std::string_view& rest); // between white space; empty after the last

// The pieces between the separators, including empty ones. An empty text has no pieces.
std::vector<std::string_view> split(view text, char separator = ',');

// ---- Comparisons: negative, 0 or positive. A text sorts before its continuations.

int casecmp(view a, view b); // ignores the case of ASCII letters
int n_casecmp(view a, view b, size_t n);

// Compare texts, ignoring the case of Latin-1 letters. Null sorts before every text.
int casecmp_null(const char* a, const char* b);
int n_casecmp_null(const char* a, const char* b, size_t n);

// Compare UTF-8 texts by character, ignoring the case of the letters in case_table. From the first
// malformed sequence on, they compare bytes.
int utf8_casecmp(view a, view b);
int n_utf8_casecmp(view a, view b, size_t n);
int utf8_casecmp_table(view a, view b, const case_table& table);
int ucs2_n_casecmp(std::u16string_view a, std::u16string_view b);

int diff_pos(view a, view b); // position of the first byte that differs; -1 for equal texts

// True if the text starts with the keyword. `rest` receives what follows; if it is null, nothing
// may follow.
bool match_prefix(view keyword, const char* text, const char** rest = nullptr);
bool match_prefix_nocase(view keyword, const char* text, const char** rest = nullptr);

bool is_true(view text); // "true" or "on" in any case

// True if the text matches the pattern, ignoring case. In the pattern, '*' stands for any
// characters, and "\2a" for an asterisk.
bool wildcard_match(view pattern, view text);

// ---- Copies

std::string copy(view text, size_t limit);
std::string copy_utf8(view text, size_t limit); // leaves out a sequence that would exceed the limit
std::string copy_utf8_valid(view text, size_t limit); // up to the first malformed sequence
std::string collapse_blanks(view text);               // no blanks at the ends, one between words
id8 to_id8(view text);

// ---- Character sets. Texts end at a zero character.

bool is_utf8(view text);                        // false for an empty text
size_t put_utf8(char* out, char32_t character); // writes one to four bytes
// Length of the sequence at the start of the text; 0 if there is none or it is malformed.
size_t get_utf8(std::string_view text, char32_t& character);
// Removes the first character and returns it in upper case. A malformed byte gives a value above
// all characters.
char32_t utf8_next(std::string_view& text);

std::string latin1_to_utf8(view text, size_t limit = no_limit);
// Returns UTF-8 as it is, and converts any other text from Latin-1.
std::string as_utf8(view text);
std::u16string latin1_to_ucs2(view text, size_t limit = no_limit);
std::string ucs2_to_utf8(std::u16string_view units, size_t limit = no_limit);
size_t n_ucs2_to_utf8(const char16_t* units, size_t count, char* out, size_t room);
// Converts each unit to its low byte.
std::string ucs2_to_latin1(std::u16string_view units, size_t limit = no_limit);
// Writes characters above U+FFFF as two units. Skips malformed sequences, and all bytes from 0x80
// up that follow them.
std::u16string utf8_to_ucs2(view text, size_t limit = no_limit);
// Convert UTF-8 to Latin-1 up to the first character that Latin-1 lacks. The rest is copied
// unchanged, and reported as debug output.
std::string to_latin1(view text, size_t limit = no_limit);
std::string n_to_latin1(view text, size_t limit = no_limit);

// Converts a text to Punycode (RFC 3492), without "xn--". Returns none if the result would exceed
// the limit. With case_flags, one for each character, the case of the output letters shows which
// characters were capitals.
std::optional<std::string> punycode_encode(std::u32string_view text, size_t limit = no_limit,
                                           std::span<const bool> case_flags = {});
// Encodes a label of a domain name. Empty for an ASCII label, which needs no encoding, and on
// failure.
std::string punycode_encode_utf8(view label, size_t limit = no_limit);

// ---- Escaping

std::string url_encode(view text, size_t limit = no_limit);
// Escapes only line ends and "%+<>{}".
std::string url_escape_light(view text, size_t limit = no_limit);
std::string url_decode(view text, size_t limit = no_limit); // zero bytes are dropped
// Encode the bytes for which needs_it() is true as "%XX", and decode them. Unlike the URL
// functions, these keep '+' and zero bytes.
std::string percent_escape(view text, bool (*needs_it)(char));
std::string percent_decode(view text);
constexpr bool is_control(char c) { // true for ASCII control characters
    return static_cast<uint8_t>(c) < ' ' || c == 0x7f;
}
// Escapes control characters, which could end a header line.
inline std::string escape_controls(view text) {
    return percent_escape(text, is_control);
}
constexpr std::string_view xml_entity(char c) { // empty if the character needs no entity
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
std::string xml_escape(view text, size_t limit = no_limit);    // escapes quotes and "&<>"
std::string escape_quotes(view text, size_t limit = no_limit); // puts '\' before quotes and '\'

// ---- Hexadecimal texts

// Converts pairs of digits up to any other character or the end of `to`, and sets the rest of `to`
// to zero. Returns the number of bytes.
size_t hex_to_bytes(view text, std::span<uint8_t> to, size_t* end = nullptr);
// Reads a text such as "02-00-00-01-02-03".
std::optional<mac_addr> parse_mac(view text, size_t* end = nullptr);

// ---- Addresses

// An address read from a text. If the text isn't one, `valid` is false and the address unspecified.
struct ip_text {
    bool valid = false;
    ip_addr address;
    int prefix = 128; // length of the prefix in bits
    size_t end = 0;   // where the address ends, or where strict parsing failed

    explicit operator bool() const { return valid; }
};

// Reads an IPv4 or IPv6 address, the latter also in brackets, at the start of the text. Ignores
// what follows it, such as ":5060", and also "/24" unless the prefix is to be read.
enum class ip_prefix : uint8_t { ignored, read };
ip_text to_ip(view text, ip_prefix prefix = ip_prefix::ignored);

// Reads an address that nothing but a prefix length may follow. The prefix length is 0 if missing,
// and ignored after a dotted address.
ip_text to_ip6_prefix(view text);

struct ipv4_text {
    std::array<uint8_t, 4> address{}; // zeros if the text isn't an address
    size_t end = 0;
};
ipv4_text to_ipv4(view text); // numbers above 255 are taken modulo 256

} // namespace str

// Like str::match_prefix, but the lower-case keyword matches text in any case.
bool lib_match_prefix(const char* keyword, const char* text, const char** rest = nullptr);

} // namespace tarv_os

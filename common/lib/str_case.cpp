#include "common/lib/str.h"

#include <algorithm>

namespace tarv_os::str {

static constexpr case_table make_upper_case() {
    case_table table;
    for (char16_t c = 0; c < table.size(); ++c)
        table[c] = c;
    const auto shift = [&](char16_t first, char16_t last, int step, int distance) {
        for (int c = first; c <= last; c += step)
            table[c] = static_cast<char16_t>(c - distance);
    };
    shift('a', 'z', 1, 0x20);
    shift(0xe0, 0xf6, 1, 0x20);
    shift(0xf8, 0xfe, 1, 0x20);
    table[0xff] = 0x178;
    shift(0x101, 0x137, 2, 1);
    shift(0x13a, 0x148, 2, 1);
    shift(0x14b, 0x177, 2, 1);
    shift(0x17a, 0x17e, 2, 1);
    shift(0x430, 0x44f, 1, 0x20);
    shift(0x450, 0x45f, 1, 0x50);
    return table;
}

static constexpr case_table make_lower_case() {
    constexpr case_table upper = make_upper_case();
    case_table table;
    for (char16_t c = 0; c < table.size(); ++c)
        table[c] = c;
    for (char16_t c = 0; c < table.size(); ++c)
        if (upper[c] != c && upper[c] != 0x130) // U+0131 isn't the lower case of U+0130
            table[upper[c]] = c;
    return table;
}

static constexpr uint8_t class_of(int c) {
    if (c >= '0' && c <= '9')
        return digit;
    if (c == ' ' || c == 0xa0)
        return blank;
    if (c < ' ' || (c >= 0x7f && c < 0xa0))
        return control;
    if (c == '#' || c == '*')
        return punctuation | dial_sign;
    const int hex = hex_value(static_cast<char>(c)) >= 0 ? hex_letter : 0;
    if ((c >= 'A' && c <= 'Z') || (c >= 0xc0 && c <= 0xde && c != 0xd7))
        return static_cast<uint8_t>(upper_letter | hex);
    if ((c >= 'a' && c <= 'z') || (c >= 0xdf && c != 0xf7))
        return static_cast<uint8_t>(lower_letter | hex);
    return punctuation;
}

static constexpr std::array<uint8_t, 256> make_char_classes() {
    std::array<uint8_t, 256> table;
    for (int c = 0; c < 256; ++c)
        table[c] = class_of(c);
    return table;
}

constexpr case_table upper_case = make_upper_case();
constexpr case_table lower_case = make_lower_case();
constexpr std::array<uint8_t, 256> char_classes = make_char_classes();

template <class Text, class Fold>
static int compare(const Text& a, const Text& b, Fold fold) {
    const size_t common = std::min(a.size(), b.size());
    for (size_t i = 0; i < common; ++i)
        if (const int difference = fold(a[i]) - fold(b[i]))
            return difference;
    return (a.size() > common) - (b.size() > common);
}

int casecmp(view a, view b) {
    return compare(a, b, [](char c) { return static_cast<uint8_t>(upper_char(c)); });
}

int n_casecmp(view a, view b, size_t n) {
    return casecmp(a.substr(0, n), b.substr(0, n));
}

int casecmp_null(const char* a, const char* b) {
    return n_casecmp_null(a, b, no_limit);
}

int n_casecmp_null(const char* a, const char* b, size_t n) {
    if (!a || !b)
        return (a != nullptr) - (b != nullptr);
    return compare(view(a).substr(0, n), view(b).substr(0, n), fold_char);
}

int utf8_casecmp(view a, view b) {
    return utf8_casecmp_table(a, b, upper_case);
}

int n_utf8_casecmp(view a, view b, size_t n) {
    return utf8_casecmp(a.substr(0, n), b.substr(0, n));
}

int utf8_casecmp_table(view a, view b, const case_table& table) {
    std::string_view rest_a = a, rest_b = b;
    while (!rest_a.empty() && !rest_b.empty()) {
        char32_t in_a, in_b;
        const size_t size_a = get_utf8(rest_a, in_a);
        const size_t size_b = get_utf8(rest_b, in_b);
        if (!size_a || !size_b)
            break;
        if ((size_a == 1) != (size_b == 1))
            return size_a == 1 ? -1 : 1; // ASCII sorts first, whatever the table says
        const auto fold = [&](char32_t c) { return static_cast<int>(c < 0x800 ? table[c] : c); };
        if (const int difference = fold(in_a) - fold(in_b))
            return difference;
        rest_a.remove_prefix(size_a);
        rest_b.remove_prefix(size_b);
    }
    return rest_a.compare(rest_b);
}

int ucs2_n_casecmp(std::u16string_view a, std::u16string_view b) {
    return compare(a, b, [](char16_t c) { return c < upper_case.size() ? upper_case[c] : c; });
}

// ---- Wildcards

static char32_t next_of_pattern(std::string_view& pattern) {
    if (n_casecmp(pattern, "\\2a", 3))
        return utf8_next(pattern);
    pattern.remove_prefix(3);
    return '*';
}

// On a mismatch, only the last asterisk is extended and tried again. This bounds the time by the
// product of both lengths.
bool wildcard_match(view pattern, view text) {
    std::string_view wanted = pattern, rest = text;
    std::string_view behind_asterisk, retry_at;
    bool had_asterisk = false;
    while (!rest.empty()) {
        if (wanted.starts_with('*')) {
            wanted.remove_prefix(1);
            behind_asterisk = wanted;
            retry_at = rest;
            had_asterisk = true;
            continue;
        }
        if (!wanted.empty() && next_of_pattern(wanted) == utf8_next(rest))
            continue;
        if (!had_asterisk)
            return false;
        utf8_next(retry_at);
        rest = retry_at;
        wanted = behind_asterisk;
    }
    return wanted.find_first_not_of('*') == wanted.npos;
}

} // namespace tarv_os::str

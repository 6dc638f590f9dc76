#include "common/lib/str.h"

#include <algorithm>

namespace tarv_os {
namespace str {

static bool is_space(char c) {
    return c == ' ' || (c >= '\t' && c <= '\r');
}

namespace {

struct c_number {
    uint32_t magnitude = 0;
    bool negative = false;
    bool too_large = false;
    size_t end = 0; // 0: no number
};

} // namespace

static c_number read_number(std::string_view text, int base) {
    c_number n;
    size_t at = 0;
    while (at < text.size() && is_space(text[at]))
        ++at;
    if (at < text.size() && (text[at] == '-' || text[at] == '+'))
        n.negative = text[at++] == '-';
    const auto digit_at = [&](size_t i) { return i < text.size() ? hex_value(text[i]) : -1; };
    const bool marked = digit_at(at) == 0 && at + 1 < text.size() &&
                        upper_char(text[at + 1]) == 'X' && digit_at(at + 2) >= 0;
    if (base == 0)
        base = marked ? 16 : digit_at(at) == 0 ? 8 : 10;
    if (base == 16 && marked)
        at += 2;
    for (int d = digit_at(at); d >= 0 && d < base; d = digit_at(at)) {
        const uint64_t value = uint64_t{n.magnitude} * base + d;
        n.too_large |= value > UINT32_MAX;
        n.magnitude = static_cast<uint32_t>(value);
        n.end = ++at;
    }
    return n;
}

int32_t to_int(view text, int base, size_t* end) {
    const c_number n = read_number(text, base);
    if (end)
        *end = n.end;
    if (n.negative)
        return n.too_large || n.magnitude > 0x8000'0000 ? INT32_MIN
                                                        : static_cast<int32_t>(0 - n.magnitude);
    return n.too_large || n.magnitude > INT32_MAX ? INT32_MAX : static_cast<int32_t>(n.magnitude);
}

uint32_t to_unsigned(view text, int base, size_t* end) {
    const c_number n = read_number(text, base);
    if (end)
        *end = n.end;
    if (n.too_large)
        return UINT32_MAX;
    return n.negative ? 0 - n.magnitude : n.magnitude;
}

std::optional<uint32_t> to_decimal(view text) {
    constexpr size_t always_fit = 9; // digits
    size_t end = 0;
    uint32_t number = 0;
    for (; end < text.size() && end <= always_fit && is_digit(text[end]); ++end)
        number = number * 10 + (text[end] - '0');
    if (end == 0 || end > always_fit)
        number = to_unsigned(text, 10, &end);
    return end ? std::optional(number) : std::nullopt;
}

std::string to_lower(view text) {
    std::string lower(text);
    std::ranges::transform(lower, lower.begin(), lower_char);
    return lower;
}

std::string to_upper(view text, size_t n) {
    std::string upper(text);
    const auto end = upper.begin() + static_cast<ptrdiff_t>(std::min(n, upper.size()));
    std::transform(upper.begin(), end, upper.begin(), upper_char);
    return upper;
}

std::string_view take_until(std::string_view& rest, std::string_view separators) {
    const std::string_view taken = rest.substr(0, rest.find_first_of(separators));
    rest.remove_prefix(std::min(taken.size() + 1, rest.size()));
    return taken;
}

std::string_view take_line(std::string_view& rest) {
    return trim(take_until(rest, "\n"), "\r");
}

std::string_view take_word(std::string_view& rest) {
    rest.remove_prefix(std::min(rest.find_first_not_of(white_space), rest.size()));
    return take_until(rest, white_space);
}

std::vector<std::string_view> split(view text, char separator) {
    std::vector<std::string_view> pieces;
    for (size_t at = 0; at <= text.size() && !text.empty(); at += pieces.back().size() + 1)
        pieces.push_back(text.substr(at, text.find(separator, at) - at));
    return pieces;
}

int diff_pos(view a, view b) {
    const auto [in_a, in_b] = std::ranges::mismatch(a, b);
    return in_a == a.end() && in_b == b.end() ? -1 : static_cast<int>(in_a - a.begin());
}

// Reads no more of the text than the keyword needs: the text may be long, and the caller may read
// it in many small steps.
template <class Same>
static bool match_keyword(std::string_view keyword, const char* text, const char** rest,
                          Same same) {
    if (!text)
        text = "";
    for (const char c : keyword)
        if (!*text || !same(c, *text++))
            return false;
    if (rest)
        *rest = text;
    return rest || !*text;
}

bool match_prefix(view keyword, const char* text, const char** rest) {
    return match_keyword(keyword, text, rest, std::equal_to());
}

bool match_prefix_nocase(view keyword, const char* text, const char** rest) {
    return match_keyword(keyword, text, rest,
                         [](char k, char c) { return upper_char(k) == upper_char(c); });
}

bool is_true(view text) {
    return equal_nocase(text, "true") || equal_nocase(text, "on");
}

std::string copy(view text, size_t limit) {
    return std::string(text.substr(0, limit));
}

std::string collapse_blanks(view text) {
    std::string words;
    for (const char c : text)
        if (c != ' ' || (!words.empty() && words.back() != ' '))
            words += c;
    if (words.ends_with(' '))
        words.pop_back();
    return words;
}

id8 to_id8(view text) {
    id8 id{};
    std::ranges::copy(text.substr(0, id.size()), id.begin());
    return id;
}

} // namespace str

bool lib_match_prefix(const char* keyword, const char* text, const char** rest) {
    return str::match_keyword(keyword, text, rest,
                              [](char k, char c) { return k == c || k == str::lower_char(c); });
}

} // namespace tarv_os

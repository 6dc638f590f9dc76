#include "common/lib/str.h"

#include <algorithm>

namespace tarv_os::str {

// The parameters that RFC 3492, section 5, sets for domain names.
static constexpr uint32_t base = 36, t_min = 1, t_max = 26, skew = 38, damp = 700;
static constexpr uint32_t initial_bias = 72, initial_n = 0x80;

static char letter(uint32_t digit, bool capital) {
    const char c = static_cast<char>(digit < 26 ? 'a' + digit : '0' + digit - 26);
    return capital ? upper_char(c) : c;
}

static uint32_t adapt(uint32_t delta, uint32_t characters, bool first) {
    delta /= first ? damp : 2;
    delta += delta / characters;
    uint32_t k = 0;
    for (; delta > (base - t_min) * t_max / 2; k += base)
        delta /= base - t_min;
    return k + (base - t_min + 1) * delta / (delta + skew);
}

static void put_delta(std::string& out, uint32_t delta, uint32_t bias, bool capital) {
    for (uint32_t k = base;; k += base) {
        const uint32_t t = k <= bias ? t_min : std::min(k - bias, t_max);
        if (delta < t)
            break;
        out += letter(t + (delta - t) % (base - t), false);
        delta = (delta - t) / (base - t);
    }
    out += letter(delta, capital);
}

std::optional<std::string> punycode_encode(std::u32string_view text, size_t limit,
                                           std::span<const bool> case_flags) {
    const auto capital = [&](size_t i) { return i < case_flags.size() && case_flags[i]; };
    std::string out;
    for (size_t i = 0; i < text.size(); ++i) {
        const char c = static_cast<char>(text[i]);
        if (text[i] < initial_n)
            out += case_flags.empty() ? c : capital(i) ? upper_char(c) : lower_char(c);
    }
    const auto basic = static_cast<uint32_t>(out.size());
    if (basic)
        out += '-';

    char32_t n = initial_n;
    uint32_t delta = 0;
    uint32_t bias = initial_bias;
    for (uint32_t handled = basic; handled < text.size(); ++delta, ++n) {
        char32_t next = UINT32_MAX;
        for (const char32_t c : text)
            next = c >= n ? std::min(next, c) : next;
        if (next - n > (UINT32_MAX - delta) / (handled + 1))
            return {};
        delta += (next - n) * (handled + 1);
        n = next;
        for (size_t i = 0; i < text.size(); ++i) {
            if (text[i] < n && ++delta == 0)
                return {};
            if (text[i] != n)
                continue;
            put_delta(out, delta, bias, capital(i));
            bias = adapt(delta, handled + 1, handled == basic);
            delta = 0;
            ++handled;
        }
    }
    if (out.size() > limit)
        return {};
    return out;
}

std::string punycode_encode_utf8(view label, size_t limit) {
    static constexpr size_t longest = 1023; // the time grows with the square of the length
    std::u32string characters;
    std::string_view rest = label;
    char32_t character;
    while (const size_t size = get_utf8(rest, character)) {
        characters += character;
        rest.remove_prefix(size);
    }
    const bool is_ascii = characters.size() == label.size();
    if (is_ascii || !rest.empty() || characters.size() > longest)
        return {};
    return punycode_encode(characters, limit).value_or("");
}

} // namespace tarv_os::str

#include "common/lib/document/valid_text.h"

#include "common/lib/str.h"

#include <algorithm>

namespace tarv_os {

static bool is_plain(char c) { // most texts contain no other characters
    return (c >= ' ' && c <= '~') || c == '\t' || c == '\r' || c == '\n';
}

static bool is_allowed(char32_t c, control_characters controls) {
    if (c < ' ')
        return controls == control_characters::allowed || is_plain(static_cast<char>(c));
    return c < 0xd800 || (c >= 0xe000 && c < 0xfffe) || (c >= 0x10000 && c < 0x110000);
}

static std::string converted(std::string_view text, control_characters controls) {
    std::string valid;
    for (;;) {
        const size_t plain = std::ranges::find_if_not(text, is_plain) - text.begin();
        valid += text.substr(0, plain);
        text.remove_prefix(plain);
        if (text.empty())
            return valid;
        char32_t c;
        const size_t size = str::get_utf8(text, c);
        if (!size) // not UTF-8, so probably Latin-1
            c = static_cast<uint8_t>(text[0]);
        char encoded[4];
        const size_t shortest = str::put_utf8(encoded, c);
        if (is_allowed(c, controls) && (!size || size == shortest))
            valid.append(encoded, shortest);
        text.remove_prefix(std::max<size_t>(size, 1));
    }
}

valid_text::valid_text(std::string_view text, control_characters controls) : text_(text) {
    if (!std::ranges::all_of(text, is_plain))
        text_ = converted_ = converted(text, controls);
}

} // namespace tarv_os

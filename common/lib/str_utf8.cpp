#include "common/lib/str.h"

#include "common/lib/bytes.h"
#include "common/os/debug.h"

#include <algorithm>

namespace tarv_os::str {

static bool is_continuation(char c) {
    return (c & 0xc0) == 0x80;
}

size_t get_utf8(std::string_view text, char32_t& character) {
    if (text.empty())
        return 0;
    const auto lead = static_cast<uint8_t>(text[0]);
    const size_t size = lead < 0x80 ? 1 : lead < 0xc0 ? 0 : lead < 0xe0 ? 2 : lead < 0xf0 ? 3 : 4;
    if (!size || lead >= 0xf8 || size > text.size())
        return 0;
    character = size == 1 ? lead : lead & (0x7f >> size);
    for (const char c : text.substr(1, size - 1)) {
        if (!is_continuation(c))
            return 0;
        character = character << 6 | (c & 0x3f);
    }
    return size;
}

size_t put_utf8(char* out, char32_t character) {
    if (character < 0x80) {
        *out = static_cast<char>(character);
        return 1;
    }
    const size_t size = character < 0x800 ? 2 : character < 0x10000 ? 3 : 4;
    for (size_t i = size - 1; i; --i, character >>= 6)
        out[i] = static_cast<char>(0x80 | (character & 0x3f));
    *out = static_cast<char>(0xf00 >> size | character);
    return size;
}

char32_t utf8_next(std::string_view& text) {
    char32_t character;
    const size_t size = get_utf8(text, character);
    if (!size) {
        character = text.empty() ? 0 : 0x20'0000 + static_cast<uint8_t>(text[0]);
        text.remove_prefix(!text.empty());
        return character;
    }
    text.remove_prefix(size);
    return character < upper_case.size() ? upper_case[character] : character;
}

bool is_utf8(view text) {
    char32_t character;
    std::string_view rest = text;
    while (const size_t size = get_utf8(rest, character))
        rest.remove_prefix(size);
    return !text.empty() && rest.empty();
}

std::string copy_utf8(view text, size_t limit) {
    if (text.size() <= limit)
        return std::string(text);
    size_t end = limit;
    while (end && limit - end < 3 && is_continuation(text[end]))
        --end;
    return std::string(text.substr(0, end));
}

std::string copy_utf8_valid(view text, size_t limit) {
    char32_t character;
    size_t end = 0;
    while (const size_t size = get_utf8(text.substr(end), character)) {
        if (size > limit - end)
            break;
        end += size;
    }
    return std::string(text.substr(0, end));
}

std::string latin1_to_utf8(view text, size_t limit) {
    std::string utf8;
    for (const char c : up_to_zero(text)) {
        char sequence[4];
        const size_t size = put_utf8(sequence, static_cast<uint8_t>(c));
        if (size > limit - utf8.size())
            break;
        utf8.append(sequence, size);
    }
    return utf8;
}

std::string as_utf8(view text) {
    return is_utf8(text) ? std::string(text) : latin1_to_utf8(text);
}

std::u16string latin1_to_ucs2(view text, size_t limit) {
    std::u16string units;
    for (const char c : up_to_zero(text).substr(0, limit))
        units += static_cast<uint8_t>(c);
    return units;
}

size_t n_ucs2_to_utf8(const char16_t* units, size_t count, char* out, size_t room) {
    char* at = out;
    for (size_t i = 0; i < count && units[i]; ++i) {
        char32_t character = units[i];
        const bool is_pair =
            (character & 0xfc00) == 0xd800 && i + 1 < count && (units[i + 1] & 0xfc00) == 0xdc00;
        if (is_pair)
            character = 0x10000 + ((character & 0x3ff) << 10 | (units[i + 1] & 0x3ff));
        char sequence[4];
        const size_t size = put_utf8(sequence, character);
        if (size > room - (at - out))
            break;
        at = std::copy_n(sequence, size, at);
        i += is_pair;
    }
    return at - out;
}

std::string ucs2_to_utf8(std::u16string_view units, size_t limit) {
    std::string utf8(std::min(limit, 3 * units.size()), 0);
    utf8.resize(n_ucs2_to_utf8(units.data(), units.size(), utf8.data(), utf8.size()));
    return utf8;
}

std::string ucs2_to_latin1(std::u16string_view units, size_t limit) {
    std::string latin1;
    for (const char16_t unit : units.substr(0, std::min(limit, units.find(u'\0'))))
        latin1 += static_cast<char>(unit);
    return latin1;
}

std::u16string utf8_to_ucs2(view text, size_t limit) {
    std::u16string units;
    std::string_view rest = up_to_zero(text);
    while (!rest.empty() && units.size() < limit) {
        char32_t character;
        const size_t size = get_utf8(rest, character);
        if (size && size < 4) {
            units += static_cast<char16_t>(character);
            rest.remove_prefix(size);
            continue;
        }
        if (size && character >= 0x10000 && character < 0x110000) {
            if (limit - units.size() < 2)
                break;
            units += static_cast<char16_t>(0xd7c0 + (character >> 10));
            units += static_cast<char16_t>(0xdc00 | (character & 0x3ff));
            rest.remove_prefix(size);
            continue;
        }
        const auto ascii = std::ranges::find_if(rest, [](char c) { return !(c & 0x80); });
        rest.remove_prefix(ascii - rest.begin());
    }
    return units;
}

static std::string convert_to_latin1(std::string_view text, size_t limit, const char* function) {
    std::string latin1;
    std::string_view rest = up_to_zero(text);
    while (!rest.empty() && latin1.size() < limit) {
        char32_t character;
        const size_t size = get_utf8(rest, character);
        if (!size || character > 0xff) {
            debug::printf("%s - caller %x - bad encoding %s", function, 0, text);
            return latin1.append(rest.substr(0, limit - latin1.size()));
        }
        latin1 += static_cast<char>(character);
        rest.remove_prefix(size);
    }
    return latin1;
}

std::string to_latin1(view text, size_t limit) {
    return convert_to_latin1(text, limit, "str::to_latin1(3)");
}

std::string n_to_latin1(view text, size_t limit) {
    return convert_to_latin1(text, limit, "str::n_to_latin1");
}

} // namespace tarv_os::str

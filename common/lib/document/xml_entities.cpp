#include "common/lib/document/xml.h"
#include "common/lib/str.h"

#include <charconv>
#include <cstring>

namespace tarv_os {

// The character for the name between '&' and ';', or '&' if the name is unknown.
static char32_t entity_character(std::string_view name) {
    static constexpr std::pair<std::string_view, char> names[] = {
        {"lt", '<'}, {"gt", '>'}, {"amp", '&'}, {"quot", '"'}, {"apos", '\''}};
    for (const auto& known : names)
        if (known.first == name)
            return known.second;
    if (!name.starts_with('#'))
        return '&';
    const bool hexadecimal = name.starts_with("#x");
    name.remove_prefix(hexadecimal ? 2 : 1);
    uint32_t character = 0;
    const auto [end, error] =
        std::from_chars(name.data(), name.data() + name.size(), character, hexadecimal ? 16 : 10);
    if (name.empty() || end != name.data() + name.size())
        return '&';
    return error == std::errc() ? character : UINT32_MAX;
}

enum class character_set : uint8_t { utf8, single_bytes, latin1 };

// Copies the text between entities, and converts it for Latin-1 output. The areas may overlap if
// `to` comes first.
static char* copy_plain(char* to, const char* from, const char* end, character_set output) {
    if (output != character_set::latin1) {
        if (to != from)
            memmove(to, from, end - from);
        return to + (end - from);
    }
    while (from < end) {
        const bool two_bytes = (*from & 0xfe) == 0xc2 && end - from > 1 && (from[1] & 0xc0) == 0x80;
        *to++ = static_cast<char>(two_bytes ? from[0] << 6 | (from[1] & 0x3f) : *from);
        from += two_bytes ? 2 : 1;
    }
    return to;
}

static size_t decode_entities(char* const to, const char* from, character_set output) {
    char* at = to;
    for (;;) {
        const char* entity = strchrnul(from, '&');
        const char* end = *entity ? strchr(entity, ';') : nullptr;
        if (*entity && !end) // no more entities
            entity += strlen(entity);
        at = copy_plain(at, from, entity, output);
        if (!end)
            break;
        const char32_t character = entity_character({entity + 1, end});
        if (output != character_set::utf8)
            *at++ = static_cast<char>(character);
        else
            at += str::put_utf8(at, character > 0xffff ? U'.' : character);
        from = end + 1;
    }
    *at = 0;
    return at - to;
}

size_t xml_decode_entities(char* to, const char* from) {
    return decode_entities(to, from, character_set::utf8);
}

size_t xml_decode_entities_ex(char* to, const char* from, entity_bytes mode) {
    return decode_entities(to, from,
                           mode == entity_bytes::latin1 ? character_set::latin1
                                                        : character_set::single_bytes);
}

} // namespace tarv_os

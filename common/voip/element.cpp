#include "common/voip/element.h"

#include "common/lib/str.h"

#include <cstring>

namespace tarv_os {

ucs2_text::ucs2_text(std::u16string_view source) {
    if (!source.empty())
        units_ = octets(source.data(), 2 * source.size());
}

ucs2_text ucs2_text::from_utf8(std::string_view source, size_t max_units) {
    return std::u16string_view(str::utf8_to_ucs2(source, max_units));
}

std::string ucs2_text::utf8() const {
    return str::ucs2_to_utf8(view());
}

octets pstring_from_text(const char* text, size_t capacity) {
    const str::view characters = text;
    return characters.empty() ? octets() : octets(text, std::min(characters.size(), capacity - 1));
}

octets ie_from_text(const char* text, uint8_t first, size_t capacity) {
    if (!text)
        return {};
    octets made(&first, 1);
    made.append(text, std::min(strlen(text), capacity - 2));
    return made;
}

} // namespace tarv_os

#include "common/protocol/inet/dns_idna.h"

#include <algorithm>

namespace tarv_os {

namespace {

constexpr size_t longest_idna_label = 256;

bool is_ascii_name(std::string_view name) {
    return std::ranges::all_of(name, [](char c) { return static_cast<uint8_t>(c) < 0x80; });
}

bool maps_to_nothing(char16_t c) { // RFC 3454, table B.1
    return c == 0xad || c == 0x34f || c == 0x1806 || (c >= 0x180b && c <= 0x180d) ||
           (c >= 0x200b && c <= 0x200d) || c == 0x2060 || (c >= 0xfe00 && c <= 0xfe0f) ||
           c == 0xfeff;
}

// The mapping of RFC 3491, section 3, for the letters whose case the system knows.
std::string prepared_label(std::string_view label) {
    std::u16string prepared;
    for (const char16_t c : str::utf8_to_ucs2(label)) {
        if (c == u'ß')
            prepared += u"ss";
        else if (!maps_to_nothing(c))
            prepared += c < str::lower_case.size() ? str::lower_case[c] : c;
    }
    return str::ucs2_to_utf8(prepared);
}

std::string ascii_label(std::string_view label) {
    const std::string prepared = prepared_label(label);
    if (is_ascii_name(prepared))
        return prepared;
    return "xn--" + str::punycode_encode_utf8(prepared, longest_idna_label);
}

} // namespace

std::string dns_idna_encode(str::view name, size_t limit) {
    if (is_ascii_name(name))
        return std::string(name);
    std::string encoded;
    for (std::string_view rest = name; encoded.size() < limit;) {
        const std::string_view label = rest.substr(0, std::min(rest.find('.'), longest_idna_label));
        encoded += ascii_label(label);
        rest.remove_prefix(label.size());
        if (!rest.starts_with('.'))
            break;
        encoded += '.';
        rest.remove_prefix(1);
    }
    return encoded.substr(0, limit);
}

} // namespace tarv_os

#include "common/protocol/inet/dns_idna.h"

#include "common/protocol/inet/nameprep.h"

#include <algorithm>

namespace tarv_os {

namespace {

constexpr size_t longest_idna_label = 256;

bool is_ascii_name(std::string_view name) {
    return std::ranges::all_of(name, [](char c) { return static_cast<uint8_t>(c) < 0x80; });
}

std::string ascii_label(std::string_view label) {
    const std::string prepared = str::ucs2_to_utf8(nameprep(str::utf8_to_ucs2(label)));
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

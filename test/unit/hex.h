// Conversion between bytes and hexadecimal digits, for tests.
#pragma once

#include "common/lib/bytes.h"
#include "common/lib/format.h"
#include "common/lib/packet.h"
#include "common/lib/str.h"

namespace tarv_os {

inline std::string hex(byte_view bytes) {
    return lib_string("%.*H", bytes.size(), bytes);
}

template <std::same_as<packet> Packet> // so that a call with braces still makes a byte_view
std::string hex(const Packet& bytes) {
    return hex(bytes.str());
}

inline std::string bytes(std::string digits) { // blanks are only for readability
    std::erase(digits, ' ');
    std::string made(digits.size() / 2, '\0');
    str::hex_to_bytes(digits, {reinterpret_cast<uint8_t*>(made.data()), made.size()});
    return made;
}

} // namespace tarv_os

#include "common/lib/codec/utf16.h"

namespace tarv_os {

std::string utf16le_encode(std::u16string_view units) {
    std::vector<uint8_t> bytes;
    for (little_endian_writer out(bytes); const char16_t unit : units)
        out.u16(unit);
    return {bytes.begin(), bytes.end()};
}

std::u16string utf16le_decode(byte_view bytes) {
    std::u16string units;
    little_endian_reader in(bytes);
    for (uint16_t unit = 0; in.u16(unit);)
        units += static_cast<char16_t>(unit);
    return units;
}

} // namespace tarv_os

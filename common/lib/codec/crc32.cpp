#include "common/lib/codec/crc32.h"

#include <array>

namespace tarv_os {

static constexpr auto crc32_table = [] {
    std::array<uint32_t, 256> table;
    for (uint32_t i = 0; i < 256; ++i) {
        uint32_t value = i;
        for (int bit = 0; bit < 8; ++bit)
            value = value >> 1 ^ (value & 1 ? 0xedb88320 : 0);
        table[i] = value;
    }
    return table;
}();

uint32_t crc32(uint32_t crc, byte_view bytes) {
    crc = ~crc;
    for (const uint8_t byte : bytes)
        crc = crc >> 8 ^ crc32_table[(crc ^ byte) & 0xff];
    return ~crc;
}

} // namespace tarv_os

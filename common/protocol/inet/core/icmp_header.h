// The first eight bytes of an ICMP message, the same for IPv4 and IPv6.
#pragma once

#include "common/lib/bytes.h"

namespace tarv_os {

struct icmp_header {
    static constexpr int size = 8;
    static constexpr int checksum_offset = 2;

    uint8_t type = 0;
    uint8_t code = 0;
    uint32_t parameter = 0; // its meaning depends on the type

    static icmp_header echo(uint8_t type, uint16_t identifier, uint16_t sequence) {
        return {type, 0, uint32_t{identifier} << 16 | sequence};
    }
    uint16_t identifier() const { return parameter >> 16; }
    uint16_t sequence() const { return parameter & 0xffff; }

    bool read(byte_reader& in) {
        return in.u8(type) && in.u8(code) && in.skip(2) && in.u32(parameter);
    }
    void write(byte_writer& out) const { out.u8(type).u8(code).u16(0).u32(parameter); }
};

} // namespace tarv_os

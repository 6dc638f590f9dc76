// The header of a packet (RFC 8200, section 3). Inside the stack, it is separate from the data.
#pragma once

#include "common/lib/format.h"
#include "common/protocol/inet/core/packet_head.h"

namespace tarv_os {

struct ip6_header {
    static constexpr int size = 40;

    uint8_t traffic_class = 0;
    uint32_t flow_label = 0;
    uint16_t payload_length = 0;
    uint8_t next_header = 0;
    uint8_t hop_limit = 0;
    ip_addr src;
    ip_addr dst;

    bool read(byte_reader& in) {
        uint32_t first = 0;
        const bool whole = in.u32(first) && in.u16(payload_length) && in.u8(next_header) &&
                           in.u8(hop_limit) && in.copy(src.bytes) && in.copy(dst.bytes);
        traffic_class = static_cast<uint8_t>(first >> 20);
        flow_label = first & 0xfffff;
        return whole && first >> 28 == 6;
    }
    void write(byte_writer& out) const {
        out.u32(6u << 28 | traffic_class << 20 | flow_label).u16(payload_length);
        out.u8(next_header).u8(hop_limit).bytes(src.bytes).bytes(dst.bytes);
    }

    packet before(packet data) const { // puts the header before the data
        ip6_header whole = *this;
        whole.payload_length = static_cast<uint16_t>(data.length());
        put_header(data, whole);
        return data;
    }
    std::string str() const {
        return lib_string("ip6=(len=%i hdr=%i hl=%i src=%a dst=%a)", payload_length, next_header,
                          hop_limit, src, dst);
    }
};

} // namespace tarv_os

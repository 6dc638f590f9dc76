// The Internet checksum (RFC 1071). Over data that includes its correct checksum, the result is 0.
#pragma once

#include "common/lib/ip_addr.h"
#include "common/lib/packet.h"

namespace tarv_os {

uint16_t internet_checksum(const packet& data, uint32_t start = 0);
uint16_t internet_checksum(byte_view bytes);

// The pseudo header that the checksum of a TCP, UDP or ICMPv6 message includes.
struct pseudo_header {
    bool is_ip6;
    const ip_addr& src;
    const ip_addr& dst;
    uint8_t protocol;

    uint16_t checksum(const packet& message) const;
};

// Writes the checksum into a header that has just been prepended.
void store_checksum(packet& message, int offset, uint16_t checksum);

} // namespace tarv_os

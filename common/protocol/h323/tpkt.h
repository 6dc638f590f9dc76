// TPKT frames (RFC 1006), which carry call signalling and H.245 over TCP.
#pragma once

#include "common/lib/packet.h"

namespace tarv_os {

constexpr int tpkt_header_size = 4;
constexpr int tpkt_max_body = 0xffff - tpkt_header_size;

inline packet tpkt_framed(packet body) {
    const auto length = network_order(static_cast<uint16_t>(body.length() + tpkt_header_size));
    const uint8_t header[] = {3, 0, length[0], length[1]};
    body.put_head(header);
    return body;
}

// Length of the body that follows the header. 0 or less if the header announces no body. The
// version isn't checked.
inline int tpkt_body_length(const packet& header) {
    uint8_t octets[tpkt_header_size]{};
    header.look_head(octets, tpkt_header_size);
    return (octets[2] << 8 | octets[3]) - tpkt_header_size;
}

} // namespace tarv_os

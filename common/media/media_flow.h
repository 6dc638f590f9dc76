// The datagram flows of a media channel.
#pragma once

#include "common/lib/ip_addr.h"

namespace tarv_os {

class socket;

enum class media_flow : uint8_t { rtp, rtcp, t38 }; // each has one socket per address family
enum class ip_family : uint8_t { v4, v6 };

inline ip_family family_of(const ip_addr& addr) {
    return ip_addr_is_v4_mapped(addr) ? ip_family::v4 : ip_family::v6;
}

struct media_port {
    ip_addr addr;
    uint16_t port = 0;
    friend bool operator==(const media_port&, const media_port&) = default;
};

// The socket and the addresses of a received datagram.
struct media_arrival {
    socket& via;
    media_flow flow;
    media_port from;
    media_port to;
};

// The address and ports at which one side receives media. For fax, `rtp` is the fax port, and there
// is no RTCP.
struct media_ports {
    ip_addr addr;
    uint16_t rtp = 0;
    uint16_t rtcp = 0;

    media_port of(media_flow flow) const { return {addr, flow == media_flow::rtcp ? rtcp : rtp}; }
    friend bool operator==(const media_ports&, const media_ports&) = default;
};

} // namespace tarv_os

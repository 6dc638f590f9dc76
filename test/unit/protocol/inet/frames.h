// Frames from a neighbour of the stack under test, and descriptions of the frames that it sends,
// one line each.
#pragma once

#include "common/protocol/inet/ip4/ip4_header.h"
#include "common/protocol/inet/ip6/nd/icmp6_message.h"
#include "common/protocol/inet/tcp/tcp_segment.h"
#include "test/unit/protocol/inet/ip_rig.h"

namespace tarv_os {

constexpr mac_addr neighbour_mac{2, 0, 0, 0, 1, 1};

struct frame_ends {
    const char* src;
    const char* dst;
    uint8_t ttl = 64;
    mac_addr to{2, 0, 0, 0, 0, 1};
    mac_addr from = neighbour_mac;
};

// Makes an IPv4 or an IPv6 frame, depending on the addresses.
std::string ip_frame(const frame_ends& ends, uint8_t protocol, std::string_view payload);
std::string checksummed_frame(const frame_ends& ends, uint8_t protocol, packet message, int offset);
std::string udp_frame(const frame_ends& ends, uint16_t src_port, uint16_t dst_port,
                      std::string_view data);
std::string tcp_frame(const frame_ends& ends, const tcp_header& header, std::string_view data = {});
std::string icmp_frame(const frame_ends& ends, const icmp_header& header, std::string_view body);
std::string nd_frame(const char* src, const char* dst, const nd_message& message);

std::string ip4_frame(const ip4_header& header, std::string_view payload);
std::string arp_frame(uint16_t operation, const char* sender, const char* target,
                      const mac_addr& from = neighbour_mac);

// Describes the frames that the port has sent since the last call, with ", " in between:
//     "who has 192.0.2.9 to all", "192.0.2.1>192.0.2.9 icmp 11/0", "fe80::1>ff02::2 rs=()"
std::string sent_on(wired_port& port);

} // namespace tarv_os

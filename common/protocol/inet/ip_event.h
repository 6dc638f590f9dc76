// Events of raw and ICMP sockets, and events that only the IPv4 stack handles.
#pragma once

#include "common/protocol/inet/socket_event.h"

#include <functional>

namespace tarv_os {

// ---- Raw sockets, for protocols that the stack doesn't know

struct net_socket_event_bind {
    static constexpr event_type type{0x717};
    using filter_function =
        std::function<bool(const ip_addr& src, const ip_addr& dst, const packet& data)>;
    uint8_t protocol = 0;
    ip_addr local_addr; // if unspecified, the socket receives packets that no other socket accepts
    ip_addr remote_addr;
    filter_function filter; // null: the socket accepts all packets
};

struct net_socket_event_bind_result {
    static constexpr event_type type{0x718, "NET_SOCKET_BIND_RESULT"};
};

struct net_socket_event_unbind {
    static constexpr event_type type{0x719};
};

struct net_socket_event_unbind_result {
    static constexpr event_type type{0x71a, "NET_SOCKET_UNBIND_RESULT"};
};

// A packet between the bound addresses, in either direction.
struct net_socket_event_packet {
    static constexpr event_type type{0x71b, "NET_SOCKET_PACKET"};
    packet data;
};

struct net_socket_event_packet_addr {
    static constexpr event_type type{0x71c, "NET_SOCKET_PACKET_ADDR"};
    // Interface to which a received packet is forwarded; 0: it was addressed to the device.
    int32_t routed_if = 0;
    ip_addr src_addr;
    ip_addr dst_addr;
    packet data;
};

// ---- ICMP sockets. SOCKET_CONNECT names the host to ping.

struct icmp_socket_event_echo {
    static constexpr event_type type{0x71d};
    packet data;
    uint8_t ttl = 0; // 0: the default time to live
};

// The answer to the socket's last echo request.
struct icmp_socket_echo_resp {
    static constexpr event_type type{0x71e, "ICMP_SOCKET_ECHO_RESP"};
    packet data;
    uint8_t ttl = 0; // time to live of the received answer; IPv4 only
};

struct icmp_socket_ttl_ex {
    static constexpr event_type type{0x71f, "ICMP_SOCKET_TTL_EX"};
    ip_addr addr; // address of the router at which the request ended
};

// In this event and the next two, the data is a whole ICMP message.
struct icmp_socket_event_send {
    static constexpr event_type type{0x720, "ICMP_SOCKET_SEND"};
    ip_addr src_addr;
    ip_addr dst_addr;
    uint8_t ttl = 0;
    packet data;
};

struct icmp_socket_event_packet {
    static constexpr event_type type{0x721, "ICMP_SOCKET_PACKET"};
    bool routed = false; // the packet was being forwarded to another host
    ip_addr src_addr;
    ip_addr dst_addr;
    uint8_t ttl = 0;
    packet data;
};

// Returns a message to the stack, which treats it as if no socket had taken it.
struct icmp_socket_event_default_answer {
    static constexpr event_type type{0x722, "ICMP_SOCKET_DEFAULT_ANSWER"};
    ip_addr src_addr;
    ip_addr dst_addr;
    packet data;
};

// ---- Events for the IPv4 stack

// Asks if a host on the link has the address. The answer is no while ARP doesn't know the host yet:
// then ask again later.
struct socket_event_if_probe_addr {
    static constexpr event_type type{0x724};
    id8 ifname{};
    ip_addr addr;
};

// Announces a NAT service.
struct socket_event_nat_present {
    static constexpr event_type type{0x726};
    bool translating = false;
};

struct socket_event_route_query {
    static constexpr query_type type{0x72a, nullptr};
    ip_addr addr;
    bool found = false;  // set by the receiver, like the following fields
    bool direct = false; // true for a route without metric, and for the device itself
    ip_addr local_addr;
    int32_t mtu = 0; // size of the largest packet, without its IP header
};

} // namespace tarv_os

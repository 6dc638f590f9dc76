// The interface of an IP stack for the protocol layers above it. This file is also the map of
// protocol/inet:
//
//     *.h    the interface: sockets, names and their events. Other subsystems include nothing else.
//     core   shared by stacks and layers: ip_api and ip_user between them, socket tables, the
//            checksum, alarms, the interface of Ethernet drivers
//     tcp    the stream layer; udp the datagram layer. Each stack has one of both.
//     ip4    the module "ip", from ipproc.h on; ethernet has ARP, admin its options and commands
//     ip6    the module "ip6", from ip6.h on; nd has ICMPv6 and neighbour discovery
//     dns    the module "dns", a user of sockets like any other
#pragma once

#include "common/lib/format.h"
#include "common/lib/packet.h"

#include <optional>

namespace tarv_os {

class ip_log;

namespace ip_protocol {
enum : uint8_t { icmp = 1, igmp = 2, tcp = 6, udp = 17, gre = 47, icmp6 = 58 };
}

constexpr int ip_max_length = 0xffff;  // largest value of a header's length field
constexpr uint8_t ip_priority_top = 3; // highest of four classes; used for the stack's own packets

// Reads an interface name from the field of an event.
inline std::string_view interface_name(const id8& field) {
    return up_to_zero({field.data(), field.size()});
}

// Everything about an outgoing datagram except its data.
struct ip_envelope {
    int if_num = 0; // interface to send on; 0: the one that the route selects
    ip_addr src;
    ip_addr dst;
    uint8_t protocol = 0;
    uint8_t ttl = 0; // 0: the default time to live
    uint8_t priority = 0;
};

struct ip_route_info {
    ip_addr local_addr;
    int if_num = 0; // 0: the destination is the device itself
    int mtu = 0;    // size of the largest packet, without its IP header
};

// Selects whether a route query also finds the source address. That may need a search, and may fail
// even if there is a route.
enum class route_query : uint8_t { path, source };

struct ip_if_info {
    int if_num = 0; // index of the interface; 0: none was found
    ip_addr addr;
    ip_addr mask;
};

class ip_api {
public:
    virtual bool is_ip6() const = 0;
    virtual void send(const ip_envelope& envelope, packet data) = 0;
    virtual void join_group(const ip_addr& /*group*/, bool /*join*/) {}
    virtual std::optional<ip_route_info> rt_info(const ip_addr& dst, route_query wanted) = 0;
    // Returns the interface with that name or, without a name, the one that leads to the address.
    virtual ip_if_info get_if(std::string_view /*name*/, const ip_addr&) { return {}; }
    virtual ip_addr get_dns(bool /*prefer_secondary*/) { return {}; }
    virtual const char* if_name(int if_num) const = 0; // null if there is no such interface
    virtual ip_log& get_log() = 0;

protected:
    ~ip_api() = default;
};

} // namespace tarv_os

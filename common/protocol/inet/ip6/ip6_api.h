// The interface of the IPv6 stack for network interfaces and ICMP sockets.
#pragma once

#include "common/protocol/inet/core/ip_api.h"
#include "common/protocol/inet/ip6/ip6_netif.h"
#include "common/protocol/inet/ip6/ip6_routes.h"

namespace tarv_os {

class ip6_api {
public:
    // Adds an interface, and assigns it the next index. The interface exists until the stack ends.
    virtual void attach_netif(ip6_netif& interface) = 0;
    virtual ip6_routes& routes() = 0;

    virtual void packet_in(packet whole, ip6_netif& from, bool link_multicast) = 0;
    // Sends a packet, with the priority as its traffic class. Returns false if the packet was
    // dropped.
    virtual bool send(const ip_envelope& envelope, packet data, uint8_t marks) = 0;
    virtual std::optional<ip_route_info> rt_info(const ip_addr& dst, route_query wanted) = 0;

protected:
    ~ip6_api() = default;
};

} // namespace tarv_os

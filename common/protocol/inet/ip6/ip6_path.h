// The path of packets through the IPv6 stack: delivery to a protocol, forwarding, and sending.
#pragma once

#include "common/protocol/inet/core/ip_user.h"
#include "common/protocol/inet/ip6/ip6_api.h"
#include "common/protocol/inet/ip6/ip6_fragments.h"

namespace tarv_os {

class icmp_layer;

class ip6_path final : public ip6_api {
public:
    ip6_path(ip_layers& layers, icmp_layer& icmp) : layers_(layers), icmp_(icmp) {}

    void attach_netif(ip6_netif& interface) override;
    ip6_routes& routes() override { return routes_; }
    void packet_in(packet whole, ip6_netif& from, bool link_multicast) override;
    bool send(const ip_envelope& envelope, packet data, uint8_t marks) override;
    std::optional<ip_route_info> rt_info(const ip_addr& dst, route_query wanted) override;

    // The interfaces, sorted by index.
    const std::vector<ip6_netif*>& interfaces() const { return interfaces_; }
    ip6_netif* interface(int index) const; // null if there is no such interface
    bool is_full() const;
    const ip6_routes& routes() const { return routes_; }
    ip6_fragments& fragments() { return fragments_; }

private:
    bool has_possible_addresses(const ip6_header& header, const ip6_netif& from) const;
    void route(ip6_packet in, bool link_multicast);
    void forward(ip6_packet in, const ip6_route& route);
    void deliver(ip6_packet in);
    void deliver_to_protocol(ip6_packet in);
    static void discard(ip6_netif& from);

    bool output(ip6_netif& interface, const ip_addr& next_hop, ip6_header header, packet data,
                uint8_t marks);
    bool output_fragments(ip6_netif& interface, const ip_addr& next_hop, ip6_header header,
                          packet data, uint8_t marks);

    ip_layers& layers_;
    icmp_layer& icmp_;
    std::vector<ip6_netif*> interfaces_;
    ip6_routes routes_;
    ip6_fragments fragments_;
};

} // namespace tarv_os

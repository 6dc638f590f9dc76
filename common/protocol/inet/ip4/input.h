// Handles received datagrams: delivers them to a protocol, or forwards them to another host.
#pragma once

#include "common/protocol/inet/core/ip_user.h"
#include "common/protocol/inet/ip4/output.h"
#include "common/protocol/inet/ip4/reassembly.h"

namespace tarv_os {

class ip4_icmp;
class ip4_net_sockets;

class ip4_input {
public:
    // The receivers of datagrams, by protocol.
    struct receivers {
        ip_layers& layers;
        ip4_icmp& icmp;
        ip4_net_sockets& others;
    };

    ip4_input(const interface_table& interfaces, const route_table& routes, ip4_output& output,
              receivers up, ip4_counters& counters)
        : interfaces_(interfaces), routes_(routes), output_(output), up_(up), counters_(counters) {}

    void recv(packet datagram, netif& from, link_cast cast);
    // Delivers a datagram to the device. Without an arrival, the device itself has sent it.
    void deliver(const ip4_header& header, packet data, ip_arrival arrival = {});
    void every_second() { reassembly_.every_second(); }

    bool translating = false; // a NAT service receives the datagrams that it must translate

private:
    bool take_header(packet& datagram, ip4_header& header);
    void route(ip4_header header, packet data, netif& from, link_cast cast, const ip_route& route);
    void forward(const ip4_header& header, packet data, netif& to, const ip_route& route);
    void redirect(const ip4_header& header, packet data, const ip_route& route);

    const interface_table& interfaces_;
    const route_table& routes_;
    ip4_output& output_;
    receivers up_;
    ip4_counters& counters_;
    ip4_reassembly reassembly_;
};

} // namespace tarv_os

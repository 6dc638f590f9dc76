#include "common/protocol/inet/ip4/output.h"

#include "common/protocol/inet/core/packet_head.h"
#include "common/protocol/inet/ip4/ethernet/ethif.h"
#include "common/protocol/inet/ip4/input.h"

namespace tarv_os {

constexpr uint16_t dhcp_server_port = 67;
constexpr int64_t seconds_that_a_link_is_missed = 60;

ip4_header ip4_output::make_header(const ip_envelope& envelope) {
    return {.tos = tos[envelope.priority % tos.size()],
            .identification = identification_++,
            .ttl = envelope.ttl ? envelope.ttl : ip4_default_ttl,
            .protocol = envelope.protocol,
            .src = ip4_addr::of(envelope.src),
            .dst = ip4_addr::of(envelope.dst)};
}

uint8_t ip4_output::priority_of(uint8_t type_of_service) const {
    uint8_t priority = ip_priority_top;
    while (priority && tos[priority] != type_of_service)
        --priority;
    return priority;
}

void ip4_output::report(ip_alarm cause, int if_num, const datagram& d) {
    ++counters_.ip[ip4_counters::out_no_routes];
    errors_.report(cause, if_num, d.header, d.data);
}

// ---- Routing

void ip4_output::send(const ip_envelope& envelope, packet data) {
    if (ip4_header::plain_size + data.length() > ip_max_length)
        return;
    ++counters_.ip[ip4_counters::out_requests];
    datagram d{make_header(envelope), std::move(data), static_cast<uint8_t>(envelope.priority & 3)};
    if (!envelope.if_num)
        return send_by_route(std::move(d));
    netif* interface = interfaces_.at(envelope.if_num);
    if (!interface)
        report(ip_alarm::unknown_interface, envelope.if_num, d);
    else if (ethif* lan = as_lan(interface))
        send_on_lan(*lan, std::move(d));
    else
        send_on_link(*interface, std::move(d));
}

void ip4_output::send_by_route(datagram d) {
    const ip4_addr dst = d.header.dst;
    const route_table::match route = routes_.lookup(dst);
    if (!route) {
        if (route.skipped || d.header.protocol != ip_protocol::icmp)
            report(route.skipped ? ip_alarm::route_down : ip_alarm::no_route, 0, d);
        return;
    }
    // Null if the datagram is for this device, or is a broadcast to all LANs.
    netif* interface = interfaces_.at(route->if_num);
    if (interface && interface->ip.addr() == dst)
        interface = nullptr;
    if (!d.header.src)
        d.header.src = interface ? interface->ip.addr() : interfaces_.default_addr();

    if (!interface && !dst.is_broadcast())
        return input_.deliver(d.header, std::move(d.data));
    const ip4_addr next_hop =
        !interface || dst.is_multicast() || !route->gateway ? dst : route->gateway;
    if (!next_hop.is_broadcast() && !next_hop.is_multicast())
        return send_via(*interface, next_hop, std::move(d));

    // Without an interface, a broadcast goes to all LANs. With one, this device receives the
    // datagram, too, and so do the LANs that support multicasts.
    if (interface)
        input_.deliver(d.header, d.data);
    for (ethif* lan : interfaces_.lans())
        if (!interface || (interface->is_lan() && lan->multicast() != multicast_mode::off))
            send_via(*lan, next_hop, d);
}

void ip4_output::send_on_lan(ethif& lan, datagram d) {
    const ip4_addr dst = d.header.dst;
    if (!lan.connected())
        return report(ip_alarm::route_down, lan.index, d);
    if (dst == lan.ip.addr())
        return report(ip_alarm::route_loop, lan.index, d);
    if (dst.is_multicast() || dst.is_broadcast() || lan.ip.is_subnet_broadcast(dst)) {
        if (lan.multicast() != multicast_mode::off ||
            (dst.is_broadcast() && is_udp_to_port(dhcp_server_port, d.header, d.data)))
            send_via(lan, dst.is_multicast() ? dst : ip4_all_ones, std::move(d));
        return;
    }
    if (!lan.route_active())
        return report(ip_alarm::unconfigured_interface, lan.index, d);
    if (lan.ip.has_in_subnet(dst))
        return send_via(lan, dst, std::move(d));
    if (const ip_route* route = routes_.find_gateway(dst, lan.index))
        return send_via(lan, route->gateway, std::move(d));
    report(ip_alarm::no_gateway, lan.index, d);
}

void ip4_output::send_on_link(netif& link, datagram d) {
    const ip4_addr dst = d.header.dst;
    if (!link.route_active()) {
        if (link.clock.seconds_since_change() <= seconds_that_a_link_is_missed)
            report(ip_alarm::route_down, link.index, d);
    } else if (dst.is_broadcast() || dst.is_multicast()) {
        input_.deliver(d.header, std::move(d.data));
    } else {
        send_via(link, dst, std::move(d));
    }
}

// ---- Transmission

void ip4_output::send_via(netif& interface, ip4_addr next_hop, datagram d) {
    send_via(interface, next_hop, std::move(d.header), std::move(d.data), d.priority);
}

void ip4_output::send_via(netif& interface, ip4_addr next_hop, ip4_header header, packet data,
                          uint8_t priority) {
    if (const int room = interface.mtu() - header.length(); data.length() > room) {
        // Prefers two fragments of equal size to a full and a tiny one.
        const int half = static_cast<int>(rounded_up((data.length() + 1) / 2, 8));
        const int size = std::max(std::min(room / 8 * 8, half), 8);
        header.dont_fragment = false;
        const bool more_behind = std::exchange(header.more_fragments, true);
        for (; data.length() > size; header.offset += size)
            interface.transmit(header.before(data.take_head(size)), priority, next_hop);
        header.more_fragments = more_behind;
    }
    interface.transmit(header.before(std::move(data)), priority, next_hop);
}

} // namespace tarv_os

#include "common/protocol/inet/ip4/input.h"

#include "common/protocol/inet/core/packet_head.h"
#include "common/protocol/inet/ip4/icmp.h"
#include "common/protocol/inet/ip4/net_socket.h"

namespace tarv_os {

constexpr uint16_t dhcp_client_port = 68;

// Drops datagrams that claim to come from one of our own addresses, or have a loopback address:
// some services trust the device itself.
bool ip4_input::take_header(packet& datagram, ip4_header& header) {
    const bool readable = look_header(datagram, header);
    if (readable && ip4_header_checksum(datagram, header.length()))
        return false;
    if (!readable || header.total_length < header.length() ||
        header.total_length > datagram.length() || header.src.is_loopback() ||
        header.dst.is_loopback() || interfaces_.has_address(header.src)) {
        ++counters_.ip[ip4_counters::in_header_errors];
        return false;
    }
    datagram.drop_tail(datagram.length() - header.total_length);
    datagram.drop_head(header.length());
    return true;
}

void ip4_input::recv(packet data, netif& from, link_cast cast) {
    ++counters_.ip[ip4_counters::in_receives];
    ip4_header header;
    if (!take_header(data, header))
        return;
    if (!translating && from.ip.addr() && header.dst == from.ip.addr())
        return deliver(header, std::move(data), {from.index});
    const bool unicast = cast == link_cast::unicast;
    // A DHCP offer is sent to the offered address, to which another interface may have a route.
    if (unicast && !from.ip.addr() && is_udp_to_port(dhcp_client_port, header, data))
        return deliver(header, std::move(data), {from.index});
    if (const route_table::match found = routes_.lookup(header.dst))
        return route(std::move(header), std::move(data), from, cast, *found.route);
    if (unicast && from.ip.addr())
        up_.icmp.send_error({icmp_type::unreachable}, header.dst, header, std::move(data));
}

void ip4_input::route(ip4_header header, packet data, netif& from, link_cast cast,
                      const ip_route& route) {
    netif* to = interfaces_.at(route.if_num);
    const bool unicast = cast == link_cast::unicast;
    const ip4_addr dst = header.dst;
    header.ttl -= header.ttl > 0;
    if (!header.ttl && to && !dst.is_multicast()) {
        if (unicast)
            up_.icmp.send_error({icmp_type::time_exceeded}, {}, header, std::move(data));
        return;
    }
    const bool outside = translating && unicast && !dst.is_multicast() &&
                         (from.is_outside(header.src) || (to && to->is_outside(dst)));
    if (!to || dst == to->ip.addr() || dst.is_multicast())
        return deliver(header, std::move(data), {.if_num = from.index, .outside = outside});
    if (!unicast) {
        if (dst.is_broadcast() || from.ip.is_subnet_broadcast(dst))
            deliver(header, std::move(data), {from.index});
        return;
    }

    ++counters_.ip[ip4_counters::forwarded];
    if (to->ip.is_subnet_broadcast(dst))
        deliver(header, data, {from.index});
    if (to == &from)
        redirect(header, std::move(data), route);
    else if (outside)
        deliver(header, std::move(data),
                {.if_num = from.index, .routed_if = to->index, .outside = true});
    else
        forward(header, std::move(data), *to, route);
}

// After the error, the datagram is still sent in fragments, for senders that ignore errors.
void ip4_input::forward(const ip4_header& header, packet data, netif& to, const ip_route& route) {
    const ip4_addr next_hop = route.gateway ? route.gateway : header.dst;
    if (header.dont_fragment && header.length() + data.length() > to.mtu())
        up_.icmp.send_error(
            {icmp_type::unreachable, icmp_fragmentation_needed, static_cast<uint16_t>(to.mtu())},
            header.dst, header, data);
    output_.send_via(to, next_hop, header, std::move(data), output_.priority_of(header.tos));
}

void ip4_input::redirect(const ip4_header& header, packet data, const ip_route& route) {
    const route_table::match back = routes_.lookup(header.src);
    if (!back || back->metric)
        return;
    const bool for_host = route.mask != interfaces_.mask_for(route.net());
    up_.icmp.send_error({icmp_type::redirect, for_host, route.gateway.value}, header.dst, header,
                        std::move(data));
}

void ip4_input::deliver(const ip4_header& header, packet data, ip_arrival arrival) {
    if (header.is_fragment()) {
        data = reassembly_.add(header, std::move(data));
        if (!data)
            return;
    }
    arrival.src = header.src.mapped();
    arrival.dst = header.dst.mapped();
    ++counters_.ip[ip4_counters::in_delivers];
    if (header.protocol == ip_protocol::tcp)
        up_.layers.tcp->data_in(arrival, std::move(data));
    else if (header.protocol == ip_protocol::udp)
        up_.layers.udp->data_in(arrival, std::move(data));
    else if (header.protocol == ip_protocol::icmp)
        up_.icmp.data_in(arrival, header.ttl, std::move(data));
    else
        up_.others.data_in(arrival, header.protocol, std::move(data));
}

} // namespace tarv_os

#include "common/protocol/inet/ip6/ip6_path.h"

#include "common/protocol/inet/ip6/icmp_socket.h"
#include "common/protocol/inet/ip6/ip6_addr.h"
#include "common/protocol/inet/ip6/ip6_trace.h"
#include "common/protocol/inet/ip6/nd/icmp6_message.h"

namespace tarv_os {

namespace {

constexpr size_t most_interfaces = 64;
constexpr int most_headers = 8;
constexpr uint8_t no_next_header = 59;

// Hop-by-hop options, routing and destination options, which this stack skips.
struct extension_header {
    static constexpr int size = 2;
    uint8_t next_header = 0;
    uint8_t further_units = 0;

    static bool is_one(uint8_t protocol) {
        return protocol == 0 || protocol == 43 || protocol == 60;
    }
    bool read(byte_reader& in) { return in.u8(next_header) && in.u8(further_units); }
    int length() const { return 8 * (further_units + 1); }
};

// Links beyond a gateway may have a smaller MTU than ours. The stack ignores reports about that
// from routers, so it uses the smallest MTU (RFC 8201, section 4).
int mtu_towards(const ip6_netif& link, bool by_gateway) {
    return by_gateway ? std::min(link.mtu(), ip6_smallest_mtu) : link.mtu();
}

void trace_icmp_packet(const ip6_header& header, bool outgoing, const packet& message) {
    if (the_ip6_trace.packets)
        debug::packet_trace({header.src, header.dst, header.next_header, 0, 0, outgoing}, message);
}

} // namespace

// ---- Interfaces and routes

void ip6_path::attach_netif(ip6_netif& interface) {
    interface.index = static_cast<int>(interfaces_.size());
    interfaces_.push_back(&interface);
}

bool ip6_path::is_full() const {
    return interfaces_.size() == most_interfaces;
}

ip6_netif* ip6_path::interface(int index) const {
    return index >= 0 && index < std::ssize(interfaces_) ? interfaces_[index] : nullptr;
}

std::optional<ip_route_info> ip6_path::rt_info(const ip_addr& dst, route_query wanted) {
    const ip6_route* route = routes_.lookup(dst);
    if (!route)
        return {};
    const ip6_netif& by = *interfaces_[route->if_num];
    ip_route_info info{.if_num = by.index,
                       .mtu = mtu_towards(by, route->has_gateway()) - ip6_header::size};
    if (wanted == route_query::source) {
        std::optional<ip_addr> source = by.select_source(dst);
        if (!source) {
            ip6_source_choice choice(dst);
            // Skips the loopback, which would return the destination itself.
            for (const ip6_netif* other : interfaces_)
                if (const auto offered =
                        other->index && other != &by ? other->select_source(dst) : std::nullopt)
                    choice.offer(*offered);
            source = choice.best();
        }
        if (!source)
            return {};
        info.local_addr = *source;
    }
    IP6_TRACE("ip6:inf dst=%a -> src=%a (%i) if=%i mtu=%i", dst, info.local_addr,
              ip6_common_prefix(dst, info.local_addr), info.if_num, info.mtu);
    return info;
}

// ---- Incoming packets

void ip6_path::discard(ip6_netif& from) {
    debug::printf("ip6:error:discard message");
    ++from.counters.errors;
}

// Refuses packets from a link that claim to come from one of our own addresses, or go to the
// loopback address: some services trust the device itself.
bool ip6_path::has_possible_addresses(const ip6_header& header, const ip6_netif& from) const {
    const auto is_own = [&](const ip_addr& address) { return routes_.find({address, 128}); };
    return !ip_addr_is_v4_mapped(header.src) && !ip_addr_is_v4_mapped(header.dst) &&
           !ip_addr_is_multicast(header.src) && !ip_addr_is_unspecified(header.dst) &&
           (!from.index || (!is_own(header.src) && !ip_addr_is_loopback(header.dst)));
}

void ip6_path::packet_in(packet data, ip6_netif& from, bool link_multicast) {
    ++from.counters.received;
    ip6_header header;
    if (!take_header(data, header) || !has_possible_addresses(header, from) ||
        data.length() < header.payload_length) {
        ++from.counters.errors;
        return;
    }
    data.drop_tail(data.length() - header.payload_length);
    if (from.parameters.proxy_nd && header.next_header == ip_protocol::icmp6 &&
        from.answer_as_proxy(header, data))
        return;
    route({&from, header, std::move(data)}, link_multicast);
}

void ip6_path::route(ip6_packet in, bool link_multicast) {
    const ip6_route* route = routes_.lookup(in.header.dst);
    IP6_TRACE("ip6:inp .%s", route ? route->str() : "rt null");
    if (route && !route->if_num)
        return deliver(std::move(in));
    if (ip_addr_is_unspecified(in.header.src))
        return;
    if (route && route->if_num != in.from->index)
        return forward(std::move(in), *route);
    if (ip_addr_is_multicast(in.header.dst) || (route && link_multicast))
        return;
    if (route && route->has_gateway())
        in.from->send_redirect(route->gateway, in.header, std::move(in.data));
    else
        in.from->send_error({icmp6_type::unreachable}, in.header, std::move(in.data));
}

void ip6_path::forward(ip6_packet in, const ip6_route& route) {
    if (ip6_scope_of(in.header.src) <= ip6_scope::link ||
        ip6_scope_of(in.header.dst) <= ip6_scope::link)
        return; // such a packet must stay on its link (RFC 4291, sections 2.5.6 and 2.7)
    ip6_netif& to = *interfaces_[route.if_num];
    if (ip6_header::size + in.data.length() > to.mtu())
        return in.from->send_error({icmp6_type::too_big, 0, to.parameters.link_mtu}, in.header,
                                   std::move(in.data));
    if (in.header.hop_limit <= 1)
        return in.from->send_error({icmp6_type::time_exceeded}, in.header, std::move(in.data));
    --in.header.hop_limit;
    IP6_TRACE("ip6:fwd ..if=%i packet=%x len=%i %s", to.index, 0, in.data.length(),
              in.header.str());
    ++to.counters.forwarded;
    const bool by_gateway = route.has_gateway() && !ip_addr_is_multicast(in.header.dst);
    to.output(in.header.src, by_gateway ? route.gateway : in.header.dst,
              in.header.before(std::move(in.data)), 0);
}

void ip6_path::deliver(ip6_packet in) {
    for (int count = 0; count < most_headers; ++count) {
        IP6_TRACE("ip6:inp .local src-if=%i (cnt=%i) plen=%i packet=%x packetlen=%i next=%i",
                  in.from->index, count, in.header.payload_length, 0, in.data.length(),
                  in.header.next_header);
        if (extension_header::is_one(in.header.next_header)) {
            extension_header skipped;
            if (!look_header(in.data, skipped) || skipped.length() > in.data.length())
                return discard(*in.from);
            in.data.drop_head(skipped.length());
            in.header.next_header = skipped.next_header;
        } else if (in.header.next_header == ip6_fragment_header::protocol) {
            ip6_fragment_header place;
            if (!take_header(in.data, place))
                return discard(*in.from);
            std::optional<ip6_packet> whole = fragments_.add(std::move(in), place);
            if (!whole)
                return;
            in = std::move(*whole);
        } else {
            return deliver_to_protocol(std::move(in));
        }
    }
    if (!in.data.empty())
        debug::printf("ip6:error:too many headers");
}

void ip6_path::deliver_to_protocol(ip6_packet in) {
    const ip_arrival arrival{.if_num = in.from->index, .src = in.header.src, .dst = in.header.dst};
    const uint8_t protocol = in.header.next_header;
    if (protocol == ip_protocol::tcp) {
        layers_.tcp->data_in(arrival, std::move(in.data));
    } else if (protocol == ip_protocol::udp) {
        layers_.udp->data_in(arrival, std::move(in.data));
    } else if (protocol == ip_protocol::icmp6) {
        trace_icmp_packet(in.header, false, in.data);
        icmp_.receive(in.header, in.data);
        in.from->icmp_in(in.header, std::move(in.data));
    } else if (protocol != no_next_header) {
        debug::printf("ip6:error:unknown eh type");
        discard(*in.from);
    }
}

// ---- Outgoing packets

bool ip6_path::send(const ip_envelope& envelope, packet data, uint8_t marks) {
    if (data.length() > ip_max_length)
        return false;
    ip6_header header{.traffic_class = envelope.priority,
                      .payload_length = static_cast<uint16_t>(data.length()),
                      .next_header = envelope.protocol,
                      .hop_limit = envelope.ttl,
                      .src = envelope.src,
                      .dst = envelope.dst};
    const bool multicast = ip_addr_is_multicast(header.dst);
    if (multicast && !(marks & ip6_mark::one_interface)) {
        for (ip6_netif* each : interfaces_)
            if (each->index && each->is_up())
                output(*each, header.dst, header, data, marks);
        return true;
    }

    const ip6_route* route = envelope.if_num ? nullptr : routes_.lookup(header.dst);
    if (!route && !envelope.if_num)
        return false;
    ip6_netif* by = interface(route ? route->if_num : envelope.if_num);
    if (!by)
        return false;
    if (!by->index) { // the loopback interface
        header.hop_limit = 1;
        deliver({by, header, std::move(data)});
        return true;
    }
    IP6_TRACE("ip6:snd ..if=%i src=%a dst=%a packet=%x", by->index, header.src, header.dst, 0);
    const bool by_gateway = route && route->has_gateway() && !multicast;
    if (by_gateway)
        IP6_TRACE("ip6:out ..nxthop %a --> %a", header.dst, route->gateway);
    return by->is_up() &&
           output(*by, by_gateway ? route->gateway : header.dst, header, std::move(data), marks);
}

bool ip6_path::output(ip6_netif& interface, const ip_addr& next_hop, ip6_header header, packet data,
                      uint8_t marks) {
    if (!header.hop_limit)
        header.hop_limit = static_cast<uint8_t>(interface.parameters.hop_limit);
    if (marks & ip6_mark::traceable)
        trace_icmp_packet(header, true, data);
    IP6_TRACE("ip6:out ..if=%i packet=%x len=%i mtu=%i %s", interface.index, 0, data.length(),
              interface.mtu(), header.str());
    if (ip6_header::size + data.length() > mtu_towards(interface, next_hop != header.dst))
        return output_fragments(interface, next_hop, header, std::move(data), marks);
    return interface.output(header.src, next_hop, header.before(std::move(data)), marks);
}

bool ip6_path::output_fragments(ip6_netif& interface, const ip_addr& next_hop, ip6_header header,
                                packet data, uint8_t marks) {
    const int room = mtu_towards(interface, next_hop != header.dst) - ip6_header::size;
    const int size = (room - ip6_fragment_header::size) / 8 * 8;
    ip6_fragment_header place{.next_header = std::exchange(header.next_header, place.protocol),
                              .identification = kernel::get_random()};
    bool all_taken = true;
    for (; !data.empty(); place.offset += size) {
        packet fragment = data.take_head(size);
        place.more = !data.empty();
        IP6_TRACE("ip6:out ..frag packet=%x len=%u rem-len=%u off=%u more=%u %s", 0,
                  fragment.length(), data.length(), place.offset, place.more, header.str());
        put_header(fragment, place);
        all_taken &=
            interface.output(header.src, next_hop, header.before(std::move(fragment)), marks);
    }
    return all_taken;
}

} // namespace tarv_os

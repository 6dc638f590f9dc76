#include "common/protocol/inet/ip6/nd/icmp6.h"

#include "common/protocol/inet/core/ethernet.h"
#include "common/protocol/inet/ip6/ip6_addr.h"
#include "common/protocol/inet/ip6/ip6_trace.h"

namespace tarv_os {

// ---- Time

void icmp6::step(nd_clock& now) {
    neighbours_.step(now);
    routers_.step(now);
    addresses.step(now);
}

void icmp6::nd_timer() {
    nd_clock now;
    step(now);
}

void icmp6::nd_link_state(bool up) {
    if (!up)
        return neighbours_.remove_all();
    nd_clock now;
    step(now);
    routers_.link_local_is_ready(now);
}

// ---- Outgoing packets

bool icmp6::output(const ip_addr& src, const ip_addr& next_hop, packet whole, uint8_t marks) {
    if (addresses.is_tentative(src)) {
        IP6_TRACE("ip6:que ..out packet (src-dad-running) packet=%x", 0);
        held_.hold({held_packet::waits_for::source, src, next_hop, std::move(whole), marks});
        return true;
    }
    if (ip_addr_is_multicast(next_hop))
        return xmit(parameters.mcast_as_eth_bcast ? mac_broadcast : ip6_multicast_mac(next_hop),
                    std::move(whole));
    return neighbours_.output(
        {held_packet::waits_for::neighbour, src, next_hop, std::move(whole), marks});
}

// Names the interface for a link-local destination, since the routes can't tell on which link it
// is.
void icmp6::send_back(const ip_addr& src, const ip_addr& dst, const icmp_header& header,
                      packet body) {
    send_icmp6(stack,
               {.if_num = ip6_is_link_local(dst) ? index : 0,
                .src = src,
                .dst = dst,
                .ttl = icmp6_hop_limit},
               header, std::move(body), ip6_mark::of_icmp);
}

void icmp6::send_error(const icmp_header& error, const ip6_header& about, packet data) {
    const std::optional<ip_addr> src = select_source(about.src);
    if (!src)
        return ip6_trace_failure("ip6_icmp", 2);
    IP6_TRACE("ip6:snd .icmp6 err (%i,%i) packet=%x", error.type, error.code, 0);
    const int longest = std::min(mtu(), ip6_smallest_mtu); // RFC 4443, section 2.4
    send_back(
        *src, about.src, error,
        about.before(std::move(data)).copy_head(longest - ip6_header::size - icmp_header::size));
}

void icmp6::send_redirect(const ip_addr& gateway, const ip6_header& about, packet data) {
    // IPv6 header, redirect message (as long as such a header), and option header.
    constexpr int before_quote = 2 * ip6_header::size + 8;
    constexpr int longest_quote = 254 * 8;
    const int room = std::min((mtu() - before_quote) / 8 * 8, longest_quote);
    send_nd(about.src, {.type = icmp6_type::redirect,
                        .target = gateway,
                        .destination = about.dst,
                        .redirected = about.before(std::move(data)).copy_head(room).str()});
}

// ---- Incoming messages

void icmp6::icmp_in(const ip6_header& header, packet message) {
    uint8_t type = 0;
    message.look_head(&type, 1);
    if (const int reason = handle_message(header, std::move(message)))
        IP6_TRACE("ip6:icmp6 error (%i, %i)", type, reason);
}

int icmp6::handle_message(const ip6_header& header, packet message) {
    constexpr int listener_message_size = 24;
    if (message.length() < 4)
        return 1;
    if (!parameters.ignore_checksum && !has_icmp6_checksum(header, message))
        return 2;
    icmp_header first;
    const bool whole = look_header(message, first);
    const uint8_t type = first.type;
    if (type >= icmp6_type::router_solicitation && type <= icmp6_type::redirect)
        return handle_discovery(header, type, message);

    if (type >= icmp6_type::unreachable && type <= icmp6_type::parameter_problem) {
        if (!whole)
            return 656;
        IP6_TRACE("ip6:rcv ..icmp6 %i", type);
    } else if (type == icmp6_type::echo) {
        if (!whole)
            return 662;
        answer_echo(header, first, std::move(message));
    } else if (type == icmp6_type::echo_reply) {
        if (!whole)
            return 672;
        IP6_TRACE("ip6:rcv ..icmp6 echo reply (%i,%i) d=%x", first.identifier(), first.sequence(),
                  0);
        nd_clock now;
        neighbours_.confirm_reachable(header.src, now);
    } else if (type >= icmp6_type::listener_query && type <= icmp6_type::listener_done) {
        if (message.length() < listener_message_size)
            return 682;
        IP6_TRACE("ip6:rcv ..mld %i", type);
    } else if (type >= 127) {
        return 767;
    }
    return 0;
}

void icmp6::answer_echo(const ip6_header& header, const icmp_header& request, packet data) {
    IP6_TRACE("ip6:rcv ..icmp6 echo request (%i,%i)", request.identifier(), request.sequence());
    const std::optional<ip_addr> src =
        ip_addr_is_multicast(header.dst) ? select_source(header.src) : header.dst;
    if (!src || ip_addr_is_unspecified(header.src))
        return;
    IP6_TRACE("ip6:snd .icmp6 echo %s (%i,%i) packet=%x", "reply", request.identifier(),
              request.sequence(), 0);
    data.drop_head(icmp_header::size);
    send_back(*src, header.src, {icmp6_type::echo_reply, 0, request.parameter}, std::move(data));
}

// The checks of RFC 4861, sections 6.1, 7.1 and 8.1, with the failure numbers of each message type.
int icmp6::handle_discovery(const ip6_header& header, uint8_t type, const packet& bytes) {
    static constexpr struct {
        int hop_limit, code, length, options, addresses;
    } checks[] = {{690, 691, 692, 693, 695},
                  {706, 707, 708, 709, 0},
                  {725, 726, 727, 728, 730},
                  {738, 739, 740, 741, 743},
                  {755, 755, 756, 757, 0}};
    const auto& failed = checks[type - icmp6_type::router_solicitation];

    const std::string all = bytes.str();
    byte_reader in(all);
    icmp_header first;
    nd_message message;
    const bool whole = first.read(in) && message.read_fixed(first, in);
    if (header.hop_limit != icmp6_hop_limit)
        return failed.hop_limit;
    if (first.code)
        return failed.code;
    if (!whole)
        return failed.length;
    if (const int wrong = message.read_options(in)) {
        ip6_trace_failure("ip6_icmp", wrong);
        return failed.options;
    }
    if (type == icmp6_type::neighbour_advertisement
            ? ip_addr_is_multicast(message.target)
            : ip_addr_is_unspecified(header.src) && message.source_mac)
        return failed.addresses;

    nd_clock now;
    if (type == icmp6_type::router_solicitation)
        routers_.on_solicitation(header.src, message, now);
    else if (type == icmp6_type::router_advertisement)
        routers_.on_advertisement(header.src, message, now);
    else if (type == icmp6_type::neighbour_solicitation)
        on_neighbour_solicitation(header.src, message, now);
    else if (type == icmp6_type::neighbour_advertisement)
        on_neighbour_advertisement(message, now);
    else
        IP6_TRACE("ip6:rcv ..nd %s target=%m", message.str(),
                  message.target_mac.value_or(mac_addr{}));
    return 0;
}

void icmp6::on_neighbour_solicitation(const ip_addr& from, const nd_message& message,
                                      nd_clock& now) {
    if (ip_addr_is_multicast(message.target) || !addresses.has(message.target))
        return;
    const bool seeks_duplicate = ip_addr_is_unspecified(from);
    neighbours_.learn(from, message.source_mac, now);
    send_nd(seeks_duplicate ? ip6_all_nodes : from, {.type = icmp6_type::neighbour_advertisement,
                                                     .from_router = parameters.is_router != 0,
                                                     .solicited = !seeks_duplicate,
                                                     .overrides = true,
                                                     .target = message.target});
    if (seeks_duplicate && addresses.is_tentative(message.target))
        addresses.on_duplicate(message.target, "ns");
}

void icmp6::on_neighbour_advertisement(const nd_message& message, nd_clock& now) {
    if (addresses.is_tentative(message.target))
        addresses.on_duplicate(message.target, "na");
    else if (message.target_mac)
        neighbours_.on_advertisement(message, now);
}

bool icmp6::answer_as_proxy(const ip6_header& header, const packet& bytes) {
    constexpr int solicitation_with_mac = 32;
    const std::string all = bytes.length() == solicitation_with_mac ? bytes.str() : "";
    byte_reader in(all);
    icmp_header first;
    nd_message message;
    if (header.hop_limit != icmp6_hop_limit || // a router has forwarded it
        !first.read(in) || first.type != icmp6_type::neighbour_solicitation ||
        !message.read_fixed(first, in) || message.read_options(in) || !message.source_mac)
        return false;
    const ip_addr& target = message.target;
    if (ip_addr_is_multicast(target) || ip_addr_is_unspecified(target) ||
        ip6_is_link_local(target) || // the routes can't tell on which link it lies
        ip_addr_is_unspecified(header.src) || addresses.has(target))
        return false;
    const ip6_route* route = stack.routes().lookup(target);
    if (!route || route->if_num == index)
        return false;

    IP6_TRACE("ip6:rcv ..proxy %s src=%m", message.str(), *message.source_mac);
    nd_clock now;
    neighbours_.learn(header.src, message.source_mac, now);
    send_nd(address(0), header.src,
            {.type = icmp6_type::neighbour_advertisement, .solicited = true, .target = target},
            true);
    return true;
}

} // namespace tarv_os

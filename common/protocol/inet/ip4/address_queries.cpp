#include "common/protocol/inet/ip4/address_queries.h"

#include "common/protocol/inet/ip4/ethernet/ethif.h"
#include "common/protocol/inet/ip4/ip4_header.h"

namespace tarv_os {

constexpr int mtu_within_the_device = 2000;

bool address_queries::answer(serial* asker, event& e) {
    using q = address_queries;
    return dispatch<&q::on_get_local_addr, &q::on_check_local, &q::on_check_private,
                    &q::on_check_local_host, &q::on_route_query, &q::on_probe>(*this, e, asker);
}

// ---- Routes

std::optional<ip_route_info> address_queries::rt_info(ip4_addr destination) const {
    const route_table::match route = routes_.lookup(destination);
    if (!route)
        return {};
    if (const netif* interface = interfaces_.at(route->if_num))
        return ip_route_info{interfaces_.source_for(route->if_num).mapped(), route->if_num,
                             interface->mtu() - ip4_header::plain_size};
    const ip4_addr source = destination.is_broadcast() ? interfaces_.default_addr() : destination;
    return ip_route_info{source.mapped(), 0, mtu_within_the_device};
}

void address_queries::on_route_query(socket_event_route_query& e, serial*) {
    const ip4_addr destination = ip4_addr::of(e.addr);
    const std::optional<ip_route_info> info = rt_info(destination);
    e.found = info.has_value();
    if (!info)
        return;
    e.direct = !info->if_num || !routes_.lookup(destination)->metric;
    e.local_addr = info->local_addr;
    e.mtu = info->mtu;
}

bool address_queries::reachable_elsewhere(int if_num, ip4_addr address) const {
    const route_table::match route = routes_.lookup(address);
    return route && route->destination && route->if_num != if_num;
}

// ---- Interfaces

ip_if_info address_queries::get_if(std::string_view name, ip4_addr address) const {
    const netif* found = interfaces_.find(name);
    if (name.empty()) {
        const route_table::match route = routes_.lookup(address);
        found = route ? interfaces_.at(route->if_num) : nullptr;
        if (found && found->ip.addr() == address)
            found = nullptr;
    }
    return found ? ip_if_info{found->index, found->ip.addr().mapped(), found->ip.mask().mapped()}
                 : ip_if_info{0, ip4_addr{}.mapped(), ip4_addr{}.mapped()};
}

ip4_addr address_queries::other_if_value(int except_if) const {
    for (const ethif* lan : interfaces_.lans())
        if (const ip4_addr offered = lan->index == except_if ? ip4_addr{} : lan->offered_address())
            return offered;
    return {};
}

void address_queries::on_probe(socket_event_if_probe_addr& e, serial* asker) {
    ethif* lan = as_lan(interfaces_.find(interface_name(e.ifname)));
    const std::optional<mac_addr> mac =
        lan ? lan->neighbours().resolve_probe(ip4_addr::of(e.addr)) : std::nullopt;
    stack_.send(serial_ref(asker),
                socket_event_if_probe_addr_result{e.ifname, e.addr, mac.value_or(mac_addr{}),
                                                  mac.has_value()});
}

// ---- Kinds of addresses: IPv6 addresses belong to none of them

void address_queries::on_check_local(socket_event_addr_check_local& e, serial*) {
    e.result = ip_addr_is_v4_mapped(e.addr) && local_nets.contains(ip4_addr::of(e.addr));
}

void address_queries::on_check_private(socket_event_addr_check_private& e, serial*) {
    e.result = ip_addr_is_v4_mapped(e.addr) && private_nets.contains(ip4_addr::of(e.addr));
}

void address_queries::on_check_local_host(socket_event_addr_check_local_host& e, serial*) {
    e.result = e.addr == ip4_localhost.mapped() ||
               std::ranges::any_of(interfaces_.lans(), [&](const ethif* lan) {
                   return lan->ip.addr() && lan->ip.addr().mapped() == e.addr;
               });
}

// ---- The local address to tell a peer

static socket_event_get_local_addr_result local_addr_is(ip4_addr addr, ip4_addr mask) {
    return {.addr = addr.mapped(), .mask = mask.mapped()};
}

static socket_event_get_local_addr_result local_addr_of(const netif* interface) {
    if (!interface)
        return local_addr_is({}, {});
    auto result = local_addr_is(interface->ip.addr(),
                                interface->ip.addr() ? interface->ip.mask() : ip4_addr{});
    result.if_num = interface->index;
    result.if_name = str::to_id8(interface->name);
    return result;
}

address_queries::local_addr_result address_queries::default_local_addr() const {
    return local_addr_is(interfaces_.default_addr(), interfaces_.default_mask());
}

address_queries::local_addr_result address_queries::local_addr_towards(ip4_addr remote) const {
    const route_table::match route = routes_.lookup(remote);
    const netif* routed = route ? interfaces_.at(route->if_num) : nullptr;
    if (!route || (routed && routed->ip.addr()))
        return local_addr_of(routed);
    if (!routed && !remote.is_loopback())
        return local_addr_is(remote, ip4_all_ones);

    const netif* best = nullptr;
    for (const netif* interface : interfaces_.all()) {
        if (!interface->ip.addr() ||
            private_nets.contains(interface->ip.addr()) != private_nets.contains(remote))
            continue;
        best = interface;
        if (best->route_active())
            break;
    }
    return best ? local_addr_of(best) : default_local_addr();
}

address_queries::local_addr_result
address_queries::local_addr_for(const socket_event_get_local_addr& e) const {
    const std::string_view name = interface_name(e.if_name);
    if (const ip4_addr remote = ip4_addr::of(e.remote_addr)) {
        if (name == "*")
            for (const netif* interface : interfaces_.all())
                if (interface->route_active() && interface->ip.addr() == remote)
                    return local_addr_of(interface);
        return local_addr_towards(remote);
    }
    if (!name.empty() && name != "*")
        return local_addr_of(interfaces_.find(name));
    local_addr_result result =
        e.if_num == -1 ? default_local_addr() : local_addr_of(interfaces_.at(e.if_num));
    result.if_num = e.if_num;
    result.unknown = e.if_num < -1 || e.if_num >= interfaces_.count();
    return result;
}

void address_queries::on_get_local_addr(socket_event_get_local_addr& e, serial* asker) {
    local_addr_result result = local_addr_for(e);
    result.addr_type = e.addr_type;
    e.addr = result.addr;
    e.mask = result.mask;
    e.if_unknown = result.unknown;
    stack_.send(serial_ref(asker), result);
}

} // namespace tarv_os

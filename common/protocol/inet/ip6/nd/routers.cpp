#include "common/protocol/inet/ip6/nd/routers.h"

#include "common/protocol/inet/ip6/ip6_addr.h"
#include "common/protocol/inet/ip6/ip6_trace.h"

namespace tarv_os {

constexpr size_t most_routers = 9;
constexpr size_t most_advertised_prefixes = 16;

// ---- Solicitations and advertisements

void routers::link_local_is_ready(nd_clock& now) {
    start_soliciting(now);
    const ip6_link_parameters& p = link_.parameters;
    if (!link_.is_up() || !p.is_router || !addresses_.has_link_local())
        return;
    IP6_TRACE("ip6:ini starting ra on if=%i interval=%i", link_.index,
              p.rtr_advertisment_interval_ms);
    advertise(now);
}

void routers::start_soliciting(nd_clock& now) {
    const ip6_link_parameters& p = link_.parameters;
    if (!link_.is_up() || p.is_router || !addresses_.has_link_local())
        return;
    IP6_TRACE("ip6:ini starting rs on if=%i interval=%i(%i)/%i", link_.index,
              p.rtr_fast_solicit_interval_ms, p.rtr_max_fast_solicits,
              p.rtr_slow_solicit_interval_ms);
    solicitations_ = 0;
    solicit(now);
}

void routers::solicit(nd_clock& now) {
    ++solicitations_;
    last_solicitation_ = now.ms();
    link_.send_nd(ip6_all_routers, {.type = icmp6_type::router_solicitation});
}

void routers::advertise(nd_clock& now) {
    const ip6_link_parameters& p = link_.parameters;
    nd_message message{.type = icmp6_type::router_advertisement,
                       .hop_limit = static_cast<uint8_t>(p.hop_limit),
                       .router_lifetime = static_cast<uint16_t>(p.router_lifetime_sec),
                       .reachable_ms = p.reachable_time_ms,
                       .retrans_ms = p.retrans_time_ms,
                       .mtu = p.link_mtu};
    for (const ip6_route* route : link_.stack.routes().all()) {
        if (route->if_num != link_.index || !(route->flags & ip6_route_flag::own_prefix))
            continue;
        if (message.prefixes.size() == most_advertised_prefixes)
            ip6_trace_failure("ip6_icmp", 1);
        else
            message.prefixes.push_back({route->destination,
                                        static_cast<uint8_t>(route->prefix_length),
                                        true,
                                        route->prefix_length == 64,
                                        {p.preferred_lifetime_sec, p.valid_lifetime_sec}});
    }
    last_advertisement_ = now.ms();
    link_.send_nd(ip6_all_nodes, std::move(message));
}

void routers::step(nd_clock& now) {
    const ip6_link_parameters& p = link_.parameters;
    const bool fast = solicitations_ <= p.rtr_max_fast_solicits + 1;
    if (last_solicitation_ &&
        now.ms() > *last_solicitation_ +
                       (fast ? p.rtr_fast_solicit_interval_ms : p.rtr_slow_solicit_interval_ms))
        solicit(now);
    if (p.is_router && addresses_.has_link_local() &&
        now.ms() > last_advertisement_ + p.rtr_advertisment_interval_ms)
        advertise(now);
}

void routers::on_solicitation(const ip_addr& from, const nd_message& message, nd_clock& now) {
    if (!link_.parameters.is_router)
        return;
    neighbours_.learn(from, message.source_mac, now);
    advertise(now);
}

// ---- Received advertisements

void routers::on_advertisement(const ip_addr& from, const nd_message& message, nd_clock& now) {
    if (!ip6_is_link_local(from))
        return;
    IP6_TRACE("ip6:rcv ..nd %s src=%m mtu=%i", message.str(),
              message.source_mac.value_or(mac_addr{}), message.mtu.value_or(0));
    for (size_t i = 0; i < message.prefixes.size(); ++i)
        IP6_TRACE("ip6:rcv ..nd =%i. %s", i, message.prefixes[i].str());
    neighbours_.learn(from, message.source_mac, now);
    last_solicitation_.reset();
    remember(from, message, now);

    if (keep_route({.gateway = from}, message.router_lifetime, now))
        debug::printf("ip6:rcv router advertisment from %a valid for %i sec", from,
                      message.router_lifetime);
    if (!message.router_lifetime)
        return;
    apply_parameters(message);
    for (const nd_prefix& prefix : message.prefixes)
        apply_prefix(prefix, now);
}

void routers::remember(const ip_addr& router, const nd_message& message, nd_clock& now) {
    known_.remove_if([&](const auto& entry) { return entry->address == router; });
    if (known_.size() == most_routers)
        known_.pop_back();
    known_.push_front(std::make_unique<ip6_re>(router, message, now.uptime()));
}

bool routers::keep_route(ip6_route route, uint32_t lifetime, nd_clock& now) {
    ip6_routes& table = link_.stack.routes();
    route.if_num = link_.index;
    ip6_route* known = table.find(route);
    if (known && !(known->flags & ip6_route_flag::advertised))
        return false; // the route was configured, and stays
    if (!lifetime) {
        table.remove(route);
        return false;
    }
    if (known) {
        known->expiry = now.uptime_after(lifetime);
        return false;
    }
    route.flags = ip6_route_flag::advertised;
    route.expiry = now.uptime_after(lifetime);
    table.add(route);
    return true;
}

void routers::apply_parameters(const nd_message& message) {
    ip6_link_parameters& p = link_.parameters;
    if (message.mtu >= uint32_t{ip6_smallest_mtu} && message.mtu <= uint32_t{ip6_ethernet_mtu})
        p.link_mtu = *message.mtu;
    if (message.hop_limit)
        p.hop_limit = message.hop_limit;
    if (message.reachable_ms)
        p.reachable_time_ms = message.reachable_ms;
    if (message.retrans_ms)
        p.retrans_time_ms = message.retrans_ms;
}

void routers::apply_prefix(const nd_prefix& advertised, nd_clock& now) {
    if (!advertised.length || advertised.length > 128 || ip6_is_link_local(advertised.prefix) ||
        ip_addr_is_multicast(advertised.prefix))
        return;
    if (advertised.autonomous && !addresses_.apply_prefix(advertised, now))
        return;
    if (advertised.on_link)
        keep_route({advertised.prefix, advertised.length}, advertised.lifetimes.valid, now);
}

// ---- Lists

static std::string router_flag_letters(const nd_message& advertisement) {
    return lib_string("%s%s", advertisement.managed ? "M" : "",
                      advertisement.other_configuration ? "O" : "");
}

static std::string prefix_flag_letters(const nd_prefix& prefix) {
    return lib_string("%s%s", prefix.on_link ? "L" : "", prefix.autonomous ? "A" : "");
}

std::string routers::text(nd_clock& now) const {
    std::string lines;
    for (const auto& router : known_) {
        const nd_message& advertisement = router->advertisement;
        lines += lib_string(
            "re recv=%s ago addr=%a hoplim=%i rl=%isec reach=%ims retrans=%ims mtu=%i "
            "prefs=%i flags=%s\r\n",
            nd_duration_text(now.uptime() - router->received), router->address,
            advertisement.hop_limit, advertisement.router_lifetime, advertisement.reachable_ms,
            advertisement.retrans_ms, advertisement.mtu.value_or(0), advertisement.prefixes.size(),
            router_flag_letters(advertisement));
        int number = 0;
        for (const nd_prefix& prefix : advertisement.prefixes)
            lines += lib_string("   =%i %a/%i valid=%isec pref=%isec flags=%s\r\n", number++,
                                prefix.prefix, prefix.length, prefix.lifetimes.valid,
                                prefix.lifetimes.preferred, prefix_flag_letters(prefix));
    }
    return lines;
}

// The first prefix is written to the router's own element.
static void add_prefixes(xml_io& xml, xml_io::index router, const nd_message& advertisement) {
    for (const nd_prefix& prefix : advertisement.prefixes) {
        const bool first = &prefix == advertisement.prefixes.data();
        const xml_io::index element = first ? router : xml.add_tag(router, "pi");
        xml.add_attrib_printf(element, first ? "pi-addr" : "addr", "%a/%i", prefix.prefix,
                              prefix.length);
        xml.add_attrib_unsigned(element, first ? "pi-vl" : "vl", prefix.lifetimes.valid);
        xml.add_attrib_unsigned(element, first ? "pi-pl" : "pl", prefix.lifetimes.preferred);
        xml.add_attrib(element, "flag",
                       (first ? router_flag_letters(advertisement) : "") +
                           prefix_flag_letters(prefix));
    }
}

void routers::add_xml(xml_io& xml, xml_io::index parent, nd_clock& now) const {
    for (const auto& router : known_) {
        const nd_message& advertisement = router->advertisement;
        const xml_io::index element = xml.add_tag(parent, "re");
        xml.add_attrib_printf(element, "addr", "%a", router->address);
        xml.add_attrib_printf(element, "recv", "%s ago",
                              nd_duration_text(now.uptime() - router->received));
        xml.add_attrib_unsigned(element, "hoplim", advertisement.hop_limit);
        xml.add_attrib_unsigned(element, "rl", advertisement.router_lifetime);
        xml.add_attrib_unsigned(element, "reach", advertisement.reachable_ms);
        xml.add_attrib_unsigned(element, "retrans", advertisement.retrans_ms);
        xml.add_attrib_unsigned(element, "mtu", advertisement.mtu.value_or(0));
        add_prefixes(xml, element, advertisement);
    }
}

} // namespace tarv_os

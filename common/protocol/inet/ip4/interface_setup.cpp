#include "common/protocol/inet/ip4/interface_setup.h"

#include "common/os/module.h"
#include "common/protocol/inet/ip4/admin/ip4_mib.h"
#include "common/protocol/inet/ip4/ethernet/ethif.h"

namespace tarv_os {

constexpr ip4_addr multicast_net{0xe0000000};
constexpr char lease_owner[] = "DHCP";

static ip_if_state alarm_state(const ethif& lan) {
    return lan.connected()          ? ip_if_state::connected
           : lan.ip.is_configured() ? ip_if_state::configured
                                    : ip_if_state::none;
}

// ---- Addresses

void interface_setup::set_address(ethif& lan, ip4_addr addr, ip4_addr mask) {
    lan.ip.set(addr, mask);
    s_.routes.add({addr, ip4_all_ones, {}, 0, 0, lan.name});
    s_.routes.add({lan.ip.subnet(), lan.ip.mask(), {}, 0, lan.index, lan.name});
    s_.routes.add({lan.ip.subnet_broadcast(), ip4_all_ones, ip4_all_ones, 0, lan.index, lan.name});
}

void interface_setup::forget_address(ethif& lan) {
    if (!lan.ip.addr())
        return;
    if (lan.ip.addr() == s_.table.default_addr())
        s_.table.forget_default();
    s_.routes.remove(lan.ip.addr(), ip4_all_ones, 0);
    s_.routes.remove(lan.ip.subnet(), lan.ip.mask(), lan.index);
    s_.routes.remove(lan.ip.subnet_broadcast(), ip4_all_ones, lan.index);
    lan.ip.forget();
}

static std::array<ip4_addr, 2> dns_in_order(ip4_addr primary, ip4_addr secondary) {
    return primary ? std::array{primary, secondary} : std::array{secondary, ip4_addr{}};
}

void interface_setup::set_dns(ip4_addr primary, ip4_addr secondary) {
    dns_ = dns_in_order(primary, secondary);
    dns_learned_ = true;
    const char* instance = s_.stack.owner()->instance_name();
    store_ip_variable(instance, "DNS0", dns_[0].str());
    store_ip_variable(instance, "DNS1", dns_[1].str());
}

void interface_setup::add_route_list(int if_num, str::view routes, const char* owner) {
    for (const net_entry& route : read_net_entries(routes))
        s_.routes.add({route.addr, route.mask_or_host(), route.gateway.value_or(ip4_addr{}),
                       static_cast<uint16_t>(if_num), if_num, owner});
}

void interface_setup::del_route_list(int if_num, str::view routes) {
    for (const net_entry& route : read_net_entries(routes))
        s_.routes.remove(route.addr, route.mask_or_host(), if_num);
}

// ---- Ethernet

// Returns false if the new configuration needs a restart.
bool interface_setup::try_reconfigure(ethif& lan, const ethif_config& config) {
    const bool disables_first = lan.index == 1 && config.disabled && !lan.is_disabled();
    return (lan.lease.is_bound() || lan.ip.is(config.addr, config.mask)) && !disables_first &&
           lan.reconfigure(config);
}

// The DNS servers are those of the first interface whose configuration has some, as after a
// restart.
std::array<ip4_addr, 2> interface_setup::configured_dns() const {
    for (const ethif* lan : s_.table.lans())
        if (const ethif_config& line = *s_.config.find_ethif(lan->name);
            !line.host_dhcp && (line.dns || line.dns2))
            return dns_in_order(line.dns, line.dns2);
    return {};
}

void interface_setup::use_configured_dns() {
    const auto [primary, secondary] = configured_dns();
    set_dns(primary, secondary);
    dns_learned_ = false;
}

// Servers learned from a lease or a link stay.
void interface_setup::update_dns(const ethif_config& changed) {
    const bool is_outdated = !dns_learned_ && dns_ != configured_dns();
    if (dns_[0] ? is_outdated : !changed.host_dhcp)
        use_configured_dns();
}

void interface_setup::set_up(ethif& lan, const ethif_config& config) {
    if (config.addr)
        set_address(lan, config.addr, config.mask);
    update_dns(config);
    add_route_list(lan.index, config.rt, lan.name.c_str());
    lan.use_multicast(!config.mcast     ? multicast_mode::off
                      : config.bc_mcast ? multicast_mode::as_broadcast
                                        : multicast_mode::on);
    if (config.mcast)
        s_.routes.add({multicast_net, multicast_net, multicast_net, 0, lan.index, lan.name});
}

bool interface_setup::apply_ethif(const char* name, arguments options) {
    auto* port = modman::find_interface<ethernet_if>(name);
    const int index = s_.table.index_for(name);
    netif* known = s_.table.at(index);
    ethif* lan = as_lan(known);
    if (!port || !index || !ip_config::is_interface_name(name) || known != lan)
        return false;
    const auto [config, changed] = s_.config.update_ethif(name, options);
    if (s_.config.restart_required)
        return false;
    if (!changed)
        return true;

    if (!lan) {
        std::unique_ptr<ethif> made =
            ethif::create(s_.stack, s_.for_interfaces, index, name, *port, config);
        if (!made)
            return false;
        lan = made.get();
        s_.table.put(std::move(made));
        s_.mib.interface_attached(*lan);
    } else if (try_reconfigure(*lan, config)) {
        s_.routes.remove_owned_by(lan->name);
    } else {
        s_.config.restart_required = true;
        return true;
    }
    set_up(*lan, config);
    if (lan->lease.is_bound()) {
        forget_lease(*lan);
        use_lease(*lan);
    } else {
        s_.table.choose_default();
    }
    return true;
}

void interface_setup::if_state(int if_num, bool up) {
    const ethif* lan = as_lan(s_.table.at(if_num));
    if (!lan)
        return;
    if (up && !s_.table.default_addr())
        s_.table.choose_default();
    ip_log& log = s_.for_interfaces.get_log();
    if (lan->is_disabled())
        for (const ip_alarm type :
             {ip_alarm::interface_down, ip_alarm::not_configured, ip_alarm::dhcp_silent})
            log.clear_alarm(if_num, type);
    else if (up)
        log.clear_alarm(if_num, ip_alarm::interface_down, alarm_state(*lan));
    else
        log.raise_alarm(if_num, ip_alarm::interface_down, "Interface down");
}

// ---- Leases

static std::array<ip4_addr, 2> dns_of(const socket_event_if_config& lease) {
    return dns_in_order(ip4_addr::of(lease.dns1), ip4_addr::of(lease.dns2));
}

void interface_setup::forget_lease(ethif& lan) {
    s_.routes.remove_owned_by(lease_owner, lan.index);
    forget_address(lan);
}

void interface_setup::use_lease(ethif& lan) {
    const socket_event_if_config& lease = lan.lease.last();
    if (const ip4_addr addr = ip4_addr::of(lease.addr))
        set_address(lan, addr, ip4_addr::of(lease.mask));
    if (const ip4_addr gateway = ip4_addr::of(lease.gateway))
        s_.routes.add({{}, {}, gateway, 0, lan.index, lease_owner});
    add_route_list(lan.index, lease.routes, lease_owner);
    if (const auto [primary, secondary] = dns_of(lease); primary)
        set_dns(primary, secondary);
    lan.announce();
    s_.table.choose_default();
}

void interface_setup::on_lease(socket_event_if_config& e) {
    ethif* lan = as_lan(s_.table.find(interface_name(e.ifname)));
    if (!lan)
        return;
    const int32_t action = e.action;
    lan->lease.follow(action);
    if (action == e.pending)
        s_.table.choose_default();
    if (action == e.lost || action == e.bound) {
        const ip4_addr before = lan->ip.addr();
        const auto leased_dns = dns_of(lan->lease.last());
        forget_lease(*lan);
        if (action == e.lost ||
            ip4_addr::of(e.addr) != before) // otherwise the lease was only renewed
            s_.layers.tcp->address_removed(before.mapped());
        lan->lease.replace_by(std::move(e));
        if (action == socket_event_if_config::bound)
            use_lease(*lan);
        const bool has_dns = lan->lease.is_bound() && dns_of(lan->lease.last())[0];
        if (dns_ == leased_dns && !has_dns && configured_dns()[0])
            use_configured_dns();
    }
    ip_log& log = s_.for_interfaces.get_log();
    if (action == socket_event_if_config::server_silent)
        log.raise_alarm(lan->index, ip_alarm::dhcp_silent, "DHCP server not responding", {},
                        alarm_state(*lan));
    else
        log.clear_alarm(lan->index, ip_alarm::dhcp_silent);
}

void interface_setup::prefer_leased_gateways() {
    s_.routes.prefer_defaults_of(lease_owner);
}

// ---- Point-to-point links

bool interface_setup::apply_pppif(const char* name, arguments options) {
    const int index = s_.table.index_for(name);
    netif* known = s_.table.at(index);
    ppp_link* link = as_link(known);
    if (!ppp_ || !index || !ip_config::is_interface_name(name) || known != link)
        return false;
    const auto [config, changed, switched] = s_.config.update_pppif(name, options);
    if (s_.config.restart_required)
        return false;
    if (link && !changed) {
        if (switched)
            config.disable ? link->disable() : link->enable();
        return true;
    }
    const bool is_new = !link;
    s_.routes.remove_owned_by(link ? link->name : name);
    if (link)
        s_.table.remove(index);
    std::unique_ptr<ppp_link> made = ppp_->create(index, name, s_.for_interfaces, config);
    if (!made)
        return false;
    const netif& put = s_.table.put(std::move(made));
    if (is_new)
        s_.mib.interface_attached(put);
    return true;
}

void interface_setup::stop_links(uint16_t which) {
    for (int index = s_.table.count(); which <= 1 && --index;)
        if (ppp_link* link = as_link(s_.table.at(index));
            link && (link->type == netif_type::pptp) == (which == 1))
            link->disable();
}

void interface_setup::set_dynamic(int if_num, const link_addresses& learned, const char* owner) {
    if (learned.dns1 || learned.dns2)
        set_dns(learned.dns1, learned.dns2);
    if (learned.local)
        s_.routes.add({learned.local, ip4_all_ones, learned.local, 0, 0, owner});
    if (learned.peer)
        s_.routes.add({learned.peer, ip4_all_ones, {}, 0, if_num, owner});
}

void interface_setup::clr_dynamic(int if_num, const link_addresses& released) {
    const auto& server = released.dns1 ? released.dns1 : released.dns2;
    const bool is_only_server = dns_[0] && dns_[0] == server && !dns_[1];
    if (is_only_server)
        use_configured_dns();
    s_.routes.remove(released.local, ip4_all_ones, 0);
    s_.routes.remove(released.peer, ip4_all_ones, if_num);
}

} // namespace tarv_os

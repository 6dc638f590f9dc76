#include "common/protocol/inet/ip4/admin/ip_config.h"

namespace tarv_os {

const option_table<ip_module_config> ip_module_options{
    {"priority-tos", &ip_module_config::priority_tos},
    {"priority-tos1", &ip_module_config::priority_tos1},
    {"priority-tos2", &ip_module_config::priority_tos2},
    {"rtp-base", &ip_module_config::rtp_base},
    {"rtp-range", &ip_module_config::rtp_range},
    {"udp-nat-base", &ip_module_config::udp_nat_base},
    {"udp-nat-range", &ip_module_config::udp_nat_range},
    {"tcp-prio-keepalive", &ip_module_config::tcp_prio_keepalive},
    {"tcp-prio-missalive", &ip_module_config::tcp_prio_missalive},
    {"tcp-bs-small", &ip_module_config::tcp_bs_small},
    {"tcp-bs-large", &ip_module_config::tcp_bs_large},
    {"trace", &ip_module_config::trace},
    {"udp-trace", &ip_module_config::udp_trace},
    {"tcp-trace", &ip_module_config::tcp_trace},
    {"ppp-trace", &ip_module_config::ppp_trace},
    {"ip-trace", &ip_module_config::ip_trace},
    {"tcp-log", &ip_module_config::tcp_log},
    {"ppp-log", &ip_module_config::ppp_log},
    {"local-nets", &ip_module_config::local_nets, listed_apart},
    {"private-nets", &ip_module_config::private_nets, listed_apart},
};

const option_table<ethif_config> ethif_options{
    {"trace", &ethif_config::trace},
    {"disabled", &ethif_config::disabled},
    {"proxy-arp", &ethif_config::proxy_arp},
    {"check-arp", &ethif_config::check_arp},
    {"bc-mcast", &ethif_config::bc_mcast},
    {"nat-on", &ethif_config::nat_on},
    {"addr", &ethif_config::addr},
    {"mask", &ethif_config::mask},
    {"dns", &ethif_config::dns},
    {"dns2", &ethif_config::dns2},
    {"nat-addr", &ethif_config::nat_addr},
    {"nat-mask", &ethif_config::nat_mask},
    {"vlan-id", &ethif_config::vlan_id},
    {"vlan-prio", &ethif_config::vlan_prio},
    {"vlan-prio2", &ethif_config::vlan_prio2},
    {"vlan-prio3", &ethif_config::vlan_prio3},
    {"mtu", &ethif_config::mtu},
    {"mcast", &ethif_config::mcast, listed_apart},
    {"rt", &ethif_config::rt, listed_apart},
    {"host-if", &ethif_config::host_if},
    {"host-mac", &ethif_config::host_mac},
    {"host-addr", &ethif_config::host_addr},
    {"host-mask", &ethif_config::host_mask},
    {"host-gw", &ethif_config::host_gw},
};

const option_table<route_config> route_options{
    {"net", &route_config::net},         {"mask", &route_config::mask},
    {"gateway", &route_config::gateway}, {"metric", &route_config::metric},
    {"if", &route_config::interface},
};

std::string ethif_config::first_host_value() const {
    return str::copy(host_values.view().substr(0, host_values.view().find(',')), 31);
}

// ---- Finding

const ip_config::ip_ni_config* ip_config::find(str::view name) const {
    for (const ip_ni_config& interface : interfaces_)
        if (str::equal_nocase(interface.name, name))
            return &interface;
    return nullptr;
}

ethif_config* ip_config::find_ethif(str::view name) const {
    const ip_ni_config* found = find(name);
    return found ? found->ethernet.get() : nullptr;
}

pppif_config* ip_config::find_pppif(str::view name) const {
    const ip_ni_config* found = find(name);
    return found ? found->ppp.get() : nullptr;
}

ip_config::ip_ni_config& ip_config::find_or_add(const char* name) {
    const ip_ni_config* found = find(name);
    return found ? interfaces_[found - interfaces_.data()] : interfaces_.emplace_back(name);
}

route_config* ip_config::route(int number) {
    return number >= 0 && number < std::ssize(routes_) ? &routes_[number] : nullptr;
}

const ppp_ports& ip_config::ports() {
    return ports_ ? *ports_ : ports_.emplace();
}

// ---- Updates

ip_config::ethif_update ip_config::update_ethif(const char* name, arguments options) {
    ethif_config given = ethif_options.parse(options);
    if (options.size() >= 3 && str::view(options[0]) == "HOST-DHCP") {
        given.host_dhcp = true;
        given.host_names = options[1];
        given.host_values = options[2];
    }
    auto& kept = find_or_add(name).ethernet;
    const bool changed = !kept || !ethif_options.same(given, *kept);
    if (!kept)
        kept = std::make_unique<ip_ethif_config>();
    given.error = kept->error; // an error found by a form must still be shown
    static_cast<ethif_config&>(*kept) = std::move(given);
    return {*kept, changed};
}

ip_config::pppif_update ip_config::update_pppif(const char* name, arguments options) {
    auto& kept = find_or_add(name).ppp;
    const bool is_new = !kept;
    if (is_new)
        kept = std::make_unique<ip_pppif_config>();
    pppif_config given = read_pppif_config(options, ports());
    given.fetch_passwords(name, is_new);
    const bool changed = is_new || !pppif_options.same(given, *kept, "disable") ||
                         given.local_link.password != kept->local_link.password ||
                         given.remote_link.password != kept->remote_link.password;
    const bool switched = !is_new && given.disable != kept->disable;
    given.error = kept->error;
    static_cast<pppif_config&>(*kept) = std::move(given);
    return {*kept, changed, switched};
}

} // namespace tarv_os

// Creates the interfaces of the IPv4 stack, and sets their addresses and the resulting routes.
#pragma once

#include "common/protocol/inet/core/ip_user.h"
#include "common/protocol/inet/ip4/admin/ip_config.h"
#include "common/protocol/inet/ip4/ppp_factory.h"
#include "common/protocol/inet/ip4/route_table.h"

namespace tarv_os {

class ip4_mib;

class interface_setup {
public:
    struct services {
        serial& stack;
        net_prot& for_interfaces;
        ip_config& config;
        interface_table& table;
        route_table& routes;
        ip_layers& layers;
        ip4_mib& mib;
    };
    interface_setup(services s, ppp_factory* ppp) : s_(s), ppp_(ppp) {}

    // Apply the configuration lines "ethif" and "pppif". False if a line is refused.
    bool apply_ethif(const char* name, arguments options);
    bool apply_pppif(const char* name, arguments options);
    void stop_links(uint16_t which); // stops the links that a MODULE_STOP selects

    void on_lease(socket_event_if_config& e);
    void if_state(int if_num, bool up);
    // A gateway from DHCP replaces the configured ones of its interface.
    void prefer_leased_gateways();

    void set_dynamic(int if_num, const link_addresses& learned, const char* owner);
    void clr_dynamic(int if_num, const link_addresses& released);
    void add_route_list(int if_num, str::view routes, const char* owner);
    void del_route_list(int if_num, str::view routes);

    void set_dns(ip4_addr primary, ip4_addr secondary);
    const std::array<ip4_addr, 2>& dns_servers() const { return dns_; }

private:
    bool try_reconfigure(ethif& lan, const ethif_config& config);
    void set_up(ethif& lan, const ethif_config& config);
    void set_address(ethif& lan, ip4_addr addr, ip4_addr mask);
    void forget_address(ethif& lan);
    std::array<ip4_addr, 2> configured_dns() const;
    void use_configured_dns();
    void update_dns(const ethif_config& changed);
    void forget_lease(ethif& lan);
    void use_lease(ethif& lan);

    services s_;
    ppp_factory* ppp_; // null on a device without PPP
    std::array<ip4_addr, 2> dns_;
    bool dns_learned_ = false; // false if the DNS servers are those of the configuration
};

} // namespace tarv_os

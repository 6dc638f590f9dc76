// The configuration of the IPv4 stack: its own line, and those of its interfaces and static routes.
#pragma once

#include "common/protocol/inet/ip4/admin/net_list.h"
#include "common/protocol/inet/ip4/admin/pppif_config.h"

namespace tarv_os {

struct ip_module_config : option_record {
    text priority_tos, priority_tos1, priority_tos2;
    uint32_t rtp_base = 0, rtp_range = 0, udp_nat_base = 0, udp_nat_range = 0;
    uint32_t tcp_prio_keepalive = 0, tcp_prio_missalive = 0, tcp_bs_small = 0, tcp_bs_large = 0;
    bool trace = false, udp_trace = false, tcp_trace = false, ppp_trace = false, ip_trace = false;
    bool tcp_log = false, ppp_log = false;
    text local_nets, private_nets;
};

struct ethif_config : option_record {
    bool trace = false, disabled = false, proxy_arp = false, check_arp = false, bc_mcast = false;
    ip4_addr addr, mask, dns, dns2;
    bool nat_on = false;
    ip4_addr nat_addr, nat_mask;
    uint32_t vlan_id = 0, vlan_prio = 0, vlan_prio2 = 0, vlan_prio3 = 0;
    uint32_t mtu = 0;
    uint32_t mcast = 1;
    text rt;

    // Settings of host mode (see host_mode.h). A line that begins "HOST-DHCP NAMES VALUES" lists
    // the DHCP clients that the form offers.
    bool host_dhcp = false;
    text host_names, host_values;
    text host_if;
    mac_addr host_mac{};
    ip4_addr host_addr, host_mask, host_gw;

    std::string first_host_value() const;
};

struct route_config : option_record {
    ip4_addr net, mask, gateway;
    uint32_t metric = 8;
    text interface;

    bool is_local() const { return str::equal_nocase(interface, "local"); }
};

extern const option_table<ip_module_config> ip_module_options;
extern const option_table<ethif_config> ethif_options;
extern const option_table<route_config> route_options;

struct ip_ethif_config : ethif_config {
    MEM_CLASS(ip_ethif_config, "ip_ethif_config")
};

struct ip_pppif_config : pppif_config {
    MEM_CLASS(ip_pppif_config, "ip_pppif_config")
};

// References to the records of this class stay valid for the lifetime of the stack.
class ip_config {
public:
    // The configuration of one interface, either Ethernet or PPP.
    struct ip_ni_config {
        std::string name;
        std::unique_ptr<ip_ethif_config> ethernet;
        std::unique_ptr<ip_pppif_config> ppp;
    };

    struct ethif_update {
        const ethif_config& config;
        bool changed;
    };
    struct pppif_update {
        const pppif_config& config;
        bool changed;  // options other than "disable" have changed
        bool switched; // the interface was enabled or disabled
    };

    static bool is_interface_name(str::view name) { return !name.empty() && name.size() <= 7; }
    ethif_update update_ethif(const char* name, arguments options);
    pppif_update update_pppif(const char* name, arguments options);

    const ip_ni_config* find(str::view name) const; // ignores the case of the name
    ethif_config* find_ethif(str::view name) const;
    pppif_config* find_pppif(str::view name) const;
    const std::vector<ip_ni_config>& interfaces() const { return interfaces_; }

    static std::string route_name(int number) { return lib_string("RT%i", number); }
    route_config* route(int number); // null if the number is invalid

    const ppp_ports& ports(); // the ports that existed at the first call

    ip_module_config module;
    bool restart_required = false; // until the restart, further lines are stored but not applied
    bool nat_present = false;

private:
    ip_ni_config& find_or_add(const char* name);

    // Interfaces in the order in which lines first named them.
    std::vector<ip_ni_config> interfaces_;
    std::array<route_config, 4> routes_;
    std::optional<ppp_ports> ports_;
};

} // namespace tarv_os

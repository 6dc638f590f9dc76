// The status of the IPv4 stack as XML. An error in a configuration line is shown only once.
#pragma once

#include "common/protocol/inet/ip4/address_queries.h"
#include "common/protocol/inet/ip4/interface_setup.h"
#include "common/protocol/inet/ip4/output.h"

namespace tarv_os {

struct ip_status {
    std::string route_list() const;
    std::string address_tables() const;
    std::string connection(netif& interface) const;
    std::string link_list(str::view operation) const;
    std::string link_configurations() const;
    // Returns "" if the link has no configuration. `done`: the form may be closed.
    std::string link_info(const char* id, bool done = false) const;
    std::string module_info() const;
    // Returns "" for other interfaces than Ethernet.
    std::string interface_info(const char* id) const;

    ip_config& config;
    const interface_table& interfaces;
    const route_table& routes;
    const interface_setup& setup;
    const address_queries& queries;
    const ip4_output& output;
    const ip_layers& layers;

private:
    std::string route_state(int if_num) const;
    std::string interface_line(netif& interface) const;
};

} // namespace tarv_os

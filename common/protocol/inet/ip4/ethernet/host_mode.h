// The mode of an interface that leads to a second system in the same device, the host. The host
// gets its address by DHCP on another interface, or reports it in the variable "LINUX/IP" "DHCP".
// The stack adds a route to it.
#pragma once

#include "common/os/services.h"
#include "common/os/vars.h"
#include "common/protocol/inet/core/ethernet.h"
#include "common/protocol/inet/ip4/admin/ip_config.h"
#include "common/protocol/inet/ip4/netif.h"

namespace tarv_os {

class host_mode {
public:
    static constexpr context_t address_context = 3;

    // `events` is the interface's serial, which receives the timeout and the changes of the
    // variable.
    host_mode(netif& interface, serial& events, net_prot& stack, ethernet_if& port,
              const ethif_config& config);

    void start_dhcp(); // called one tick later, when the other modules run
    void on_lease(const dhcp_event_result& e);
    void on_address(const vars_notify& e);
    bool matches(const ethif_config& config) const;

    ip4_addr address() const { return addr_ ? addr_ : config_.host_addr; }
    void add_attributes(xml_io& xml, xml_io::index element) const;

private:
    void route_to(ip4_addr address);

    netif& interface_;
    serial& events_;
    net_prot& stack_;
    const ethif_config config_;
    mac_addr mac_{};
    ip4_addr addr_, mask_, gateway_; // the host's current address, mask and gateway
};

} // namespace tarv_os

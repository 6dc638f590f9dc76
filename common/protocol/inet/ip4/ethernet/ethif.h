// An IPv4 interface on an Ethernet port.
#pragma once

#include "common/protocol/inet/ip4/ethernet/arp.h"
#include "common/protocol/inet/ip4/ethernet/host_mode.h"
#include "common/protocol/inet/ip4/ethernet/vlan_settings.h"

namespace tarv_os {

struct ph_event_recv_result;
struct ph_event_link_info;
struct ph_event_restart;
struct ph_event_wlan_arp_req;

class ethif final : public netif, serial, arp::link {
public:
    MEM_CLASS(ethif, "ethif")

    // Null when the driver doesn't let it onto the port.
    static std::unique_ptr<ethif> create(const serial& parent, net_prot& stack, int index,
                                         const char* name, ethernet_if& port,
                                         const ethif_config& config);
    ethif(const serial& parent, net_prot& stack, int index, const char* name, ethernet_if& port,
          const ethif_config& config);

    bool reconfigure(const ethif_config& config); // false: only a restart applies it all

    void transmit(packet datagram, uint8_t priority, ip4_addr next_hop) override;
    bool connected() const override { return !disabled && link_up_.value_or(false); }
    bool route_active() const override { return connected() && configured; }
    void announce() override { arp_.announce(addr); }
    std::optional<mac_addr> probe(ip4_addr address) override { return arp_.resolve_probe(address); }
    void set_multicast(const mac_addr& group, bool receive) override;
    bool is_outside(ip4_addr address) const override;
    ip4_addr offered_address() const override;
    void enable() override { set_enabled(port_enabled_, true); }
    void disable() override { set_enabled(port_enabled_, false); }

    const char* state_text() const override;
    void add_actual_values(xml_io& xml, xml_io::index element) const override;
    std::string address_table_xml() const override { return arp_.table_xml(); }
    std::optional<mib_var> if_entry(uint32_t column) const override;
    std::optional<ip4_addr> next_neighbour(std::optional<ip4_addr> after) const override;
    std::optional<mac_addr> neighbour_mac(ip4_addr address) const override;

private:
    using netif::name;

    // The network whose addresses are translated for the others.
    struct nat_setting {
        bool on;
        ip4_addr net, mask;
        friend bool operator==(const nat_setting&, const nat_setting&) = default;
    };

    bool open(ethernet_if& port, const ethif_config& config);
    void take_switches(const ethif_config& config);
    void set_enabled(bool port, bool protocol);

    void serial_event(serial* sender, event& e) override;
    void serial_timeout(context_t) override;
    void on_frame(ph_event_recv_result& e);
    void on_link_info(ph_event_link_info& e);
    void on_restart(ph_event_restart&);
    void on_wlan_arp_request(ph_event_wlan_arp_req&);
    void on_host_lease(dhcp_event_result& e);
    void on_variable(vars_notify& e);

    void xmit_frame(const mac_addr& dst, uint16_t type, uint8_t priority, packet data) override;
    bool proxy_check(ip4_addr address) const override;
    ip4_addr own_address() const override { return addr; }
    const mac_addr& own_mac() const override { return mac_; }
    void report_mac_change(const std::string& line) override;

    net_prot& stack_;
    ethernet_prot_if* access_ = nullptr;
    mac_addr mac_{};
    arp arp_{*this, *this};
    p_timer host_timer_{*this};
    const nat_setting nat_;
    vlan_settings vlan_;
    std::optional<host_mode> host_;
    std::optional<bool> link_up_; // none until the driver has said
    bool port_enabled_ = true;
    bool protocol_enabled_ = true;
};

} // namespace tarv_os

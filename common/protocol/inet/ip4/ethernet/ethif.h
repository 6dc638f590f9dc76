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

enum class multicast_mode : uint8_t { off, on, as_broadcast };

// The latest report of the DHCP client about the address.
class lan_lease {
public:
    using report = socket_event_if_config;

    bool is_bound() const { return last_.action == report::bound; }
    bool is_awaited() const { return is_awaited_; }
    const report& last() const { return last_; }

    void follow(int32_t action) {
        is_awaited_ = action == report::pending || action == report::server_silent;
    }
    void replace_by(report lease) { last_ = std::move(lease); }

private:
    report last_{.action = report::lost};
    bool is_awaited_ = false;
};

class ethif final : public netif, serial, arp::link {
public:
    MEM_CLASS(ethif, "ethif")

    // Creates an interface. Returns null if the driver refuses access to the port.
    static std::unique_ptr<ethif> create(const serial& parent, net_prot& stack, int index,
                                         const char* name, ethernet_if& port,
                                         const ethif_config& config);
    ethif(const serial& parent, net_prot& stack, int index, const char* name, ethernet_if& port,
          const ethif_config& config);

    bool reconfigure(const ethif_config& config); // false if some changes need a restart
    bool is_disabled() const { return !port_enabled_ || !protocol_enabled_; }

    void transmit(packet datagram, uint8_t priority, ip4_addr next_hop) override;
    bool connected() const override { return !is_disabled() && link_up_.value_or(false); }
    bool route_active() const override { return connected() && ip.is_configured(); }
    int mtu() const override { return mtu_; }
    bool is_outside(ip4_addr address) const override;

    void announce() { arp_.announce(ip.addr()); } // announces the interface's address on the link
    arp& neighbours() { return arp_; }
    const arp& neighbours() const { return arp_; }
    // In host mode, the host's address, which the device also announces by ARP on other interfaces.
    ip4_addr offered_address() const;

    multicast_mode multicast() const { return multicast_; }
    void use_multicast(multicast_mode mode) { multicast_ = mode; }
    void receive_group(const mac_addr& group, bool receive);

    const char* state_text() const override;
    std::optional<mib_var> if_entry(uint32_t column) const override;
    void add_actual_values(xml_io& xml, xml_io::index element) const;

    using netif::name;
    lan_lease lease;

private:
    // The network whose addresses NAT translates.
    struct nat_setting {
        bool on;
        ip4_addr net, mask;
        friend bool operator==(const nat_setting&, const nat_setting&) = default;
    };

    bool open(ethernet_if& port, const ethif_config& config);
    void apply_switches(const ethif_config& config);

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
    ip4_addr own_address() const override { return ip.addr(); }
    const mac_addr& own_mac() const override { return mac_; }
    void report_mac_change(const std::string& line) override;

    net_prot& stack_;
    ethernet_prot_if* access_ = nullptr;
    mac_addr mac_{};
    arp arp_{*this, *this};
    p_timer host_timer_{*this};
    const int mtu_;
    const nat_setting nat_;
    vlan_settings vlan_;
    std::optional<host_mode> host_;
    std::optional<bool> link_up_; // null until the driver reports it
    multicast_mode multicast_ = multicast_mode::off;
    bool port_enabled_ = true;
    bool protocol_enabled_ = true;
};

} // namespace tarv_os

#include "common/protocol/inet/ip4/ethernet/ethif.h"

#include "common/protocol/inet/core/ip_api.h"
#include "common/protocol/inet/core/mib2.h"
#include "common/protocol/inet/core/packet_head.h"
#include "common/voip/ph_event.h"

namespace tarv_os {

constexpr uint32_t smallest_mtu = 576;

static int mtu_of(const ethif_config& config, int otherwise) {
    return config.mtu >= smallest_mtu ? std::min<uint32_t>(config.mtu, ip_max_length) : otherwise;
}

std::unique_ptr<ethif> ethif::create(const serial& parent, net_prot& stack, int index,
                                     const char* name, ethernet_if& port,
                                     const ethif_config& config) {
    auto made = std::make_unique<ethif>(parent, stack, index, name, port, config);
    return made->open(port, config) ? std::move(made) : nullptr;
}

ethif::ethif(const serial& parent, net_prot& stack, int index, const char* name, ethernet_if& port,
             const ethif_config& config)
    : netif(netif_type::lan, index, name), serial(parent, "ETHIF", 0), stack_(stack),
      mtu_(mtu_of(config, netif::mtu())), nat_{config.nat_on, config.nat_addr, config.nat_mask},
      vlan_(port, config) {
    apply_switches(config);
}

bool ethif::open(ethernet_if& port, const ethif_config& config) {
    static constexpr ethernet_if::filter types[] = {
        {ether_type::ip4, 0}, {ether_type::arp, 2}, {ether_type::rarp, 2}};
    access_ = port.create_prot_if(types, *this, "ETHIF-MAC");
    if (!access_)
        return false;
    access_->attach();
    mac_ = access_->get_mac_addr();
    if (config.host_dhcp) {
        serial& events = *this;
        host_.emplace(*this, events, stack_, port, config);
        arp_.answers_any_address = true;
        host_timer_.start(1);
    }
    vlan_.publish(name.c_str(), *this);
    return true;
}

// ---- State

void ethif::apply_switches(const ethif_config& config) {
    trace = config.trace;
    arp_.proxy = config.proxy_arp;
    arp_.checks_mac = config.check_arp;
    protocol_enabled_ = !config.disabled;
}

bool ethif::reconfigure(const ethif_config& config) {
    apply_switches(config);
    if (link_up_)
        stack_.if_state(index, *link_up_);
    return vlan_.matches(config) &&
           nat_ == nat_setting{config.nat_on, config.nat_addr, config.nat_mask} &&
           (host_ ? host_->matches(config) : !config.host_dhcp) && mtu_of(config, mtu_) == mtu_;
}

bool ethif::is_outside(ip4_addr address) const {
    return nat_.on &&
           ((!nat_.net && !nat_.mask) || (address & nat_.mask) != (nat_.net & nat_.mask));
}

ip4_addr ethif::offered_address() const {
    return host_ && kernel::uses_host_address() ? host_->address() : ip4_addr{};
}

// ---- Outgoing frames

void ethif::xmit_frame(const mac_addr& dst, uint16_t type, uint8_t priority, packet data) {
    access_->xmit_frame({dst, mac_, type, vlan_.tag_for(priority)}, std::move(data), priority);
}

void ethif::transmit(packet datagram, uint8_t priority, ip4_addr next_hop) {
    if (is_disabled())
        return;
    if (!next_hop.is_broadcast() && !next_hop.is_multicast())
        return arp_.send_ip(std::move(datagram), next_hop, priority);
    const bool to_all = next_hop.is_broadcast() || multicast_ == multicast_mode::as_broadcast;
    xmit_frame(to_all ? mac_broadcast : next_hop.multicast_mac(), ether_type::ip4, priority,
               std::move(datagram));
}

void ethif::receive_group(const mac_addr& group, bool receive) {
    access_->set_multicast(group, receive);
}

bool ethif::proxy_check(ip4_addr address) const {
    return stack_.reachable_elsewhere(index, address);
}

void ethif::report_mac_change(const std::string& line) {
    stack_.get_log().defer_alarm(index, ip_alarm::mac_changed, line);
}

// ---- Events

void ethif::serial_event(serial*, event& e) {
    dispatch<&ethif::on_frame, &ethif::on_link_info, &ethif::on_restart,
             &ethif::on_wlan_arp_request, &ethif::on_host_lease, &ethif::on_variable>(*this, e);
}

void ethif::serial_timeout(context_t) {
    if (host_)
        host_->start_dhcp();
}

void ethif::on_frame(ph_event_recv_result& e) {
    access_->recv_ready();
    ethernet_header header;
    if (is_disabled() || !take_header(e.data, header))
        return;
    if (header.type == ether_type::ip4)
        stack_.recv(std::move(e.data), index,
                    mac_is_group(header.dst) ? link_cast::group : link_cast::unicast);
    else if (header.type == ether_type::arp)
        arp_.receive(e.data);
}

void ethif::on_link_info(ph_event_link_info& e) {
    port_enabled_ = e.enabled;
    if (std::exchange(link_up_, e.link_up).value_or(false) != e.link_up)
        stack_.if_state(index, e.link_up);
}

void ethif::on_restart(ph_event_restart&) {
    mac_ = access_->get_mac_addr();
    announce();
    if (arp_.proxy)
        arp_.announce(stack_.other_if_value(index));
}

void ethif::on_wlan_arp_request(ph_event_wlan_arp_req&) {
    mac_ = access_->get_mac_addr();
    announce();
}

void ethif::on_host_lease(dhcp_event_result& e) {
    if (host_)
        host_->on_lease(e);
}

void ethif::on_variable(vars_notify& e) {
    if (e.context != host_mode::address_context)
        vlan_.on_change(e);
    else if (host_)
        host_->on_address(e);
}

// ---- Administration

const char* ethif::state_text() const {
    return !port_enabled_       ? "interface disabled"
           : !protocol_enabled_ ? "protocol disabled"
           : !connected()       ? "down"
           : ip.is_configured() ? "up"
           : lease.is_awaited() ? "down (dhcp pending)"
                                : "down (not configured)";
}

void ethif::add_actual_values(xml_io& xml, xml_io::index element) const {
    if (host_)
        host_->add_attributes(xml, element);
    vlan_.add_attributes(xml, xml.add_tag(element, xml.keep(name)));
}

// Returns a column of the MIB's ifEntry (RFC 1213). All counters are 0, because the driver keeps
// none.
std::optional<mib_var> ethif::if_entry(uint32_t column) const {
    constexpr uint32_t ethernet_csmacd = 6, speed = 10'000'000, up = 1, down = 2;
    const mib_var first_columns[] = {mib_integer(index),
                                     {mib_type::octets, octets(name)},
                                     mib_integer(ethernet_csmacd),
                                     mib_integer(mtu_),
                                     {mib_type::gauge, speed},
                                     {mib_type::octets, octets(mac_)},
                                     mib_integer(is_disabled() ? down : up),
                                     mib_integer(connected() ? up : down),
                                     {mib_type::ticks, 0u}};
    constexpr uint32_t out_queue_length = 21, specific = 22;
    if (column <= std::size(first_columns))
        return first_columns[column - 1];
    if (column == specific)
        return mib_var{mib_type::oid, oid_make(0, 0)};
    return mib_var{column == out_queue_length ? mib_type::gauge : mib_type::counter, 0u};
}

} // namespace tarv_os

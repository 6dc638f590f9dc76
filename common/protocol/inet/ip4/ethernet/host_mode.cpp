#include "common/protocol/inet/ip4/ethernet/host_mode.h"

#include "common/lib/crypto/random.h"
#include "common/os/module.h"

namespace tarv_os {

host_mode::host_mode(netif& interface, serial& events, net_prot& stack, ethernet_if& port,
                     const ethif_config& config)
    : interface_(interface), events_(events), stack_(stack), config_(config) {
    random_bytes(mac_);
    mac_[0] = (mac_[0] & ~1) | 2; // a unicast address, administered locally
    if (config.host_mac != mac_addr{})
        mac_ = config.host_mac;
    port.set_mac(mac_);
    if (the_vars)
        the_vars->watch("LINUX/IP", "DHCP", -1, events, address_context);
}

bool host_mode::matches(const ethif_config& config) const {
    const auto what_counts = [](const ethif_config& c) {
        return std::tie(c.host_dhcp, c.host_mac, c.host_addr, c.host_mask, c.host_gw, c.dns, c.dns2,
                        c.host_if, c.host_names, c.host_values);
    };
    return what_counts(config) == what_counts(config_);
}

void host_mode::start_dhcp() {
    const bool chosen = config_.host_if && config_.host_if != "OFF";
    const std::string instance = chosen ? config_.host_if.c_str() : config_.first_host_value();
    auto* dhcp = modman::find_interface<dhcp_client>(instance.c_str());
    if (!dhcp)
        return;
    const dhcp_settings settings{mac_,
                                 config_.host_addr.mapped(),
                                 config_.host_mask.mapped(),
                                 config_.host_gw.mapped(),
                                 config_.dns.mapped(),
                                 config_.dns2.mapped(),
                                 chosen};
    if (serial* client = dhcp->create_client(events_, interface_.name.c_str(), settings))
        events_.send(*client, dhcp_event_bind{});
}

void host_mode::route_to(ip4_addr address) {
    constexpr char owner[] = "HOST"; // not the interface, whose routes end when its line changes
    stack_.clr_dynamic(interface_.index, {.peer = addr_});
    addr_ = address;
    stack_.set_dynamic(interface_.index, {.peer = addr_}, owner);
}

void host_mode::on_lease(const dhcp_event_result& e) {
    interface_.ip.forget();
    interface_.ip.serve_host(true);
    route_to(ip4_addr::of(e.addr));
    if (const ip4_addr mask = ip4_addr::of(e.mask))
        mask_ = mask;
    if (const ip4_addr gateway = ip4_addr::of(e.gateway))
        gateway_ = gateway;
}

void host_mode::on_address(const vars_notify& e) {
    const std::string_view told = e.record ? e.record->str() : "";
    route_to(ip4_addr::parse(told));
    mask_ = told.empty() ? ip4_addr{} : config_.host_mask;
    gateway_ = told.empty() ? ip4_addr{} : config_.host_gw;
    interface_.ip.serve_host(static_cast<bool>(addr_));
}

void host_mode::add_attributes(xml_io& xml, xml_io::index element) const {
    xml.add_attrib_printf(element, "act-host-mac", "%m", mac_);
    for (const auto& [name, value] :
         {std::pair("act-host-addr", addr_), std::pair("act-host-mask", mask_),
          std::pair("act-host-gw", gateway_)})
        if (value)
            xml.add_attrib(element, name, value.str());
}

} // namespace tarv_os

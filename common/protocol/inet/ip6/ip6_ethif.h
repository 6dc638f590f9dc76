// An IPv6 interface on an Ethernet port: a sub-object of the module "ip6".
#pragma once

#include "common/os/config.h"
#include "common/os/modular.h"
#include "common/os/timer.h"
#include "common/protocol/inet/core/ethernet.h"
#include "common/protocol/inet/ip6/nd/icmp6.h"

namespace tarv_os {

struct ph_event_recv_result;
struct ph_event_link_info;
struct ph_event_restart;
struct module_event_config_result;

class ip6_ethif final : public modular_entity, icmp6, serial, config_context {
public:
    MEM_CLASS(ip6_ethif, "ip6_ethif")

    ip6_ethif(modular& owner, arguments args, ip6_api& stack, ethernet_if& port);

    bool cmd(bool is_new, arguments options) override;
    packet path_cmd(serial& requester, arguments words, const char* path) override;

private:
    enum class addressing { automatic, fixed };

    void apply_roles(bool is_new);
    void set_up(nd_clock& now);
    void set_up_fixed(nd_clock& now);

    bool is_up() const override { return link_up_ && !disabled_; }
    const char* if_name() const override { return modular_entity::name(); }
    ip6_netif_type type() const override { return ip6_netif_type::ethernet; }
    void set_multicast(const mac_addr& group, bool receive) override;
    bool xmit(const mac_addr& dst, packet whole) override;
    const mac_addr& mac() const override { return mac_; }

    void serial_event(serial* sender, event& e) override;
    void serial_timeout(context_t) override;
    void on_frame(ph_event_recv_result& e);
    void on_link_info(ph_event_link_info& e);
    void on_restart(ph_event_restart&) {}
    void on_config_result(module_event_config_result&) { config_result(*this); }
    void on_dyn_config(vars_notify& e) { dyn_config(e); }

    packet xml_info(arguments words) override;
    void print_extra(config_lines& lines) override;

    config_choice<addressing> mode_{this, "mode", {{"auto", "Automatic"}, {"static", "Static"}}};
    config_ip gateway_{this, "gw"};
    config_bool router_{this, "router-if"};
    config_bool proxy_{this, "proxy-nd"};
    config_bool multicast_as_broadcast_{this, "bc-mcast"};
    config_bool disabled_{this, "disabled"};
    config_text routes_{this, "rt"};
    config_text addresses_{this, "addr"};
    arguments form_; // fields of the form that is being applied

    p_timer step_timer_{*this};
    ethernet_prot_if* access_ = nullptr;
    mac_addr mac_{};
    bool link_up_ = false;
};

} // namespace tarv_os

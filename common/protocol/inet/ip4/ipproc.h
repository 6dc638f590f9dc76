// The module "ip", the IPv4 stack. It owns the parts of the stack, and passes calls and events to
// them:
//
//     ip NAME 0 LOG SNMP [PPP] /options
//     NAME ethif ETH0 /addr 192.0.2.1 /mask 255.255.255.0
//     NAME rtadd RT0 /gateway 192.0.2.254
#pragma once

#include "common/os/module.h"
#include "common/os/timer.h"
#include "common/protocol/inet/ip4/admin/ip4_mib.h"
#include "common/protocol/inet/ip4/admin/ip_commands.h"
#include "common/protocol/inet/ip4/admin/ip_settings.h"
#include "common/protocol/inet/ip4/icmp.h"
#include "common/protocol/inet/ip4/igmp.h"
#include "common/protocol/inet/ip4/input.h"
#include "common/protocol/inet/ip4/net_socket.h"
#include "common/protocol/inet/ip4/static_routes.h"

namespace tarv_os {

struct tcp_event_out;

class ipproc final : public module_entity, public socket_provider, net_prot, ip_api {
public:
    MEM_CLASS(ipproc, "ip_proc")

    explicit ipproc(arguments start_line);
    bool configure(arguments start_line);

    serial* get_serial() override { return this; }
    bool cmd(arguments words) override;

    socket* create_socket(socket_type type, uint32_t options, serial& user, context_t context,
                          const char* name, bool trace) override;
    serial* create_net_socket(serial& user, context_t context, const char* name, bool) override;
    serial* create_icmp_socket(serial& user, context_t context, const char* name, bool) override;

private:
    void serial_event(serial* sender, event& e) override;
    void serial_timeout(context_t) override;
    void on_segment(tcp_event_out& e);
    void on_close(serial_event_close& e);
    void on_lease(socket_event_if_config& e);
    void interfaces_changed();
    void on_nat_present(socket_event_nat_present& e);
    void on_stop(module_event_stop& e) { setup_.stop_links(e.what); }
    void on_dyn_config(vars_notify& e);

    // ---- For the interfaces
    void recv(packet datagram, int if_num, link_cast cast) override;
    void if_state(int if_num, bool up) override { setup_.if_state(if_num, up); }
    void set_dynamic(int if_num, const link_addresses& learned, const char* owner) override {
        setup_.set_dynamic(if_num, learned, owner);
    }
    void clr_dynamic(int if_num, const link_addresses& released) override {
        setup_.clr_dynamic(if_num, released);
    }
    void add_route_list(int if_num, str::view routes, const char* owner) override {
        setup_.add_route_list(if_num, routes, owner);
    }
    void del_route_list(int if_num, str::view routes) override {
        setup_.del_route_list(if_num, routes);
    }
    std::array<ip4_addr, 2> dns_servers() const override { return setup_.dns_servers(); }
    ip4_addr other_if_value(int except_if) const override {
        return queries_.other_if_value(except_if);
    }
    bool reachable_elsewhere(int if_num, ip4_addr address) const override {
        return queries_.reachable_elsewhere(if_num, address);
    }
    ip_log& get_log() override { return log_; }

    // ---- For the layers
    bool is_ip6() const override { return false; }
    void send(const ip_envelope& envelope, packet data) override {
        output_.send(envelope, std::move(data));
    }
    void join_group(const ip_addr& group, bool join) override;
    std::optional<ip_route_info> rt_info(const ip_addr& dst, route_query) override;
    ip_if_info get_if(std::string_view name, const ip_addr& address) override {
        return queries_.get_if(name, ip4_addr::of(address));
    }
    ip_addr get_dns(bool prefer_secondary) override;
    const char* if_name(int if_num) const override;

    ip_log log_;
    ip_config config_;
    std::unique_ptr<ppp_factory> ppp_; // null on a device without PPP
    interface_table interfaces_;
    route_table routes_{interfaces_};
    ip4_counters counters_;
    address_queries queries_{*this, interfaces_, routes_};
    route_errors errors_{interfaces_, log_};

    ip4_output output_{interfaces_, routes_, errors_, input_, counters_};
    ip4_input input_{interfaces_, routes_, output_, {layers_, icmp_, net_sockets_}, counters_};
    ip4_icmp icmp_{interfaces_, routes_, output_, counters_};
    ip4_groups groups_{interfaces_, output_};
    ip4_net_sockets net_sockets_{*this, interfaces_};
    // The sockets of the layers leave their groups at the end, so groups_ must outlive layers_.
    ip_layers layers_{the_ip4_layers, *this, *this};

    ip4_mib mib_;
    interface_setup setup_{{*this, *this, config_, interfaces_, routes_, layers_, mib_},
                           ppp_.get()};
    static_routes static_routes_{config_, interfaces_, routes_, log_};
    ip_settings settings_{*this, config_, output_, queries_, layers_, ppp_.get()};
    ip_commands commands_{*this,
                          {config_, interfaces_, routes_, setup_, queries_, output_, layers_}};
    p_timer second_timer_{*this};
};

} // namespace tarv_os

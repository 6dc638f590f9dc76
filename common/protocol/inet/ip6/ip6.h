// The module "ip6", the IPv6 stack. It owns the parts of the stack, and passes calls and events to
// them:
//
//     ip6 NAME 0 [LOG] /options
//     NAME ethif ETH0 /mode static /addr 2001:db8::5/64 /gw 2001:db8::1
#pragma once

#include "common/os/config.h"
#include "common/os/modular.h"
#include "common/os/timer.h"
#include "common/protocol/inet/core/ip_log.h"
#include "common/protocol/inet/ip6/icmp_socket.h"
#include "common/protocol/inet/ip6/ip6_localif.h"
#include "common/protocol/inet/ip6/ip6_path.h"

namespace tarv_os {

struct tcp_event_out;
class ip6;

// The socket provider that users of the stack find. It passes their events on to the module.
class ip6_socket_provider final : public socket_provider {
public:
    ip6_socket_provider(ip6& module, ip_layers& layers, icmp_layer& icmp, ip6_api& stack);

    socket* create_socket(socket_type type, uint32_t options, serial& user, context_t context,
                          const char* name, bool trace) override;
    serial* create_icmp_socket(serial& user, context_t context, const char* name,
                               bool trace) override;

private:
    void serial_event(serial* sender, event& e) override;

    ip6& module_;
    ip_layers& layers_;
    icmp_layer& icmp_;
    ip6_api& stack_;
};

class ip6 final : public modular, ip_api, config_context {
public:
    explicit ip6(arguments start_line);
    ~ip6() override;

    bool configure(bool is_new, arguments options) override;
    void* get_interface(interface_id id) override { return provider_.get_interface(id); }
    std::unique_ptr<modular_entity> create_ethif(arguments args);

private:
    enum : context_t { expiry_timer, log_timer };

    void module_event(serial* sender, event& e) override;
    void serial_close(const serial_event_close& e) override;
    void serial_timeout(context_t context) override;
    void on_segment(tcp_event_out& e, serial*);
    void on_get_local_addr(socket_event_get_local_addr& e, serial* asker);
    void on_config_result(module_event_config_result&, serial*) { config_result(*this); }
    void on_dyn_config(vars_notify& e, serial*) { dyn_config(e); }

    packet xml_cmd(serial& requester, arguments words, const char* path, const ip_addr&) override;
    packet xml_info(arguments words) override;

    bool is_ip6() const override { return true; }
    void send(const ip_envelope& envelope, packet data) override;
    std::optional<ip_route_info> rt_info(const ip_addr& dst, route_query wanted) override {
        return path_.rt_info(dst, wanted);
    }
    const char* if_name(int if_num) const override;
    ip_log& get_log() override { return log_; }

    ip_log log_;
    std::unique_ptr<icmp_layer> icmp_ = std::make_unique<icmp_layer>();
    ip6_path path_{layers_, *icmp_};
    ip_layers layers_{{}, *this, *this};
    ip6_socket_provider provider_{*this, layers_, *icmp_, path_};
    std::unique_ptr<ip6_localif> loopback_;
    p_timer expiry_timer_{*this, expiry_timer};
    p_timer log_timer_{*this, log_timer};
};

} // namespace tarv_os

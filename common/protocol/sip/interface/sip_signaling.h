// A SIP interface that the call layer has configured.
#pragma once

#include "common/lib/list.h"
#include "common/protocol/sip/interface/sip_failover.h"
#include "common/protocol/sip/interface/sip_hosts.h"
#include "common/protocol/sip/interface/sip_interface_addresses.h"
#include "common/protocol/sip/interface/sip_interface_calls.h"
#include "common/protocol/sip/interface/sip_interface_config.h"
#include "common/protocol/sip/interface/sip_interface_lifecycle.h"
#include "common/protocol/sip/interface/sip_interface_requests.h"
#include "common/protocol/sip/interface/sip_keepalive.h"
#include "common/protocol/sip/interface/sip_server_subscriptions.h"
#include "common/protocol/sip/provider/sip_dns.h"
#include "common/protocol/sip/provider/sip_port.h"
#include "common/voip/ras_event.h"
#include "common/voip/signaling.h"

namespace tarv_os {

// Creates a From header for a new dialog: "<aor>;tag=..." with a new tag. Adds the endpoint id, if
// there is one.
std::string sip_own_from(str::view aor, str::view endpoint_id);

// One interface of the call layer: a gateway to a peer, a registrar for phones, or a registration
// at a server. The provider owns it until the call layer closes it. Its calls and call objects end
// with it.
class sip_signaling final : public signaling,
                            public list_element, // links the interface into the list of its port
                            public sip_dns_asker {
public:
    MEM_CLASS(sip_signaling, "sip_signaling")

    sip_signaling(sip_provider& provider, const signaling_config& given);
    ~sip_signaling() override;

    // ---- For the call layer and the provider

    voip_protocol get_prot() override { return voip_protocol::sip; }
    call* create_call(serial& user, context_t context, uint32_t call_flags, const char* name,
                      bool trace) override;
    std::unique_ptr<facility_entity> create_facility_entity(serial& user, context_t context,
                                                            uint16_t level, const char* name,
                                                            bool trace) override;
    void serial_event(serial* sender, event& e) override;
    void serial_timeout(context_t timer) override;

    void reuse(const signaling_config& wanted); // applies the options of a new user
    void set_options(uint64_t options) { config_.options = options; }
    void set_local_domain(const char* domain) { config_.local_domain = domain; }
    void set_proxy(const std::array<str::view, 4>& names);
    void set_stun_server(str::view name);
    void set_user_agent(const text& product);
    const text& user_agent() const;
    void set_reg_ttl(uint32_t seconds);
    void set_gk_cert(const text& certificate_name);
    void update(); // call this when trace switches have changed

    bool has(sip_option option) const { return config.has(option); }
    // Null until the interface has started.
    sip_port* port() const { return static_cast<sip_port*>(requests.transport); }
    // Searches all calls on the port.
    sip_call* find_call_by_call_id(const sip_dialog_key& dialog) const;

    void dns_result(const dns_event_query_result& answer,
                    const sip_dns_query_context& query) override {
        hosts.dns_result(answer, query);
    }

    trace_switch note; // enabled by "/dbg-trace"
    sip_provider& provider;
    const sip_interface_config& config = config_;

private:
    // Contexts of timers. Timers of subscriptions arrive here, too, so these values must differ
    // from the numbers of subscriptions.
    enum timer_id : context_t {
        proxy_check_timer_id = ~context_t{3},
        life_timer_id,
        hosts_timer_id,
        nat_timer_id,
    };

    sip_interface_config config_;

public:
    // ---- Parts. Scripts see their timers, which are created in this order.

    sip_interface_addresses addresses{*this};
    sip_interface_requests requests{*this};
    sip_proxy_check proxy_check{*this, proxy_check_timer_id};
    sip_interface_lifecycle lifecycle{*this, life_timer_id};
    sip_hosts hosts{*this, hosts_timer_id};
    sip_nat_keepalive nat_keepalive{*this, nat_timer_id};
    sip_failover registrations{*this};
    sip_server_subscriptions subscriptions{*this};
    sip_interface_calls calls{*this};

private:
    void on_close(serial_event_close& e, serial*);
    void on_start(ras_event_start&, serial* sender) { lifecycle.on_start(sender); }
    void on_stop(ras_event_stop&, serial* sender) { lifecycle.on_stop(sender); }
    void on_unregister(ras_event_unregister&, serial* sender) { lifecycle.on_unregister(sender); }
    void on_registration_up(ras_event_registration_up& up, serial* sender);
    void on_registration_down(ras_event_registration_down& down, serial* sender);
    void on_update_key(ras_event_update_key& e, serial*);
    void on_own_data(ras_event_tarvelonics_data& e, serial*);
};

} // namespace tarv_os

// One configured interface of the call layer.
#pragma once

#include "common/lib/list.h"
#include "common/protocol/sip/interface/sip_failover.h"
#include "common/protocol/sip/interface/sip_hosts.h"
#include "common/protocol/sip/interface/sip_interface_calls.h"
#include "common/protocol/sip/interface/sip_interface_config.h"
#include "common/protocol/sip/interface/sip_interface_life.h"
#include "common/protocol/sip/interface/sip_keepalive.h"
#include "common/protocol/sip/interface/sip_server_subscriptions.h"
#include "common/protocol/sip/provider/sip_dns.h"
#include "common/protocol/sip/provider/sip_port.h"
#include "common/protocol/sip/transaction/sip_transaction_user.h"
#include "common/protocol/sip/transport/sip_debug.h"
#include "common/voip/ras_event.h"
#include "common/voip/signaling.h"

namespace tarv_os {

// The From of a new dialog: "<aor>;tag=..." with a fresh tag, and the endpoint id if there is one.
std::string sip_own_from(str::view aor, str::view endpoint_id);

// A gateway to a peer, the listening side of a registrar, or a registration at a server. Its
// provider owns it until the call layer closes it; its calls and call objects end with it.
//
//     sip_signaling.cpp           its events, calls and own addresses
//     sip_signaling_requests.cpp  its transactions
class sip_signaling final : public signaling,
                            public sip_transaction_user,
                            public sip_dns_asker,
                            public sip_debug {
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

    bool compare_config(const signaling_config& wanted) const;
    void reuse(const signaling_config& wanted); // for a new user, with new options
    void set_options(uint64_t options) { config_.options = options; }
    void set_local_domain(const char* domain) { config_.local_domain = domain; }
    void set_proxy(const std::array<str::view, 4>& names);
    void set_stun_server(str::view name);
    void set_user_agent(const text& product);
    void set_reg_ttl(uint32_t seconds);
    void set_gk_cert(const text& certificate_name);
    void update(); // the provider's trace switches have changed

    // ---- What it is

    bool has(sip_option option) const { return config.has(option); }
    bool registers() const { return config.registers(); }
    bool reg_up() const { return registrations.up(); }
    sip_reg* current_reg() const { return registrations.current(); }

    // ---- Its addresses

    sip_port* port() const { return static_cast<sip_port*>(transport); } // null before its start
    // Where its requests go. A gateway takes requests from there too, under the configured mask.
    const sip_socket_addr& server() const { return server_; }
    void use_server(const sip_socket_addr& server) { server_ = server; }
    std::string local_uri();

    ip_addr get_local_addr() override { return find_local_addr(server_.addr); }
    const ip_addr& find_local_addr(const ip_addr& towards); // asks the IP stack until it is known
    const ip_addr& known_local_addr() const { return local_addr_; }
    void set_local_addr(const ip_addr& addr) { local_addr_ = addr; }
    std::string get_local_addr_text() override;
    uint16_t get_local_port() override;
    std::string get_user_agent() override { return config.user_agent.c_str(); }

    // ---- Calls

    sip_call* find_call_by_call_id(const sip_dialog_key& dialog) const; // among all of its port

    void dns_result(const dns_event_query_result& answer,
                    const sip_dns_query_context& query) override {
        hosts.dns_result(answer, query);
    }

    // ---- Its transactions

    void recv_options(sip_tas& tas, SIPMessage& request) override;
    void recv_notify(sip_tas& tas, SIPMessage& notify) override; // service/sip_server_notify.cpp
    void recv_response(sip_tac& tac, SIPMessage& response) override;
    void recv_timeout(sip_transaction& transaction, SIPMessage& request, bool proceeding) override;
    sip_tac& send_options(const sip_destination& to, const SIP_Body& body);
    // Sends a request again with credentials, once. False: the challenge is its final response.
    bool answer_challenge(sip_tac& tac, const SIPMessage& response, str::view uri);
    uint32_t next_cseq() { return cseq_++; }

    sip_provider& provider;
    const sip_interface_config& config = config_;

private:
    // Apart from the numbers of subscriptions, whose timers come here too.
    enum timer_id : context_t {
        proxy_check_timer_id = ~context_t{3},
        life_timer_id,
        hosts_timer_id,
        nat_timer_id,
    };

    uint32_t cseq_ = 0;
    sip_auth_data auth_; // for its own requests
    sip_interface_config config_;
    sip_socket_addr server_;
    ip_addr local_addr_; // unspecified until it is known

public:
    // ---- Its parts. Scripts see their timers, which are made in this order.

    sip_proxy_check proxy_check{*this, hosts, proxy_check_timer_id};
    sip_interface_life life{
        *this, {hosts, registrations, proxy_check, subscriptions}, life_timer_id};
    sip_hosts hosts{*this, life, hosts_timer_id};
    sip_nat_keepalive nat_keepalive{*this, nat_timer_id};
    sip_failover registrations{*this, {hosts, life, nat_keepalive}};
    sip_server_subscriptions subscriptions{*this, life};
    sip_interface_calls calls{*this};

private:
    void on_close(serial_event_close& e, serial*);
    void on_start(ras_event_start&, serial* sender) { life.on_start(sender); }
    void on_stop(ras_event_stop&, serial* sender) { life.on_stop(sender); }
    void on_unregister(ras_event_unregister&, serial* sender) { life.on_unregister(sender); }
    void on_registration_up(ras_event_registration_up& up, serial* sender);
    void on_registration_down(ras_event_registration_down& down, serial* sender);
    void on_update_key(ras_event_update_key& e, serial*);

    void on_own_data(ras_event_tarvelonics_data& e, serial*);

    // What becomes of requests that calls have asked for.
    void on_forwarding_result(const sip_transaction& service, bool accepted); // service/
    void on_refer_response(sip_tac& refer, const SIPMessage& response);       // call/sip_soft_key
};

} // namespace tarv_os

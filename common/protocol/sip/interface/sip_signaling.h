// One configured interface of the call layer.
#pragma once

#include "common/protocol/sip/interface/sip_interface_config.h"
#include "common/protocol/sip/provider/sip_host.h"
#include "common/protocol/sip/provider/sip_port.h"
#include "common/protocol/sip/transaction/sip_transaction_user.h"
#include "common/protocol/sip/transport/sip_debug.h"
#include "common/voip/ras_event.h"
#include "common/voip/signaling.h"

namespace tarv_os {

struct fty_event_cisco_remotecc_request;
struct fty_event_mwi_interrogate;
struct sip_dns_query_context;

// The places of calls and call objects in lists.
struct sip_owned_by_interface : list_element {};
struct sip_listening : list_element {};

// The From of a new dialog: "<aor>;tag=..." with a fresh tag, and the endpoint id if there is one.
std::string sip_own_from(str::view aor, str::view endpoint_id);

// A gateway to a peer, the listening side of a registrar, or a registration at a server. Its
// provider owns it until the call layer closes it; its calls and call objects end with it.
//
//     sip_signaling.cpp            configuration, events, calls, its own addresses
//     sip_signaling_start.cpp      the steps of its start, and its stop
//     sip_signaling_dns.cpp        the addresses of its proxies and its STUN server
//     sip_signaling_failover.cpp   its two registrations, and which of them it uses
//     sip_signaling_requests.cpp   OPTIONS, keep-alives, and the responses to all its requests
//     sip_signaling_subscribe.cpp  its subscriptions
//     sip_signaling_notify.cpp     what they bring
class sip_signaling final : public signaling, public sip_transaction_user, public sip_debug {
public:
    MEM_CLASS(sip_signaling, "sip_signaling")

    sip_signaling(sip& provider, const signaling_config& given);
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
    void update();               // the provider's trace switches have changed
    void cancel_registrations(); // the device is about to restart
    void dns_result(const dns_event_query_result& answer, const sip_dns_query_context& query);

    // ---- What it is

    bool has(sip_option option) const { return config.has(option); }
    bool registers() const { return config.registers(); }
    unsigned init_state() const { return static_cast<unsigned>(start_state_); }
    uint32_t init_remaining(); // seconds of the start timer; 0 when it does not run
    bool reg_up() const { return reg_up_; }
    bool stop_postponed() const { return stop_postponed_; } // it waits for its subscriptions to end
    sip_reg* primary_reg() const { return primary_.get(); }
    sip_reg* secondary_reg() const { return secondary_.get(); }
    sip_reg* current_reg() const; // the active one, else the primary, else null
    bool registered_at_same_make() const;
    std::string active_aor() const;
    std::string local_uri();
    bool is_own_uri(std::string_view uri) const;

    sip_port* port() const { return static_cast<sip_port*>(transport); } // null before its start
    ip_addr get_local_addr() override; // asks the IP stack the first time that it is needed
    std::string get_local_addr_text() override;
    void set_local_addr(const ip_addr& addr) { local_addr_ = addr; }
    uint16_t get_local_port() override;
    std::string get_user_agent() override { return config.user_agent.c_str(); }

    // The first address of each of the four proxy hosts that has one.
    std::vector<sip_socket_addr> proxy_addresses() const;

    // ---- Calls

    sip_call* find_call_by_call_id(const sip_dialog_key& dialog) const; // among all of its port
    void lock_registration();                                           // a call has begun or ended
    void signaling_timeout(sip_method method);
    void connection_lost(tsip_conn_ref connection);
    void publish_routing(sip_call& control_call, const sig_party* target);
    void cisco_remotecc_softkeyevent(sip_call* call, const fty_event_cisco_remotecc_request& key);
    sip_call_user& internal_listener() { return *internal_listener_; }

    // ---- Outbound subscriptions

    sip_subscription* subscribe_for_event(sip_event_package package, bool eventlist,
                                          sip_call& control_call);
    bool subscribe_for_message_summary(const fty_event_mwi_interrogate& request,
                                       sip_call& control_call);
    sip_subscription* find_subscription(std::string_view call_id, std::string_view tag) const;
    // It is deleted at once, or when the server has heard of its end.
    void end_subscription(sip_subscription& subscription);
    void recv_notify(sip_tas& tas, SIPMessage& notify) override;
    // Tell the call layer of waiting messages. The sender of an unasked NOTIFY may be null.
    void recv_message_summary(sip_subscription& subscription, text body);
    void recv_message_summary(sip_client* sender, str::view body, const SIPMessage& notify);

    // ---- Its other transactions

    void recv_options(sip_tas& tas, SIPMessage& request) override;
    void recv_response(sip_tac& tac, SIPMessage& response) override;
    void recv_timeout(sip_transaction& transaction, SIPMessage& request, bool proceeding) override;
    uint32_t next_cseq() { return cseq_++; }

    sip& provider;
    const sip_interface_config& config = config_;
    sip_auth_data auth; // for its own requests

    std::array<sip_host, 4> proxy_hosts; // the proxy and its alternatives
    sip_host stun_host;
    sip_socket_addr server; // where its requests go
    ip_addr proxy_addr;     // from where it takes requests, under the configured mask

    owning_list<sip_call, sip_owned_by_interface> calls;
    owning_list<sip_call_user, sip_owned_by_interface> call_users;
    list<sip_call_user, sip_listening> listeners;
    unsigned busy_count = 0;     // of its calls that are bound to an endpoint, control calls aside
    bool call_dns_alarm = false; // a lookup for one of its calls has found no name server
    owning_list<sip_subscription> subscriptions;
    owning_list<sip_subscription> terminated_subscriptions; // their last SUBSCRIBE is under way

private:
    enum class start_state : uint8_t { idle, binding, resolving, mapping, started = 5 };
    enum class stop_kind : uint8_t { none, stop, unregister, confirmed };
    enum class outcome : uint8_t { success, failure };
    // Apart from the numbers of subscriptions, whose timers come here too.
    enum timer_id : context_t {
        options_timer_id = ~context_t{3},
        init_timer_id,
        dns_timer_id,
        nat_timer_id,
    };
    static constexpr unsigned stun_index = 4; // among the hosts, behind the proxies
    static constexpr uint32_t dns_check_ticks = 10 * ticks_per_second;
    static constexpr uint32_t resubscribe_ticks = 2 * ticks_per_second;

    // The DNS queries for one host. Answers to an earlier lookup no longer count.
    struct lookup {
        unsigned number = 0;
        unsigned open_queries = 0;
    };

    // Construction
    void set_default_proxy();

    // Start and stop
    void on_start(ras_event_start&, serial* sender);
    void on_stop(ras_event_stop&, serial*);
    void on_unregister(ras_event_unregister&, serial*);
    void on_close(serial_event_close& e, serial*);
    void start();
    void get_transport();
    bool await_transport();
    bool await_addresses();
    bool await_mapping();
    void ask_stun_server();
    void complete_start();
    void fail_start(const char* reason, const char* detail);
    void stop(stop_kind kind);
    bool stopped() const { return stop_ != stop_kind::none; }
    void confirm_unregister();

    // Registrations
    void on_registration_up(ras_event_registration_up& up, serial* sender);
    void on_registration_down(ras_event_registration_down& down, serial* sender);
    void on_update_key(ras_event_update_key& e, serial*);
    std::vector<sip_reg*> registrations() const;
    sip_reg* own_reg(const serial* candidate) const;
    std::pair<const sip_host*, sip_socket_addr> server_for(const sip_reg& reg) const;
    void initialize(sip_reg& reg);
    bool servers_have_moved() const;
    bool must_move(const sip_reg& reg) const;
    void follow_servers();
    bool calls_hold_secondary() const;
    void activate(sip_reg& reg);
    void pass_down(ras_event_registration_down& down);
    void fail_over(const sip_reg& failed);
    void take_addresses(const sip_reg& reg);
    void log_registration(const char* what, const sip_socket_addr& local, str::view reason = {});
    packet alarm_xml(str::view message) const;
    const text& server_domain() const; // without a configured one, that of its registration

    // Hosts
    sip_host& host_at(unsigned index);
    uint16_t default_port_of(unsigned index) const;
    void set_host(unsigned index, str::view configured);
    void look_up_hosts();
    void refresh_hosts();
    void query_dns(unsigned index);
    void send_query(sip_dns_query_context query);
    void on_host_found(unsigned index, const sip_srv_targets& found);
    void on_lookup_failed(unsigned index, str::view host_name, tarv_os::dns_result result);
    void use_addresses();
    void take_proxy_address();

    // Its own requests
    void on_own_data(ras_event_tarvelonics_data& e, serial*);
    sip_tac& send_options(const sip_destination& to, const SIP_Body& body);
    void start_options_timer();
    void send_options_keepalives();
    void on_keepalive_result(sip_transaction& options_request, outcome result);
    void keep_nat_open(bool needed);
    void start_nat_timer();
    void on_service_result(sip_transaction& service, outcome result);
    void on_refer_response(sip_tac& refer, const SIPMessage& response);

    // Parts of the handlers above that concern subscriptions. False for another timer.
    void recv_subscribe_response(sip_tac& tac, SIPMessage& response);
    void recv_subscribe_timeout(sip_transaction& transaction, SIPMessage& request);
    bool on_subscription_timer(context_t timer);
    void follow_subscription_state(sip_subscription& subscription, const SIPMessage& notify);
    void delete_subscription(sip_subscription& subscription);
    void resume_stop(); // a subscription has ended, for which a stop may have waited
    // Sends a request again with credentials, once. False: the challenge is its final response.
    bool answer_challenge(sip_tac& tac, const SIPMessage& response, str::view uri);

    std::unique_ptr<sip_call_user> internal_listener_;
    std::unique_ptr<sip_reg> primary_, secondary_;
    sip_reg* active_ = nullptr; // null before the first has come up
    bool reg_up_ = false;
    text diversion_; // the server's text, as the call layer knows it
    uint32_t cseq_ = 0;

    sip_interface_config config_;
    ip_addr local_addr_; // unspecified until it is known

    start_state start_state_ = start_state::idle;
    unsigned mapping_polls_ = 0;
    stop_kind stop_ = stop_kind::none;
    bool stop_postponed_ = false;

    std::array<lookup, stun_index + 1> lookups_;
    bool refreshes_hosts_ = false; // the DNS timer runs
    bool dns_alarm_ = false;
    std::vector<serial_ptr<sip_transaction>> keepalives_; // the OPTIONS that are unanswered
    bool keeps_nat_open_ = false;

    sys_timer options_timer_{*this, options_timer_id};
    sys_timer init_timer_{*this, init_timer_id};
    sys_timer dns_timer_{*this, dns_timer_id};
    sys_timer nat_timer_{*this, nat_timer_id};
};

} // namespace tarv_os

// A running SIP module.
#pragma once

#include "common/lib/list.h"
#include "common/protocol/sip/provider/sip_dns.h"
#include "common/protocol/sip/provider/sip_nat_discovery.h"
#include "common/protocol/sip/provider/sip_start_line.h"
#include "common/protocol/sip/sip_forward.h"
#include "common/protocol/sip/transport/sip_debug.h"
#include "common/protocol/sip/transport/sip_transport.h"
#include "common/voip/signaling.h"

#include <list>
#include <unordered_map>

namespace tarv_os {

class sip_commands;

// A call has ended: sent by the call to its provider.
struct private_event_delete {
    static constexpr event_type type{0x2101};
    uint32_t call_number = 0;
};

// One line for the log provider.
struct sip_log_entry {
    const char* category = ""; // "EP" for own registrations, "GK" for those of peers
    std::string event;
    str::view domain;
    sip_socket_addr addr;
    packet aliases;
    str::view reason;
};

// Owns the ports, interfaces and registrars of one instance, and what they share.
//
//     provider/sip_provider_services.cpp  addresses, nonce, causes and the log
//     module/sip_provider.cpp             its life, its objects, what the call layer asks of it
class sip final : public module_entity, public voip_provider, public sip_stack, public sip_debug {
public:
    MEM_CLASS(sip, "sip")

    explicit sip(arguments start_line);
    ~sip() override;
    bool configure(arguments start_line);

    serial* get_serial() override { return this; }
    void serial_event(serial* sender, event& e) override;

    // ---- For the call layer

    voip_protocol get_protocol() override;
    signaling* create_voip_signaling(const signaling_config& config) override;
    serial* create_gatekeeper(const char* domain, serial& user, context_t context,
                              const char* second_id) override;
    void set_proxy(signaling& of, const char* proxy, const char* alt1, const char* alt2,
                   const char* alt3) override;
    void set_stun_server(signaling& of, const char* server) override;
    void set_local_domain(signaling& of, const char* domain) override;
    void set_user_agent(signaling& of, const char* product) override;
    void set_reg_ttl(signaling& of, uint32_t seconds) override;
    void set_voip_options(signaling& of, uint64_t options) override;
    void set_peer_name(signaling& of, const char* certificate_name) override;
    octets protect_password(const char* password) override;
    bool check_private_addr(const ip_addr& addr) override;
    bool check_local_addr(const ip_addr& addr) override;

    // ---- For its transports

    serial& stack_serial() override { return *this; }
    const char* stack_name() const override { return instance_name(); }
    const sip_transport_settings& transport_settings() const override { return settings; }
    text default_tls_name() const override { return local_domain; }
    std::string host_alias(std::string_view name) const override;
    void retire_transport(sip_transport& closing) override;
    void delete_transport(sip_transport& closed) override;

    // ---- Its objects

    // The one on that local port, else a new one; port 0 always gets a new one.
    sip_port& get_port(const sip_transport_config& config);
    const owning_list<sip_port>& ports() const { return ports_; }

    // Each gives null for what isn't a living object of this provider.
    sip_signaling* find_signaling(const serial* candidate) const;
    sip_call* find_call(uint32_t call_number) const;
    void add_call(uint32_t call_number, sip_call& made) { calls_by_number_[call_number] = &made; }
    void remove_call(uint32_t call_number) { calls_by_number_.erase(call_number); }

    // ---- Questions to the IP stack: scripts see each, so ask them last and once

    struct local_address {
        ip_addr addr, mask;
    };
    local_address get_local_addr(const ip_addr& towards);
    bool is_local_addr(const ip_addr& addr) override;
    bool is_outside_local_net(const ip_addr& destination);

    // ---- Services

    sip_dns& dns() { return dns_; }
    const char* srv_prefix() const; // of the names that lead to SIP servers
    sip_nat_discovery& nat() { return *nat_; }

    const std::string& nonce() const { return nonce_; }
    void refresh_nonce(); // when it is due

    unsigned map_q931_to_sip(uint8_t cause) const;

    void log_line(const sip_log_entry& entry); // with "/log"

    sip_protocol protocol() const { return protocol_; }
    const char* transport_name() const { return sip_transport_name(protocol_); }
    uint16_t default_port() const { return sip_default_port(protocol_); }
    bool is_tls() const { return protocol_ == sip_protocol::tls; }
    const sip_start_line& start_line() const { return start_line_; } // the last one
    bool stopped() const { return stopped_; } // the device is about to restart

    sip_settings settings;
    text local_domain;

private:
    using child_list = std::list<std::unique_ptr<serial>>;

    sip(const char* name, sip_start_line line);
    void find_providers(const sip_start_line& line);
    void update(sip_start_line line);
    using module_entity::update;

    template <class Child>
    Child& adopt(std::unique_ptr<Child> child);
    sip_signaling* reusable_signaling(const signaling_config& config) const;

    void on_close(serial_event_close& e, serial* sender);
    void on_delete(private_event_delete& e, serial* sender);
    void on_stop(module_event_stop& e, serial* sender);
    void on_dns_result(dns_event_query_result& e, serial*) { dns_.on_result(e); }
    void on_nat_type(stun_event_discovery_result& e, serial*) { nat_->on_result(e); }

    void on_command(module_event_cmd& e, serial* sender);
    void on_config_result(module_event_config_result& e, serial* sender);

    sip_protocol protocol_ = sip_protocol::udp;
    sip_start_line start_line_;
    bool stopped_ = false;
    const std::unique_ptr<sip_commands> commands_;

    std::string nonce_;
    uint32_t nonce_drawn_ = 0; // a time stamp

    sip_dns dns_{*this};
    std::optional<sip_nat_discovery> nat_; // from the constructor on
    std::unordered_map<uint32_t, sip_call*> calls_by_number_;

    owning_list<sip_port> ports_;
    owning_list<sip_port> retired_ports_; // their sockets are closing
    child_list children_;                 // interfaces and registrars, the oldest first
    std::unordered_map<const serial*, child_list::iterator> child_places_;
};

} // namespace tarv_os

// A running SIP module.
#pragma once

#include "common/lib/list.h"
#include "common/protocol/sip/provider/sip_provider.h"
#include "common/protocol/sip/provider/sip_start_line.h"

#include <list>

namespace tarv_os {

class sip_commands;

// Owns the ports, interfaces and registrars of one instance.
class sip final : public sip_provider {
public:
    MEM_CLASS(sip, "sip")

    explicit sip(arguments start_line);
    ~sip() override;
    bool configure(arguments start_line);
    const sip_start_line& start_line() const { return start_line_; } // the most recent start line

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

    // ---- For its transports

    serial& stack_serial() override { return *this; }
    const char* stack_name() const override { return instance_name(); }
    const sip_transport_settings& transport_settings() const override { return settings_; }
    text default_tls_name() const override { return local_domain_; }
    void retire_transport(sip_transport& closing) override;
    void delete_transport(sip_transport& closed) override;

    // ---- Its objects

    sip_port& get_port(const sip_transport_config& config) override;
    const owning_list<sip_port>& ports() const { return ports_; }
    sip_signaling* find_signaling(const serial* candidate) const override;
    sip_client* find_phone(context_t handle, const sip_signaling& at) const override;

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
    void on_dns_result(dns_event_query_result& e, serial*) { dns().on_result(e); }
    void on_nat_type(stun_event_discovery_result& e, serial*) { nat().on_result(e); }
    void on_command(module_event_cmd& e, serial* sender);
    void on_config_result(module_event_config_result& e, serial* sender);

    sip_start_line start_line_;
    const std::unique_ptr<sip_commands> commands_;

    owning_list<sip_port> ports_;
    owning_list<sip_port> retired_ports_; // ports whose sockets are still closing
    child_list children_;                 // interfaces and registrars, oldest first
    std::unordered_map<const serial*, child_list::iterator> child_places_;
};

} // namespace tarv_os

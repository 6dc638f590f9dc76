// Services of a SIP module that all its objects use.
#pragma once

#include "common/lib/crypto/replay_guard.h"
#include "common/protocol/sip/provider/sip_dns.h"
#include "common/protocol/sip/provider/sip_nat_discovery.h"
#include "common/protocol/sip/provider/sip_settings.h"
#include "common/protocol/sip/sip_forward.h"
#include "common/protocol/sip/transport/sip_transport.h"
#include "common/voip/signaling.h"

#include <unordered_map>

namespace tarv_os {

// Sent by a call to its provider when the call has ended.
struct private_event_delete {
    static constexpr event_type type{0x2101};
    uint32_t call_number = 0;
};

// One line for the log provider.
struct sip_log_entry {
    const char* category = ""; // "EP" for our own registrations, "GK" for registrations of peers
    std::string event;
    str::view domain;
    sip_socket_addr addr;
    packet aliases;
    str::view reason;
};

// Holds settings and addresses, and helps objects to find each other. The module is derived from
// this class, and owns all objects.
class sip_provider : public module_entity, public voip_provider, public sip_stack {
public:
    trace_switch note; // enabled by "/dbg-trace"
    const sip_settings& settings = settings_;
    // The first domain that was set for an interface or registrar.
    const text& local_domain = local_domain_;

    sip_protocol protocol() const { return protocol_; }
    const char* transport_name() const { return sip_transport_name(protocol_); }
    uint16_t default_port() const { return sip_default_port(protocol_); }
    bool is_tls() const { return protocol_ == sip_protocol::tls; }
    bool stopped() const { return stopped_; } // true if the device is about to restart

    // ---- Its objects

    // Returns the port with this number, or creates it. Port 0 always creates a new one.
    virtual sip_port& get_port(const sip_transport_config& config) = 0;
    // These functions return null if `candidate` isn't an object of this provider.
    virtual sip_signaling* find_signaling(const serial* candidate) const = 0;
    // Finds a phone that the call layer has assigned to the interface. Phones register only at the
    // default port, even if the interface has another one.
    virtual sip_client* find_phone(context_t handle, const sip_signaling& at) const = 0;
    sip_call* find_call(uint32_t call_number) const;
    void add_call(uint32_t call_number, sip_call& made) { calls_by_number_[call_number] = &made; }
    void remove_call(uint32_t call_number) { calls_by_number_.erase(call_number); }

    // ---- Queries to the IP stack: scripts see each one, so send them last and only once

    struct local_address {
        ip_addr addr, mask;
    };
    local_address get_local_addr(const ip_addr& towards);
    bool is_local_addr(const ip_addr& addr) override;
    bool is_outside_local_net(const ip_addr& destination);
    bool check_private_addr(const ip_addr& addr) override;
    bool check_local_addr(const ip_addr& addr) override;

    // ---- Services

    sip_dns& dns() { return dns_; }
    const char* srv_prefix() const; // prefix for the SRV names of SIP servers
    std::string host_alias(std::string_view name) const override;
    sip_nat_discovery& nat() { return *nat_; }
    const std::string& nonce() const { return nonce_; } // nonce for our challenges
    void refresh_nonce();                               // creates a new nonce if one is due
    replay_guard proofs; // signatures that phones have made with the current nonce
    unsigned map_q931_to_sip(uint8_t cause) const;
    void log_line(const sip_log_entry& entry); // writes nothing without the option "/log"

protected:
    explicit sip_provider(const char* name);
    void begin(sip_protocol protocol); // call this when the sockets are known

    sip_settings settings_;
    text local_domain_;
    bool stopped_ = false;

private:
    sip_protocol protocol_ = sip_protocol::udp;
    std::string nonce_;
    uint32_t nonce_drawn_ = 0; // time at which the nonce was created
    sip_dns dns_{*this};
    std::optional<sip_nat_discovery> nat_; // created by begin()
    std::unordered_map<uint32_t, sip_call*> calls_by_number_;
};

} // namespace tarv_os

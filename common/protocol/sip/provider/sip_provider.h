// Services of a SIP module for all its objects.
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

// A call has ended: sent by the call to its provider.
struct private_event_delete {
    static constexpr event_type type{0x2101};
    uint32_t call_number = 0;
};

// One line for the log provider.
struct sip_log_entry {
    const char* category = ""; // "EP" for our registrations, "GK" for those of peers
    std::string event;
    str::view domain;
    sip_socket_addr addr;
    packet aliases;
    str::view reason;
};

// Settings, addresses and names, and the functions by which the objects find each other. The
// module, which is derived from this class, owns all objects.
class sip_provider : public module_entity, public voip_provider, public sip_stack {
public:
    trace_switch note; // with "/dbg-trace"
    const sip_settings& settings = settings_;
    const text& local_domain = local_domain_; // the first one that any of its objects was given

    sip_protocol protocol() const { return protocol_; }
    const char* transport_name() const { return sip_transport_name(protocol_); }
    uint16_t default_port() const { return sip_default_port(protocol_); }
    bool is_tls() const { return protocol_ == sip_protocol::tls; }
    bool stopped() const { return stopped_; } // the device is about to restart

    // ---- Its objects

    // The existing port with this number, else a new one. Port 0 always creates a new one.
    virtual sip_port& get_port(const sip_transport_config& config) = 0;
    // Both return null if `candidate` isn't an existing object of this provider.
    virtual sip_signaling* find_signaling(const serial* candidate) const = 0;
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
    const char* srv_prefix() const; // of the SRV names for SIP servers
    std::string host_alias(std::string_view name) const override;
    sip_nat_discovery& nat() { return *nat_; }
    const std::string& nonce() const { return nonce_; } // of its challenges
    void refresh_nonce();                               // if it is due
    replay_guard proofs;                                // signatures of phones with this nonce
    unsigned map_q931_to_sip(uint8_t cause) const;
    void log_line(const sip_log_entry& entry); // with "/log"

protected:
    explicit sip_provider(const char* name);
    void begin(sip_protocol protocol); // called when its sockets are known

    sip_settings settings_;
    text local_domain_;
    bool stopped_ = false;

private:
    sip_protocol protocol_ = sip_protocol::udp;
    std::string nonce_;
    uint32_t nonce_drawn_ = 0; // a time stamp
    sip_dns dns_{*this};
    std::optional<sip_nat_discovery> nat_; // from begin() on
    std::unordered_map<uint32_t, sip_call*> calls_by_number_;
};

} // namespace tarv_os

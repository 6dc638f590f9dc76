// The two registrations of an interface, and the choice between them.
#pragma once

#include "common/protocol/sip/message/sip_tables.h"
#include "common/protocol/sip/sip_forward.h"
#include "common/protocol/sip/transport/sip_protocol.h"
#include "common/voip/ras_event.h"

namespace tarv_os {

class sip_host;

// An interface registers with two servers at the same time. It uses the primary registration
// whenever that is up. But if calls began while the secondary registration was in use, the
// interface keeps using the secondary until these calls end.
class sip_failover {
public:
    explicit sip_failover(sip_signaling& sig_app);
    ~sip_failover();

    void start(); // does nothing unless the interface registers
    // Notifies the call layer that the interface could not start.
    void fail_start(const char* reason, const char* details);
    bool servers_have_moved() const;
    void follow_servers();
    void cancel();
    void clear(); // call this when the interface is being deleted

    void on_up(ras_event_registration_up& up, const serial* sender);
    void on_down(ras_event_registration_down& down, const serial* sender);
    void report_again(); // reports the state again, for a new user of the interface
    void calls_changed();
    void connection_lost(tsip_conn_ref connection);
    // Must be called if a request within a call got no final response.
    void request_unanswered(sip_method method);

    bool up() const { return up_; }
    bool idle() const;
    sip_reg* primary() const { return primary_.get(); }     // null before the first start
    sip_reg* secondary() const { return secondary_.get(); } // null before the first start
    sip_reg* active() const { return active_; }             // null until a registration comes up
    sip_reg* current() const { return active_ ? active_ : primary(); }
    std::vector<sip_reg*> all() const;
    std::vector<sip_socket_addr> servers_in_use() const;
    std::string aor() const;     // address of record of the active registration, or empty
    const text& domain() const;  // domain of the active registration, or the configured one
    bool at_same_vendor() const; // true if the server is a device of the same vendor

private:
    struct place { // a host and the index of one of its addresses
        const sip_host& host;
        size_t index;
    };

    sip_reg* own_reg(const serial* candidate) const;
    sip_reg& other_than(const sip_reg& reg) const;
    place place_for(const sip_reg& reg) const;
    bool keeps_server(const sip_reg& reg) const;
    sip_socket_addr server_for(const sip_reg& reg) const;
    void initialize(sip_reg& reg);
    bool must_move(const sip_reg& reg) const;
    bool has_calls_elsewhere() const;
    bool calls_hold_secondary() const;
    void activate(sip_reg& reg);
    void use_addresses(const sip_reg& reg);
    void pass_down(ras_event_registration_down& down);
    void fail_over(const sip_reg& failed);
    void log(const char* what, const sip_socket_addr& local, str::view reason = {});
    packet alarm_xml(str::view message) const;

    sip_signaling& sig_app_;
    sip_provider& provider_;
    std::unique_ptr<sip_reg> primary_, secondary_;
    sip_reg* active_ = nullptr;
    bool up_ = false;
    text diversion_; // diversion text that was last reported to the call layer
};

} // namespace tarv_os

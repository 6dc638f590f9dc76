// Starts and stops an interface.
#pragma once

#include "common/os/timer.h"
#include "common/protocol/sip/sip_forward.h"
#include "common/voip/ras_event.h"

namespace tarv_os {

// An interface starts in steps: it opens its port, looks up its servers, finds its public address,
// and then registers. If a step has to wait, RAS_START is sent again later, and the start
// continues. To stop, the interface first ends its subscriptions at the server.
class sip_interface_lifecycle {
public:
    enum class state_id : uint8_t { idle, binding, resolving, mapping, started = 5 };

    // When `timer` expires, the interface sends RAS_START to itself.
    sip_interface_lifecycle(sip_signaling& sig_app, context_t timer);

    state_id state() const { return state_; }
    uint32_t seconds_to_next_try() { return timer_.remaining(); }
    bool stopped() const { return stop_ != stop_kind::none; }
    // True until all subscriptions have ended.
    bool stop_postponed() const { return stop_postponed_; }

    void start_soon();
    void on_start(const serial* sender);
    void on_stop(const serial* sender);
    void on_unregister(const serial* sender);
    void resume_stop();        // call this when a subscription has ended
    void confirm_unregister(); // confirms RAS_UNREGISTER when the registrations are down
    void end() { stop_ = stop_kind::confirmed; } // call this when the interface is being deleted

    // ---- Servers

    void proxies_configured();
    void stun_server_configured();
    void stun_server_found();
    void lookup_failed();
    void use_addresses(); // call this after a lookup

private:
    enum class stop_kind : uint8_t { none, stop, unregister, confirmed };

    void start();
    void get_transport();
    bool await_transport();
    bool await_addresses();
    bool await_mapping();
    void ask_stun_server();
    void complete_start();
    void use_proxy_address();
    bool is_outdated_stop(const serial* sender) const;
    void stop(stop_kind kind);

    sip_signaling& sig_app_;
    state_id state_ = state_id::idle;
    unsigned mapping_polls_ = 0;
    stop_kind stop_ = stop_kind::none;
    bool stop_postponed_ = false;
    sys_timer timer_;
};

} // namespace tarv_os

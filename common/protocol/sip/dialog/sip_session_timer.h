// The session timer of a call (RFC 4028).
#pragma once

#include "common/os/timer.h"
#include "common/protocol/sip/sip_forward.h"

#include <utility>

namespace tarv_os {

// Stores how long the session lives without a refresh, and which side refreshes it. The timer
// expires when we must refresh the session, or when the peer has failed to.
class sip_session_timer {
public:
    // `interval` is the session interval that we ask for, in seconds.
    sip_session_timer(serial& owner, context_t context, uint32_t interval);

    uint32_t interval() const { return interval_; } // 0: the session needs no refresh
    // False if the peer refreshes the session.
    bool refreshes_here() const { return refreshes_here_; }

    // These functions read the peer's messages.
    // Reads the INVITE of a new call.
    void read_invite(const SIPMessage& invite, bool peer_can_refresh);
    // Reads an INVITE with Replaces that answers our call.
    void read_replacing_invite(const SIPMessage& invite);
    void read_connect(const SIPMessage& ok);           // also starts the timer
    void read_modification(const SIPMessage& request); // restarts the timer if it is running
    // Adopts the peer's minimum interval; returns false if the call must give up.
    bool read_refusal(const SIPMessage& response);

    // The peer has accepted our UPDATE, which says that we refresh the session from now on.
    void take_over();

    // The peer may have lost the session. A refresh soon checks whether it still has it.
    void expire_soon();
    bool take_early_expiry() { return std::exchange(expires_early_, false); }

    void restart(); // the session begins, or was refreshed; does nothing without an interval
    void stop() { timer_.stop(); }

private:
    void start();

    sys_timer timer_;
    uint32_t interval_;
    unsigned refused_intervals_ = 0;
    bool refreshes_here_ = false;
    bool expires_early_ = false;
};

} // namespace tarv_os

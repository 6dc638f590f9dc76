// The session timer of a call (RFC 4028).
#pragma once

#include "common/os/timer.h"
#include "common/protocol/sip/sip_forward.h"

#include <utility>

namespace tarv_os {

// How long the session lives unless one side refreshes it, and which side does. It expires
// when this side is to refresh the session, or when the peer has not.
class sip_session_timer {
public:
    // The interval is what this side asks for, in seconds.
    sip_session_timer(serial& owner, context_t context, uint32_t interval);

    uint32_t interval() const { return interval_; }         // 0: the session needs no refresh
    bool refreshes_here() const { return refreshes_here_; } // else the peer does

    // What the peer says of it in its messages
    void read_invite(const SIPMessage& invite, bool peer_can_refresh); // that opens a call
    void read_replacing_invite(const SIPMessage& invite); // that takes the place of an answer
    void read_connect(const SIPMessage& ok);              // and starts
    void read_modification(const SIPMessage& request);    // and starts again, while it runs
    bool read_refusal(const SIPMessage& response);        // false: it names no longer interval

    // Somebody says that it has ended, but can't prove it. That is no reason to let it expire.
    void expire_soon();
    bool take_doubt() { return std::exchange(doubted_, false); }

    void restart(); // the session begins, or has been refreshed; nothing without an interval
    void stop() { timer_.stop(); }

private:
    void start();

    sys_timer timer_;
    uint32_t interval_;
    bool refreshes_here_ = false;
    bool doubted_ = false;
};

} // namespace tarv_os

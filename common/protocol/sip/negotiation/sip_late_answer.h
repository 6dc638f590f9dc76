// The peer has made an offer, and the call layer hasn't answered yet.
#pragma once

#include "common/os/timer.h"
#include "common/protocol/sip/sip_forward.h"

#include <utility>

namespace tarv_os {

class sip_late_answer {
public:
    sip_late_answer(sip_call& call, context_t timer);

    enum class due : uint8_t { early, final }; // an early one goes into a 183 or a PRACK
    void await(due when);
    bool is_early() const { return early_; }
    bool take_early() { return std::exchange(early_, false); }
    void stop() { timer_.stop(); } // nobody waits any more

    // The call can't wait: one that the ACK is to bring is made here.
    void give_now();
    void on_timer();

private:
    sip_call& call_;
    sys_timer timer_;
    bool early_ = false;
};

} // namespace tarv_os

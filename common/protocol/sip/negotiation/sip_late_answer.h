// The call layer owes an answer or an offer, and may never give it.
#pragma once

#include "common/os/timer.h"
#include "common/protocol/sip/sip_forward.h"

#include <utility>

namespace tarv_os {

class sip_late_answer {
public:
    sip_late_answer(sip_call& call, context_t timer);

    enum class due : uint8_t {
        early,     // into a 183 or a PRACK
        final,     // into the response or the ACK for which the peer waits
        retrieval, // the offer with which a hold ends
    };
    void await(due when);
    bool is_due() { return timer_.running(); }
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

// Limits the time that the call layer has to give an answer or an offer.
#pragma once

#include "common/os/timer.h"
#include "common/protocol/sip/sip_forward.h"

#include <utility>

namespace tarv_os {

class sip_answer_deadline {
public:
    sip_answer_deadline(sip_call& call, context_t timer);

    enum class due : uint8_t {
        early,     // the answer goes out in a 183 or a PRACK
        final,     // the peer waits for a response or an ACK with the answer
        retrieval, // the call layer must make the offer that ends a hold
    };
    void await(due when);
    bool is_due() const { return due_; } // doesn't ask the timer, because scripts would see that
    bool is_early() const { return early_; }
    bool take_early() { return std::exchange(early_, false); }
    void stop() {
        due_ = false;
        timer_.stop();
    }

    // If an ACK waits for the call layer's answer, sends the ACK with an answer that we create.
    void answer_now();
    void on_timer();

private:
    sip_call& call_;
    sys_timer timer_;
    bool due_ = false;
    bool early_ = false;
    uint32_t prolongation_ = 0; // second interval, if an ACK or the answer to a new call waits
};

} // namespace tarv_os

// The timer behind each p_timer of the firmware. Scripts see it as an object of its own.
#pragma once

#include "common/os/timer.h"
#include "test/os/timer_queue.h"
#include "test/test.h"

namespace tarv_os {

// In automatic mode the timer needs no steps. Otherwise the script must list each start and stop of
// the timer, or ignore the timer as a whole, and says when it expires.
class script_timer final : public test_object, public queued_timer {
public:
    script_timer(p_timer& timer, serial& owner, context_t context, uint32_t timeout,
                 p_timer::calls kind);
    ~script_timer() override;

    void exe(const script_element& step) override;

    void init(serial& owner, context_t context, p_timer::calls kind);
    void start(uint32_t timeout);
    uint32_t stop();
    bool running();
    void set_context(context_t context) { context_ = context; }

    void expire(); // called after the kernel has removed the timer from the queue

private:
    void set_running(bool running);
    script_element step_for(const char* call);
    void run(uint32_t timeout);
    uint32_t halt();
    void call_owner(p_timer::calls kind);

    p_timer& timer_;
    serial* owner_;
    context_t context_;
    p_timer::calls kind_;
    bool skip_ = false; // the script ignores this timer
    bool running_ = false;
    uint32_t started_ = 0; // time of the last start, in ticks
};

} // namespace tarv_os

// What the simulated system keeps of a p_timer. To a script it is an object of its own.
#pragma once

#include "common/lib/containers.h"
#include "common/os/timer.h"
#include "test/test.h"

namespace tarv_os {

// When a timer expires; among equals the one that was started last comes first.
struct timer_expiry {
    uint64_t tick = 0;
    uint64_t started_before = 0; // grows the earlier the timer was started
    auto operator<=>(const timer_expiry&) const = default;
};

// In automatic mode the kernel runs the timers, and the report tells what becomes of them.
// Otherwise each operation needs a step, unless the script doesn't care for the timer, and it
// expires when a step says so.
class script_timer final : public test_object, public btree_node {
public:
    script_timer(p_timer& timer, serial& owner, context_t context, uint32_t timeout,
                 p_timer::calls kind);

    void exe(const script_element& step) override;

    void init(serial& owner, context_t context, p_timer::calls kind);
    void start(uint32_t timeout);
    uint32_t stop();
    bool running();
    void set_context(context_t context) { context_ = context; }

    // Calls the owner, who may start, stop or destroy the timer.
    void expire(p_timer::calls kind);

private:
    friend class script_kernel;
    script_element step_for(const char* call);
    void record(std::string_view call) const; // notes it in the report

    p_timer& timer_;
    serial* owner_;
    context_t context_;
    p_timer::calls kind_;
    bool skip_ = false; // steps may be left out
    bool running_ = false;

    timer_expiry expiry_;
    uint64_t started_ = 0; // tick
};

} // namespace tarv_os

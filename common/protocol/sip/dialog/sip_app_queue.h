// Events of the call layer that wait until another event arrives, such as the event with the local
// ports.
#pragma once

#include "common/os/event.h"
#include "common/os/kernel.h"
#include "common/os/timer.h"

#include <utility>
#include <vector>

namespace tarv_os {

class sip_app_queue {
public:
    sip_app_queue(serial& owner, context_t timer_context) : guard_timer_(owner, timer_context) {}

    const event_type* awaited() const { return awaited_; } // null if no event is waiting
    void await(const event_type& type) { awaited_ = &type; }
    // If the awaited event never comes, the timer expires, and the first waiting event is handled
    // without it.
    void start_guard_timer() { guard_timer_.start(4 * ticks_per_second); }
    void give_up() { given_up_ = true; }
    bool take_given_up() { return std::exchange(given_up_, false); }
    void stop_guard_timer() { guard_timer_.stop(); }

    void add(event e) { waiting_.push_back(std::move(e)); }
    std::vector<event> take() {
        awaited_ = nullptr;
        return std::exchange(waiting_, {});
    }

private:
    const event_type* awaited_ = nullptr;
    std::vector<event> waiting_;
    bool given_up_ = false;
    sys_timer guard_timer_;
};

} // namespace tarv_os

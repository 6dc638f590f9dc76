// A timer of one part of a serial, which calls that part.
#pragma once

#include "common/os/timer.h"

#include <functional>

namespace tarv_os {

// The serial has no other timers, and passes each time-out on:
//     void serial_timeout(context_t timer) override { part_timer::expire(timer); }
class part_timer final : public p_timer {
public:
    part_timer(serial& owner, std::function<void()> expired, uint32_t timeout = 0)
        : p_timer(owner, reinterpret_cast<context_t>(this), timeout), expired_(std::move(expired)) {
    }

    // The part may end in the call.
    static void expire(context_t timer) {
        std::function(reinterpret_cast<part_timer*>(timer)->expired_)();
    }

private:
    std::function<void()> expired_;
};

} // namespace tarv_os

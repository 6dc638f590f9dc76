// A timer that calls a function instead of its serial's serial_timeout().
#pragma once

#include "common/os/timer.h"

#include <functional>

namespace tarv_os {

// The serial must have no timers of other classes, and must forward every time-out:
//     void serial_timeout(context_t timer) override { callback_timer::expire(timer); }
class callback_timer final : public p_timer {
public:
    callback_timer(serial& owner, std::function<void()> expired, uint32_t timeout = 0)
        : p_timer(owner, reinterpret_cast<context_t>(this), timeout), expired_(std::move(expired)) {
    }

    // Calls a copy of the function, because the function may delete the timer.
    static void expire(context_t timer) {
        std::function(reinterpret_cast<callback_timer*>(timer)->expired_)();
    }

private:
    std::function<void()> expired_;
};

} // namespace tarv_os

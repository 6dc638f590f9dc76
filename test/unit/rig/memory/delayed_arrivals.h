// Lets things arrive some time after they were sent, in the order of their arrival times. Things
// with the same arrival time keep their order.
#pragma once

#include "common/os/timer.h"
#include "test/os/kernel.h"

#include <functional>
#include <map>
#include <optional>

namespace tarv_os {

class delayed_arrivals final : public serial {
public:
    delayed_arrivals() : serial("WIRE") {}

    // Calls `arrive` after that time, or at once if it is 0.
    void after(uint32_t ticks, std::function<void()> arrive) {
        if (!ticks)
            return arrive();
        if (!tick_)
            tick_.emplace(*this);
        if (under_way_.empty())
            tick_->start(1);
        under_way_.emplace(the_kernel().timers.now() + ticks, std::move(arrive));
    }

private:
    void serial_timeout(context_t) override {
        while (!under_way_.empty() && under_way_.begin()->first <= the_kernel().timers.now())
            under_way_.extract(under_way_.begin()).mapped()();
        if (!under_way_.empty())
            tick_->start(1);
    }

    std::multimap<uint64_t, std::function<void()>> under_way_;
    std::optional<p_timer> tick_; // tests without a delay need no timers
};

} // namespace tarv_os

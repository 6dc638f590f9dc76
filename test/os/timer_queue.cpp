#include "test/os/timer_queue.h"

#include <algorithm>
#include <bit>

namespace tarv_os {

timer_queue::slot& timer_queue::slot_of(const queued_timer& timer) {
    return slots_[std::bit_width(timer.expiry_ ^ base_)];
}

void timer_queue::start(queued_timer& timer, uint32_t ticks) {
    timer.remove();
    timer.expiry_ = now_ + ticks;
    slot_of(timer).put_head(timer);
}

queued_timer* timer_queue::advance(uint64_t until) {
    for (;;) {
        const auto first = std::ranges::find_if_not(slots_, &slot::empty);
        if (first == slots_.begin()) { // all timers in this slot expire at base_
            now_ = base_;
            return first->get_head();
        }
        // The slot begins where its bit is set in the base, and all lower bits are 0.
        const auto bit = first - slots_.begin() - 1;
        const uint64_t begin = first == slots_.end() ? UINT64_MAX : (base_ >> bit | 1) << bit;
        if (begin > until || first == slots_.end()) {
            now_ = until;
            return nullptr;
        }
        base_ = begin;
        while (queued_timer* timer = first->last()) {
            timer->remove();
            slot_of(*timer).put_head(*timer);
        }
    }
}

void timer_queue::reset() {
    if (std::ranges::all_of(slots_, &slot::empty))
        now_ = base_ = 0;
}

} // namespace tarv_os

#include "common/pbx/routing/reply_timers.h"

namespace tarv_os {

reply_timers::reply_timers(pbx_api& pbx, std::function<void()> expired)
    : pbx_(pbx), expired_(std::move(expired)) {}

ptrdiff_t reply_timers::pending() const {
    return std::ranges::count_if(timers_,
                                 [](const auto& each) { return each.second.is_pending(); });
}

void reply_timers::start_for_phone(uint32_t leg, uint32_t ticks) {
    timers_.try_emplace(leg, pbx_, expired_).first->second.start(ticks);
}

void reply_timers::start_for_fork(uint32_t leg, uint32_t ticks) {
    if (timers_.contains(leg) || !pending())
        start_for_phone(leg, ticks);
}

// Stops the leg's timer, unless no other is running: the last one also counts for the forks.
void reply_timers::leg_failed(uint32_t leg) {
    const auto own = timers_.find(leg);
    if (own != timers_.end() && pending() > 1)
        own->second.stop_if_pending();
}

void reply_timers::stop() {
    for (auto& [leg, timer] : timers_)
        timer.stop_if_pending();
}

} // namespace tarv_os

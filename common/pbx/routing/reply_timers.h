// The time in which a called user must answer before the call is diverted.
#pragma once

#include "common/pbx/pbx_timer.h"

#include <map>

namespace tarv_os {

// Each phone of the user has a time of its own, and the first one to end counts. A fork has a time
// only if no phone has one.
class reply_timers {
public:
    reply_timers(pbx_api& pbx, std::function<void()> expired);

    // `leg` is the id of the called leg. Starts its time, or starts it again.
    void start_for_phone(uint32_t leg, uint32_t ticks);
    void start_for_fork(uint32_t leg, uint32_t ticks);
    bool contains(uint32_t leg) const { return timers_.contains(leg); }
    void leg_failed(uint32_t leg);
    void stop();

private:
    ptrdiff_t pending() const;

    pbx_api& pbx_;
    const std::function<void()> expired_;
    std::map<uint32_t, pbx_timer> timers_; // by the id of the leg
};

} // namespace tarv_os

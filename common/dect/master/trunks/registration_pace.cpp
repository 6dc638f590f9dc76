#include "common/dect/master/trunks/registration_pace.h"

#include "common/dect/master/context/master_context.h"
#include "common/dect/master/handsets/master_endpoints.h"

namespace tarv_os {

registration_pace::registration_pace(master_context& master)
    : master_(master), timer_(master.self, [this] { next(); }) {}

void registration_pace::start(signaling* trunk) {
    if (!master_.trunk_mode())
        return;
    master_.endpoints.refresh_emergency(trunk);
    last_.clear();
    for_one_trunk_ = trunk;
    trunk_ = trunk;
    timer_.start(1);
}

// Registers the next handset. Returns false after the last one.
bool registration_pace::register_next() {
    const auto& all = master_.endpoints.all();
    for (auto at = all.upper_bound(last_); at != all.end(); ++at) {
        dectmaster_ep& endpoint = *at->second;
        last_ = at->first;
        const bool wants_it = endpoint.is_registered() || endpoint.state() == ep_state::registering;
        if (!wants_it || (for_one_trunk_ && endpoint.pbx().stack() != trunk_.get()))
            continue;
        endpoint.refresh_registration({.force = true});
        return true;
    }
    return false;
}

void registration_pace::next() {
    constexpr uint32_t milliseconds_per_tick = 1000 / ticks_per_second;
    const master_options& options = master_.options;
    const bool full = in_progress_ >= options.reg_max_pending;
    if (!full && !register_next())
        return;
    uint32_t interval = full ? options.reg_speed_slow / 2 : options.reg_speed_slow;
    if (options.reg_fast_enable)
        interval = options.reg_speed_fast;
    timer_.start(std::max(interval, milliseconds_per_tick) / milliseconds_per_tick);
}

} // namespace tarv_os

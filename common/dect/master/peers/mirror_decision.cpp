#include "common/dect/master/peers/mirror_decision.h"

namespace tarv_os {

// Two mirrors that start without a clock count from 1970, and may name the same second. If both
// then deactivated, neither would ever become active again.
static bool was_activated_last(const mirror_side& own, const mirror_side& other) {
    return own.active_since == other.active_since ? own.serial_number > other.serial_number
                                                  : own.active_since > other.active_since;
}

mirror_step decide(const mirror_side& own, const mirror_side& other) {
    const bool active = own.state == mirror_state::active;
    // If both are active, the one that was activated last stays active.
    if (other.state == mirror_state::active)
        return active && was_activated_last(own, other) ? mirror_step::none
                                                        : mirror_step::deactivate;
    if (active)
        return mirror_step::try_to_activate;

    // If none is active, the one that was activated first takes over.
    if (own.active_since == other.active_since)
        return own.serial_number > other.serial_number ? mirror_step::try_to_activate
                                                       : mirror_step::none;
    const bool is_first =
        own.active_since && (!other.active_since || own.active_since < other.active_since);
    return is_first ? mirror_step::try_to_activate : mirror_step::deactivate;
}

} // namespace tarv_os

#include "common/dect/radio/air_clock.h"

#include "common/dect/radio/handsets/air_relay.h"
#include "common/dect/radio/radio_parts.h"

namespace tarv_os {

air_clock::air_clock(radio_parts& parts)
    : parts_(parts), timer_(parts.radio.self, [this] { check(); }) {}

void air_clock::check() {
    constexpr int64_t valid = 180; // a smaller value means that the clock was never set
    constexpr int64_t ahead = 210, behind = 150;
    const int64_t date = kernel::get_local_date64();
    const int32_t offset = kernel::get_local_offset();
    const int64_t passed = date - date_;
    if (date_ && date > valid && (offset != offset_ || passed > ahead || passed < -behind))
        parts_.air.send_to_air(sig_event_dect_time_update{});
    date_ = date;
    offset_ = offset;
    start();
}

} // namespace tarv_os

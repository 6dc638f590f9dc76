// Notifies the air side when the clock of the device has been set.
#pragma once

#include "common/os/callback_timer.h"

namespace tarv_os {

struct radio_parts;

class air_clock {
public:
    explicit air_clock(radio_parts& parts);
    void start() { timer_.start(interval); }

private:
    static constexpr uint32_t interval = 1500; // 30 seconds
    void check();

    radio_parts& parts_;
    callback_timer timer_;
    int64_t date_ = 0; // date at the last check
    int32_t offset_ = 0;
};

} // namespace tarv_os

// In trunk mode, registers all handsets again after a change: first the emergency number, then one
// handset after the other.
#pragma once

#include "common/os/callback_timer.h"
#include "common/os/serial_ptr.h"
#include "common/voip/signaling.h"

#include <string>

namespace tarv_os {

struct master_context;

class registration_pace {
public:
    explicit registration_pace(master_context& master);

    void start(signaling* trunk = nullptr); // registers all handsets, or those on that trunk
    bool running() { return timer_.running(); }

    void sent() { ++in_progress_; }
    void answered() { in_progress_ -= in_progress_ > 0; }

private:
    void next();
    bool register_next();

    master_context& master_;
    std::string last_; // IPEI of the handset that was registered last
    bool for_one_trunk_ = false;
    serial_ptr<signaling> trunk_; // null if all handsets register, or if that trunk has ended
    unsigned in_progress_ = 0;
    callback_timer timer_;
};

} // namespace tarv_os

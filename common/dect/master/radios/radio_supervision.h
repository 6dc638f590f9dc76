// Reports the radios that should be registered and aren't, and the limit of their number.
#pragma once

#include "common/dect/master/master_log.h"
#include "common/os/part_timer.h"

namespace tarv_os {

struct master_context;

class radio_supervision {
public:
    explicit radio_supervision(master_context& master);

    void check();       // nothing while the radios are still given time to come
    void check_later(); // in three minutes, unless a check is due already
    void give_time();   // they move here after a take-over

    void check_limit(); // of fixed radios
    bool limit_reached() const { return limit_.raised(); }

private:
    void time_over();

    master_context& master_;
    bool waits_for_radios_ = true; // since the start, or a take-over
    master_alarm limit_{0x30208};
    part_timer timer_;
};

} // namespace tarv_os

// Raises alarms when registrations at the PBX are lost.
#pragma once

#include "common/dect/master/context/master_log.h"
#include "common/os/callback_timer.h"

namespace tarv_os {

struct master_context;

class registration_supervision {
public:
    explicit registration_supervision(master_context& master);

    // Adds to the number of failed registrations of handsets.
    void count_failed(int change) { failed_ += change; }
    void check();       // checks at once
    void check_later(); // checks in three minutes, unless a check is already scheduled
    void emergency_down();
    void emergency_up();

private:
    master_context& master_;
    int failed_ = 0;
    master_alarm any_down_{0x30202};
    master_alarm emergency_down_{0x30203};
    callback_timer timer_;
};

} // namespace tarv_os

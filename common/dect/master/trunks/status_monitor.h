// Polls the status of a trunk, and takes the trunk down when answers are missing.
#pragma once

#include "common/os/callback_timer.h"
#include "common/os/memory.h"

namespace tarv_os {

struct master_context;
struct running_trunk;

class dectmaster_status_monitor {
public:
    MEM_CLASS(dectmaster_status_monitor, "dectmaster_status_monitor")
    dectmaster_status_monitor(master_context& master, running_trunk& trunk);

    bool is_failing() const { return missed_ > 0; }
    void answered();

private:
    void poll();
    void period_over();
    void answer_missed();

    master_context& master_;
    running_trunk& trunk_;
    // Number of missing answers. Starts below 0, so that two more may be missing at first.
    int missed_ = -2;
    callback_timer inquiry_;
    callback_timer answer_;
    callback_timer down_;
};

} // namespace tarv_os

// The kernel of the simulated system. Time passes only when the script lets it pass.
#pragma once

#include "test/os/timer_queue.h"
#include "test/test.h"

namespace tarv_os {

struct script_kernel final : test_object {
    script_kernel() : test_object("kernel") {}
    void exe(const script_element& step) override;

    uint32_t ticks() const { return static_cast<uint32_t>(timers.now()); } // wraps around
    packet report_entry(const char* call) const;                           // <CALL ticks="N"/>

    // In automatic mode timers need no steps: they expire when the script lets time pass, and the
    // report lists what they do.
    bool automatic = false;
    timer_queue timers;
    int running_timers = 0; // counted in automatic mode, too

    int64_t date = 0; // seconds since 1970, UTC
    uint32_t next_guid = 0;
    uint32_t unique_ids = 0; // number of unique ids that modules have asked for
    // True: requests are numbered, as on a device; false: every request has the number 1.
    bool counts_requests = false;
    uint32_t requests = 0;
    int mips = 0;      // computing power in use, in MIPS
    int max_mips = -1; // limit of `mips`; -1: no limit

private:
    bool expire_first(uint64_t until);
    void set_date(const script_element& command);
};

script_kernel& the_kernel();

} // namespace tarv_os

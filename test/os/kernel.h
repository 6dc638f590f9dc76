// The kernel of the simulated system. Time passes only when a script says so.
#pragma once

#include "test/os/timer.h"

namespace tarv_os {

class script_kernel final : public test_object {
public:
    script_kernel() : test_object("kernel") {}

    void exe(const script_element& step) override;

    bool automatic() const { return automatic_; } // the kernel runs the timers
    uint32_t ticks() const { return static_cast<uint32_t>(ticks_); }

    void add_timer(script_timer& timer, uint32_t timeout);
    uint32_t remove_timer(script_timer& timer); // returns the ticks since it was started

    int64_t date = 0; // seconds since 1970, UTC
    uint32_t next_guid = 0;
    int mips = 0;      // in use
    int max_mips = -1; // no limit

private:
    void expire_first();
    void expire_within(uint32_t ticks);
    void set_date(const script_element& command);

    bool automatic_ = false;
    uint64_t ticks_ = 0; // scripts see 32 bits of it; the order of the timers must not wrap around
    uint64_t starts_ = 0;
    btree<script_timer, &script_timer::expiry_> timers_;
};

script_kernel& the_kernel();

} // namespace tarv_os

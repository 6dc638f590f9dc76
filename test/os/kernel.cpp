#include "test/os/kernel.h"

#include "common/os/debug.h"
#include "test/values.h"

#include <cstdio>

namespace tarv_os {

script_kernel& the_kernel() {
    static auto& kernel = *new script_kernel; // outlives every timer
    return kernel;
}

// Scripts can name it from their first step on, whether or not anything has asked for it.
[[maybe_unused]] static const script_kernel& kernel_at_start = the_kernel();

// ---- Timers

void script_kernel::add_timer(script_timer& timer, uint32_t timeout) {
    if (timer.in_tree())
        timers_.get(timer);
    timer.expiry_ = {ticks_ + timeout, ~starts_++};
    timer.started_ = ticks_;
    timer.running_ = true;
    timers_.put(timer);
}

uint32_t script_kernel::remove_timer(script_timer& timer) {
    if (timer.in_tree())
        timers_.get(timer);
    timer.running_ = false;
    return static_cast<uint32_t>(ticks_ - timer.started_);
}

void script_kernel::expire_first() {
    script_timer& timer = *timers_.first();
    ticks_ = std::max(ticks_, timer.expiry_.tick);
    remove_timer(timer);
    const char* call =
        timer.kind_ == p_timer::calls::timeoutx ? "serial_timeoutx" : "serial_timeout";
    the_test->report_exe(timer.name(), packet(lib_string("<%s ticks=\"%u\"/>", call, ticks())));
    timer.expire(timer.kind_);
}

void script_kernel::expire_within(uint32_t ticks) {
    const uint64_t end = ticks_ + ticks;
    while (!timers_.empty() && timers_.first()->expiry_.tick <= end)
        expire_first();
    ticks_ = end;
}

// ---- Commands

void script_kernel::exe(const script_element& step) {
    if (const script_element command = step.child("set-mips-max"))
        test_read_attr_i32(max_mips, command, "value");
    if (const script_element command = step.child("set-timer")) {
        automatic_ = false;
        test_read_attr_unless_false(automatic_, command, "auto");
    }
    if (step.child("next-timer")) {
        if (timers_.empty())
            fail("no timer running");
        expire_first();
    }
    if (const script_element command = step.child("next-timers")) {
        uint32_t within = 0;
        test_read_attr_u32(within, command, "within");
        expire_within(within);
    }
    if (const script_element command = step.child("set-date"))
        set_date(command);
    serial_queue_run();
}

void script_kernel::set_date(const script_element& command) {
    const char* day = command.attribute("date");
    const char* time = command.attribute("time");
    if (!day && !time)
        return;
    std::tm t{};
    int month = 1, year = 1900;
    sscanf(day ? day : "", "%d%*[./]%d%*[./]%d", &t.tm_mday, &month, &year);
    sscanf(time ? time : "", "%d:%d", &t.tm_hour, &t.tm_min);
    t.tm_mon = month - 1;
    t.tm_year = year - 1900;
    debug::printf("kernel: date set %d", t);
    date = timegm(&t);
}

} // namespace tarv_os

#include "test/os/kernel.h"

#include "common/os/debug.h"
#include "test/os/timer.h"
#include "test/values.h"

#include <cstdio>

namespace tarv_os {

script_kernel& the_kernel() {
    static auto& kernel = *new script_kernel; // outlives every timer
    return kernel;
}

// Creates the kernel before main(), so that scripts can name it from their first step on.
[[maybe_unused]] static const script_kernel& kernel_at_start = the_kernel();

packet script_kernel::report_entry(const char* call) const {
    return packet(lib_string("<%s ticks=\"%u\"/>", call, ticks()));
}

void script_kernel::exe(const script_element& step) {
    if (const script_element command = step.child("set-mips-max"))
        test_read_attr_i32(max_mips, command, "value");
    if (const script_element command = step.child("set-timer"))
        test_read_attr_unless_false(automatic, command, "auto");
    if (step.child("next-timer") && !expire_first(UINT64_MAX))
        fail("no timer running");
    if (const script_element command = step.child("next-timers")) {
        if (!automatic)
            remark("no timer runs by itself before <set-timer auto=\"true\"/>");
        uint32_t within = 0;
        test_read_attr_u32(within, command, "within");
        const uint64_t until = timers.now() + within;
        // The timer's owner may start others that also expire by `until`.
        while (expire_first(until)) {
        }
    }
    if (const script_element command = step.child("set-date"))
        set_date(command);
    serial_queue_run();
}

bool script_kernel::expire_first(uint64_t until) {
    auto* timer = static_cast<script_timer*>(timers.advance(until));
    if (timer)
        timer->expire();
    return timer;
}

void script_kernel::set_date(const script_element& command) {
    const char* day = command.attribute("date");
    const char* time = command.attribute("time");
    if (!day && !time)
        return;
    std::tm t{};
    int month = 1, year = 1900;
    if (day && sscanf(day, "%d%*[./]%d%*[./]%d", &t.tm_mday, &month, &year) < 3)
        remark(lib_string("no date like 24.12.2019: %s", day));
    if (time && sscanf(time, "%d:%d", &t.tm_hour, &t.tm_min) < 2)
        remark(lib_string("no time like 18:30: %s", time));
    t.tm_mon = month - 1;
    t.tm_year = year - 1900;
    debug::printf("kernel: date set %d", t);
    date = timegm(&t);
}

} // namespace tarv_os

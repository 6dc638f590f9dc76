// Runs timers in tests without a script.
#pragma once

#include "test/os/kernel.h"
#include "test/unit/no_script.h"

namespace tarv_os {

// Must be created after the kernel_answers, and before anything that has timers.
class running_time {
public:
    running_time() { run_command("<set-timer auto='true'/>"); }
    ~running_time() { run_command("<set-timer auto='false'/>"); }

    uint32_t next_timer() { // lets the next timer expire, and returns how many ticks that took
        const uint32_t now = the_kernel().ticks();
        run_command("<next-timer/>");
        return the_kernel().ticks() - now;
    }
    void pass(uint32_t ticks) { // lets timers expire while this time passes
        run_command(lib_string("<next-timers within='%u'/>", ticks));
    }

private:
    static void run_command(const std::string& command) {
        the_kernel().exe(element_of("<exe>" + command + "</exe>"));
    }
};

} // namespace tarv_os

// Runs timers in tests without a script.
#pragma once

#include "test/os/kernel.h"
#include "test/unit/no_script.h"

namespace tarv_os {

// Create it after the kernel_answers, and before anything that has timers.
class running_time {
public:
    running_time() { tell("<set-timer auto='true'/>"); }
    ~running_time() { tell("<set-timer auto='false'/>"); }

    uint32_t next_timer() { // lets it expire, and returns the ticks until then
        const uint32_t now = the_kernel().ticks();
        tell("<next-timer/>");
        return the_kernel().ticks() - now;
    }
    void pass(uint32_t ticks) { // all timers that end by then expire
        tell(lib_string("<next-timers within='%u'/>", ticks));
    }

private:
    static void tell(const std::string& command) {
        the_kernel().exe(element_of("<exe>" + command + "</exe>"));
    }
};

} // namespace tarv_os

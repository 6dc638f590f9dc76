// Counts living objects, for tests that must end with as many objects as they began with.
#pragma once

#include "common/lib/str.h"
#include "test/unit/rig/stack_rig.h"

namespace tarv_os {

// Returns the number of objects of all named memory classes: "h323_call=1 sip_call=2 ". Leaves out
// data, because the test's own recorders keep it, and alarms, because an IP stack remembers the
// last one.
inline std::string living_objects(stack_kernel& kernel) {
    const std::string before = std::exchange(kernel.debug, {});
    mem_clients_dump();
    const std::string dump = std::exchange(kernel.debug, before);
    std::string all;
    for (std::string_view rest = dump; !rest.empty();) {
        std::string_view line = str::take_line(rest);
        const std::string_view name = str::take_word(line);
        const size_t count = line.find("count:");
        if (count == line.npos || name == "packet" || name == "buffer" || name == "ip_route_error")
            continue;
        if (const uint32_t living = str::to_unsigned(line.substr(count + strlen("count:"))))
            all += lib_string("%s=%u ", name, living);
    }
    return all;
}

} // namespace tarv_os

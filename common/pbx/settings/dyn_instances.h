// Further PBX instances, started by the administration at run time.
#pragma once

#include "common/lib/command_line.h"
#include "common/lib/format.h"
#include "common/os/event.h"

namespace tarv_os {

// An instance has no option "trace" of its own: it follows the PBX that started it.
struct pbx_event_set_tracing {
    static constexpr event_type type{0x2103, "PBX_SET_TRACING"};
    bool on = false;
};

// Stores the lines that started a PBX and its sub-objects, to start similar instances.
class dyn_instances {
public:
    // Returns true if this PBX was itself started at run time.
    bool store_start_line(std::string_view own_name, arguments positions);
    void cmd(arguments args); // stores the command line of a sub-object, up to its first option

    // "start pbx NAME 0 ... ", to which the instance's options are appended.
    std::string dyn_start_format(std::string_view instance) const;
    std::vector<std::string> dyn_extra_cmds(std::string_view instance) const; // "cmd NAME ..."

private:
    std::string positions_;
    std::vector<std::string> commands_;
};

arguments before_options(arguments args);

} // namespace tarv_os

// The trace lines of a conference and of all that it owns.
#pragma once

#include "common/os/debug.h"
#include "common/pbx/conference/conference_config.h"

namespace tarv_os {

template <class Object>
void conference_trace(const pbx_conference_config& config, const char* name, const Object* object,
                      std::string_view what, const event* e = nullptr) {
    if (!config.trace)
        return;
    debug::printf("%s(%i): %s", name, mem_stamp(object), what);
    if (e)
        debug::print_event(*e);
}

} // namespace tarv_os

// The lines "t30: ..." of a fax call.
#pragma once

#include "common/os/debug.h"

namespace tarv_os {

struct t30_trace {
    bool on = false;

    template <class... Values>
    void operator()(format_for<Values...> format, const Values&... values) const {
        if (on)
            debug::print("t30: " + lib_vstring(format.text, pack_values(values...)));
    }
};

} // namespace tarv_os

// What the objects of the stack tell of their work.
#pragma once

#include "common/os/debug.h"

namespace tarv_os {

class sip_debug {
public:
    explicit sip_debug(bool on) : debug_trace(on) {}

    template <class... Values>
    void note(format_for<Values...> format, const Values&... values) const {
        if (debug_trace)
            debug::vprintf(format.text, pack_values(values...));
    }

    bool debug_trace; // the provider's "/dbg-trace"
};

} // namespace tarv_os

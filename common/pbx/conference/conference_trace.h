// The trace lines of a conference and of all that it owns.
#pragma once

#include "common/lib/format.h"
#include "common/os/debug.h"
#include "common/pbx/conference/conference_config.h"
#include "common/voip/fty_event.h"
#include "common/voip/ph_event.h"
#include "common/voip/sig_event.h"

namespace tarv_os {

template <class Object>
void conference_trace(const pbx_conference_config& config, const char* name, const Object* object,
                      std::string_view what, const event* e = nullptr) {
    if (!config.trace)
        return;
    debug::printf("%s(%i): %s", name, mem_stamp(object), what);
    if (!e)
        return;
    trace_text details(4096);
    e->trace(details);
    debug::printf("\t%s", details.str());
}

// Keeps PINs out of traces: returns null if the event may contain digits of a PIN.
inline const event* unless_digits(const event* e) {
    const bool digits = e && e->is<sig_event_info, sig_event_user_info, ph_event_dtmf,
                                   ph_event_dtmf_start, fty_event_tarvelonics_remote_control>();
    return digits ? nullptr : e;
}

} // namespace tarv_os

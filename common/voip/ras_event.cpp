#include "common/voip/ras_event.h"

#include "common/lib/str.h"

namespace tarv_os {

void ras_event_discovery::trace(trace_text& out) const {
    out.print("RAS_DISCOVERY, ip=%a", addr);
}

void ras_event_registration::trace(trace_text& out) const {
    out.print("RAS_REGISTRATION(%#a:%u)%s%s", addr, port, verify ? " verify" : "", v6 ? " v6" : "");
}

void ras_event_registration_confirm::trace(trace_text& out) const {
    out.print("RAS_REGISTRATION_CONFIRM %s", verify ? "verify" : "");
}

void ras_event_registration_reject::trace(trace_text& out) const {
    out.print("RAS_REGISTRATION_REJECT %sreason=0x%x", verify ? "verify " : "", reason);
}

void ras_event_unregistration::trace(trace_text& out) const {
    out.print("RAS_UNREGISTRATION(%#a:%u)", addr, port);
}

void ras_event_registration_up::trace(trace_text& out) const {
    out.print("RAS_REGISTRATION_UP%s", v6 ? " v6" : "");
}

void ras_event_registration_down::trace(trace_text& out) const {
    out.print("RAS_REGISTRATION_DOWN reason=0x%x", reason);
}

} // namespace tarv_os

// The call by which a port identifies itself to its gatekeeper after each registration. It names
// nobody, and the gatekeeper releases it.
#pragma once

#include "common/voip/sig_event.h"

namespace tarv_os {

sig_event_setup port_identification();
bool is_port_identification(const sig_event_setup& setup);

} // namespace tarv_os

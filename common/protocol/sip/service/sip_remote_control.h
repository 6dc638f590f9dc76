// The facility that stands for a request of remote call control.
#pragma once

#include "common/voip/fty_event.h"

namespace tarv_os {

// It tells of a key that the user has pressed, and names the key.
bool sip_is_soft_key(const fty_event_cisco_remotecc_request& request);

} // namespace tarv_os

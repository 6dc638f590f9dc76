// Call forwarding at a unified-communications server.
#pragma once

#include "common/protocol/sip/sip_forward.h"

namespace tarv_os {

struct sig_party;

// Tells the server where the user's calls are to go, or with null that they are no longer
// forwarded. Its response connects the control call.
void sip_publish_forwarding(sip_call& control_call, const sig_party* target);

} // namespace tarv_os

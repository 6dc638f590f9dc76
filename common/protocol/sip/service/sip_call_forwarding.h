// Call forwarding by a unified-communications server.
#pragma once

#include "common/protocol/sip/sip_forward.h"

namespace tarv_os {

struct sig_party;

// Sets the forwarding target at the server, or ends the forwarding if `target` is null. When the
// server responds, the control call is connected.
void sip_publish_forwarding(sip_call& control_call, const sig_party* target);

} // namespace tarv_os

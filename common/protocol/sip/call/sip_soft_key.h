// Soft keys that the user of a call manager has pressed: they leave in a REFER.
#pragma once

#include "common/protocol/sip/sip_forward.h"
#include "common/voip/fty_event.h"

namespace tarv_os {

// The request tells of such a key, and names it.
bool sip_is_soft_key(const fty_event_cisco_remotecc_request& request);

// In the call, or with null without one. Some keys need a second call.
void sip_send_soft_key(sip_signaling& sig_app, const sip_call* call,
                       const fty_event_cisco_remotecc_request& key);

} // namespace tarv_os

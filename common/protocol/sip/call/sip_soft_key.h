// Sends a REFER to the call manager when a user has pressed a soft key.
#pragma once

#include "common/protocol/sip/sip_forward.h"
#include "common/voip/fty_event.h"

namespace tarv_os {

// True if the request reports a soft key and names it.
bool sip_is_soft_key(const fty_event_cisco_remotecc_request& request);

// `call` is null for a key pressed outside of a call. Some keys need a second call.
void sip_send_soft_key(sip_signaling& sig_app, const sip_call* call,
                       const fty_event_cisco_remotecc_request& key);

} // namespace tarv_os

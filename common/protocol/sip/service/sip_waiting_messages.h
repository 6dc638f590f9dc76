// Message waiting notifications of a server (RFC 3842). Each one reaches the call layer as a
// control call.
#pragma once

#include "common/lib/str.h"
#include "common/protocol/sip/sip_forward.h"

namespace tarv_os {

void sip_recv_message_summary(sip_signaling& sig_app, sip_outbound_subscription& subscription,
                              const text& body);
// Handles a NOTIFY without a subscription. `sender` is null if it comes from the server itself.
void sip_recv_message_summary(sip_signaling& sig_app, sip_client* sender, str::view body,
                              const SIPMessage& notify);

} // namespace tarv_os

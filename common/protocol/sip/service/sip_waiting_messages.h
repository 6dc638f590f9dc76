// What a server tells of the messages that wait in a mailbox (RFC 3842), as the call layer hears
// it: each notice is a control call.
#pragma once

#include "common/lib/str.h"
#include "common/protocol/sip/sip_forward.h"

namespace tarv_os {

void sip_recv_message_summary(sip_signaling& sig_app, sip_outbound_subscription& subscription,
                              const text& body);
// Without a subscription. The sender is null when it is the server itself.
void sip_recv_message_summary(sip_signaling& sig_app, sip_client* sender, str::view body,
                              const SIPMessage& notify);

} // namespace tarv_os

// Instant messages that the call layer sends on a control call. The call must have an endpoint.
#pragma once

#include "common/protocol/sip/sip_forward.h"

namespace tarv_os {

struct fty_event_im_message;
struct fty_event_tarvelonics_message;

// A single message (RFC 3428). Its response ends the call.
void sip_send_page_message(sip_call& call, const fty_event_tarvelonics_message& message);
// Sends a message within a session. An empty text only reports whether the user is typing.
void sip_send_session_message(sip_call& call, const fty_event_im_message& message);

} // namespace tarv_os

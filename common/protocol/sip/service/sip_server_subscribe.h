// Subscriptions that the call layer requests at an interface's server. The request is a control
// call, which then gets the notifications.
#pragma once

#include "common/protocol/sip/message/sip_tables.h"
#include "common/protocol/sip/sip_forward.h"

namespace tarv_os {

struct fty_event_mwi_interrogate;

// Returns false if the interface is stopped, so that nothing was sent.
bool sip_subscribe_at_server(sip_call& control_call, sip_event_package package,
                             bool eventlist = false);
bool sip_subscribe_for_messages(sip_call& control_call, const fty_event_mwi_interrogate& request);

} // namespace tarv_os

// Subscriptions at an interface's server, requested by the call layer. The request is a control
// call, to which the interface's subscription then reports.
#pragma once

#include "common/protocol/sip/message/sip_tables.h"
#include "common/protocol/sip/sip_forward.h"

namespace tarv_os {

struct fty_event_mwi_interrogate;

// False if the interface is stopped; then nothing has been sent.
bool sip_subscribe_at_server(sip_call& control_call, sip_event_package package,
                             bool eventlist = false);
bool sip_subscribe_for_messages(sip_call& control_call, const fty_event_mwi_interrogate& request);

} // namespace tarv_os

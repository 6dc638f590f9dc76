// What the call layer wants to know from the server of an interface. It asks by a control call, and
// a subscription of the interface then reports to that.
#pragma once

#include "common/protocol/sip/message/sip_tables.h"
#include "common/protocol/sip/sip_forward.h"

namespace tarv_os {

struct fty_event_mwi_interrogate;

// False while the interface is stopped, when nothing has been asked.
bool sip_subscribe_at_server(sip_call& control_call, sip_event_package package,
                             bool eventlist = false);
bool sip_subscribe_for_messages(sip_call& control_call, const fty_event_mwi_interrogate& request);

} // namespace tarv_os

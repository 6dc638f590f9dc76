// Notifications for the members of a pickup group about each other's calls.
#pragma once

#include "common/protocol/sip/sip_forward.h"
#include "common/voip/fty_event.h"

namespace tarv_os {

// These functions send a NOTIFY to the subscriber of the control call.
void sip_indicate_group_call(sip_call& call, const fty_event_cp_group_indication_on& on);
void sip_indicate_group_call(sip_call& call, const fty_event_cp_group_indication_off& off);

} // namespace tarv_os

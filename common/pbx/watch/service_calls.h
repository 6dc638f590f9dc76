// Calls that ask the PBX itself for a service.
#pragma once

#include "common/voip/sig_event.h"

namespace tarv_os {

class pbx_api;
class pbx_connector_api;

// Takes a call whose first facility publishes presence, subscribes to presence or dialogs, or opens
// a chat. False leaves it, unchanged, to be routed like any other.
bool handle_service_call(pbx_api& pbx, pbx_connector_api& leg, sig_event_setup& setup,
                         std::vector<event>& facilities);

} // namespace tarv_os

// Calls that ask the PBX itself for a service.
#pragma once

#include "common/voip/sig_event.h"

namespace tarv_os {

class pbx_api;
class pbx_connector_api;

// Handles a call whose first facility publishes presence, subscribes to presence or dialogs, or
// opens a chat. False for any other call, which is then unchanged.
bool handle_service_call(pbx_api& pbx, pbx_connector_api& leg, sig_event_setup& setup,
                         std::vector<event>& facilities);

} // namespace tarv_os

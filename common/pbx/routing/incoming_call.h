// Starts an endpoint's own call, after its leg has been reported to observers.
#pragma once

#include "common/voip/sig_event.h"

namespace tarv_os {

class pbx_connector_api;

void handle_setup(pbx_connector_api& leg, sig_event_setup& setup);
void continue_held_setup(pbx_connector_api& leg, const sig_event_info& digits);

} // namespace tarv_os

// The supplementary services that an endpoint asks of the PBX during a call.
#pragma once

#include "common/voip/sig_event.h"

namespace tarv_os {

class pbx_connector_api;

constexpr uint8_t error_not_available = 3; // of the general errors of H.450.1

// Serves and takes out those that are the PBX's to serve. False when nothing is left for the peer.
bool take_requests(pbx_connector_api& leg, sig_event_facility& carrier);

} // namespace tarv_os

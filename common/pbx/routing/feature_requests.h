// Features that a phone requests for its user with a call without media.
#pragma once

#include "common/os/event.h"

#include <vector>

namespace tarv_os {

class pbx_connector_api;

// Sets or reports the user's diversions (H.450.3), enters or leaves a group, or picks up a call
// that waits elsewhere (H.450.5). False if it is another kind of call.
bool handle_feature_request(pbx_connector_api& leg, const std::vector<event>& facilities);

} // namespace tarv_os

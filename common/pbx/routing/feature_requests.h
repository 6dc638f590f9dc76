// What a phone asks for its user by a call without media.
#pragma once

#include "common/os/event.h"

#include <vector>

namespace tarv_os {

class pbx_connector_api;

// Diverts his calls or tells how they are diverted (H.450.3), takes or leaves his place in a group,
// and has a call ring at his phones that waits elsewhere (H.450.5). False when it is another call.
bool take_feature_request(pbx_connector_api& leg, const std::vector<event>& facilities);

} // namespace tarv_os

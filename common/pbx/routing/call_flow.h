// What an event from a leg's endpoint does to the other side of its call.
#pragma once

#include "common/voip/sig_event.h"

namespace tarv_os {

class pbx_connector_api;

void pass_received(pbx_connector_api& leg, event& e); // it has passed intercepts and state
// To its peer and dependents. The leg that it serves loses it, and is released when nothing else
// rings for it.
void release_peers(pbx_connector_api& leg, const sig_event_rel& release);

bool still_rings(const pbx_connector_api& caller); // a dependent of it may yet answer

} // namespace tarv_os

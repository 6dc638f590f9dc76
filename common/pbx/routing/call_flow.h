// Passes events from a leg's endpoint on to the other side of its call.
#pragma once

#include "common/voip/sig_event.h"

namespace tarv_os {

class pbx_connector_api;
class pbx_user;

// Called after the intercepts have passed the event, and the call state is updated.
void pass_received(pbx_connector_api& leg, event& e);
// Releases the leg's peer and its called legs. Also releases its calling leg, unless another called
// leg still rings.
void release_peers(pbx_connector_api& leg, const sig_event_rel& release);

bool still_rings(const pbx_connector_api& caller); // true: a called leg may still answer

} // namespace tarv_os

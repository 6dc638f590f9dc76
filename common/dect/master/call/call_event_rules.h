// What the master leaves out of the events that it passes on.
#pragma once

#include "common/voip/sig_event.h"

namespace tarv_os {

// Digits go as events of their own, unless the master's options let them travel among the media.
void drop_rtp_dtmf(packet& channels);
void drop_rtp_dtmf(event& e); // of a proposal

void drop_display(event& e);

} // namespace tarv_os

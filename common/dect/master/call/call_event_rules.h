// Removes from events what the master doesn't pass on.
#pragma once

#include "common/voip/sig_event.h"

namespace tarv_os {

// Removes DTMF from the codecs: digits travel as events of their own, unless the master's options
// allow them in RTP.
void drop_rtp_dtmf(packet& channels);
void drop_rtp_dtmf(event& e); // from an event that proposes media

void drop_display(event& e);

} // namespace tarv_os

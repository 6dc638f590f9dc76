// Removes data that the master doesn't forward between radios and PBX.
#pragma once

#include "common/voip/sig_event.h"

namespace tarv_os {

// Removes DTMF from the offered codecs: digits are sent as separate events, unless the master's
// options allow DTMF in RTP.
void drop_rtp_dtmf(packet& channels);
void drop_rtp_dtmf(event& e); // for events that contain a media offer

void drop_display(event& e);

} // namespace tarv_os

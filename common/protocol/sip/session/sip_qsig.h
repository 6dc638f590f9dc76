// A Q.931 DISCONNECT in the body of an INFO: the call has ended, but the peer should listen to
// tones or an announcement.
#pragma once

#include "common/lib/bytes.h"
#include "common/voip/sig_event.h"

#include <optional>

namespace tarv_os {

// Returns none for other types of messages.
std::optional<sig_event_disc> sip_qsig_read_disconnect(byte_view message);
std::vector<uint8_t> sip_qsig_write_disconnect(const sig_event_disc& disc);

} // namespace tarv_os

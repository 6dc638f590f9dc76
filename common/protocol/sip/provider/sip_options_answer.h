// OPTIONS requests ask for our capabilities, or carry data between devices of the same vendor.
#pragma once

#include "common/protocol/sip/message/sip_body.h"
#include "common/protocol/sip/sip_forward.h"
#include "common/voip/ras_event.h"

namespace tarv_os {

bool sip_options_want_sdp(const SIPMessage& options);
// The response includes SDP if the request asks for it.
void sip_answer_options(sip_tas& tas, const SIPMessage& options);

// Reads a "tarvelonics/data" body and its "cmd" parameter. The caller sets the event's reference.
std::optional<ras_event_tarvelonics_data> sip_read_own_data(const SIPMessage& options);
SIP_Body sip_own_data_body(const ras_event_tarvelonics_data& data);

} // namespace tarv_os

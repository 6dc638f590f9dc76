// Reports the running media to the call layer: SIG_MEDIA_INFO.
#pragma once

#include "common/protocol/sip/sip_forward.h"

namespace tarv_os {

void sip_report_media(sip_call& call); // does nothing if the call has no channel

} // namespace tarv_os

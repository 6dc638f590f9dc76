// What the call layer is told of the media that flow: SIG_MEDIA_INFO.
#pragma once

#include "common/protocol/sip/sip_forward.h"

namespace tarv_os {

void sip_report_media(sip_call& call); // nothing without a channel

} // namespace tarv_os

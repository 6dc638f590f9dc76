// Media statistics of a call, for listings.
#pragma once

#include "common/lib/document/xml_body.h"
#include "common/voip/sig_event.h"

namespace tarv_os {

void write_media_flow(xml_body_node media, const sig_event_media_info::direction& flow);

} // namespace tarv_os

// A master makes an unconfigured radio one of its own: the device's configuration is written, and
// the device starts again.
#pragma once

#include "common/dect/protocol/master_messages.h"

namespace tarv_os {

struct radio_parts;

void provision_radio(radio_parts& parts, const radio_setup& wanted);

} // namespace tarv_os

// Provisioning of an unconfigured radio by a master: writes the device's configuration and restarts
// the device.
#pragma once

#include "common/dect/protocol/master_messages.h"

namespace tarv_os {

struct radio_parts;

void provision_radio(radio_parts& parts, const radio_setup& wanted);

} // namespace tarv_os

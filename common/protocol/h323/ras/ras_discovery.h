// The multicast address for gatekeeper discovery.
#pragma once

#include "common/protocol/h323/transport_address.h"

namespace tarv_os {

constexpr transport_address ras_discovery_address{ip_addr::v4(224, 0, 1, 41), 1718};

} // namespace tarv_os

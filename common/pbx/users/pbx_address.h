#pragma once

#include "common/lib/ip_addr.h"

#include <string>

namespace tarv_os {

// The HTTP address of a PBX. Ports and path are 0 and empty unless a slave has reported them.
struct pbx_address {
    ip_addr addr; // unspecified: unknown
    uint16_t http_port = 0;
    uint16_t https_port = 0;
    std::string path;
};

} // namespace tarv_os

#pragma once

#include "common/lib/ip_addr.h"

#include <string>

namespace tarv_os {

// Where a PBX is reached by HTTP. Ports and path are what a slave has told; else 0 and empty.
struct pbx_address {
    ip_addr addr; // unspecified: nobody knows
    uint16_t http_port = 0;
    uint16_t https_port = 0;
    std::string path;
};

} // namespace tarv_os

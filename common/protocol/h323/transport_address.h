// An address and a port, as H.225.0 and H.245 carry them.
#pragma once

#include "common/lib/ip_addr.h"

namespace tarv_os {

struct transport_address {
    ip_addr ip;
    uint16_t port = 0;

    friend bool operator==(const transport_address&, const transport_address&) = default;
    friend auto operator<=>(const transport_address&, const transport_address&) = default;
};

} // namespace tarv_os

// The path on which a RAS message reached the gatekeeper. The answer is sent back on it.
#pragma once

#include "common/os/event.h"
#include "common/protocol/h323/transport_address.h"

namespace tarv_os {

struct ras_path {
    transport_address remote;
    transport_address local;
    context_t connection = 0; // the number of a signalling connection (H.460.17); 0: datagrams
    bool has_connection() const { return connection != 0; }
};

} // namespace tarv_os

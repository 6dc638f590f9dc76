// Operations for handsets that master and PBX exchange over a trunk, in a Facility element of
// Q.931.
#pragma once

#include "common/voip/sig_event.h"

#include <optional>

namespace tarv_os {

sig_event_facility location_registration(const party_number& handset);
sig_event_facility trunk_status(bool in_use);

struct trunk_operation {
    bool asks_for_status = false;
    std::optional<uint8_t> messages; // number of messages waiting for a handset
};
trunk_operation read_trunk_operation(const sig_event_facility& e);

} // namespace tarv_os

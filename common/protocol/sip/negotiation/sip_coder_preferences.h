// The coders that the call layer has, in the order that its configuration wants.
#pragma once

#include "common/voip/channel_event.h"

namespace tarv_os {

struct sip_preference_context {
    const channels& network;   // whose dynamic payload types are followed
    uint16_t active_coder = 0; // goes first in place of the preferred one
    bool local_fax = false;
    bool red = false; // redundant audio is used where the network has it
};

// Reorders and filters a LOCAL or RELAY record. False: no coder would be left, so all stay.
bool sip_apply_preferences(channels& record, const coder_config& preferences,
                           const sip_preference_context& context);

} // namespace tarv_os

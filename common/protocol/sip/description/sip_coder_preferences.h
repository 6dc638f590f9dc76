// Applies the configured codec preferences to the codecs of the call layer.
#pragma once

#include "common/voip/channel_event.h"

namespace tarv_os {

struct sip_preference_context {
    const channels& network;   // source of the dynamic payload types
    uint16_t active_coder = 0; // this codec goes first, in place of the preferred one
    bool local_fax = false;
    bool red = false; // add redundant audio (RFC 2198) if the network has it
};

// Reorders and filters the codecs of a LOCAL or RELAY record. Returns false, and keeps all codecs,
// if none would be left.
bool sip_apply_preferences(channels& record, const coder_config& preferences,
                           const sip_preference_context& context);

} // namespace tarv_os

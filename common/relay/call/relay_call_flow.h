// Handles the events from the legs of a call.
#pragma once

#include "common/relay/call/relay_context.h"

namespace tarv_os {

// ---- relay_call_flow.cpp

void on_leg_event(relay_connector& from, event& e);     // for events from the leg's call
void handle_leg_event(relay_connector& from, event& e); // bypasses the leg's feature codes
void on_channel_event(relay_connector& from, event& e);

// Stores the codecs and statistics for call records. Null leaves a direction unchanged.
void update_media_records(relay_connector& leg, const sig_event_media_info::direction* sent,
                          const sig_event_media_info::direction* received);

inline call_media media_selected(packet channels = {}) {
    return {std::move(channels), channels_command::select, any_channel};
}

// ---- call_clearing.cpp

void on_disc(relay_connector& from, event& disc);
void on_rel(relay_connector& from, event& rel);
void release_if_idle(relay_entity& call); // ends the relayed call if neither leg has a call
// Call this for each new party and each SIG_CHANNELS from a leg. If these go in circles, releases
// the call and returns true.
bool release_if_circular(relay_connector& from);

} // namespace tarv_os

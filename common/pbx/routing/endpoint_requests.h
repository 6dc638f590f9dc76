// Supplementary services that an endpoint requests during a call.
#pragma once

#include "common/voip/sig_event.h"

namespace tarv_os {

class pbx_connector_api;

constexpr uint8_t error_not_available = 3; // one of the general errors of H.450.1

// Handles and removes the requests meant for the PBX. False if nothing is left for the peer.
bool handle_requests(pbx_connector_api& leg, sig_event_facility& carrier);
// A line may name its party while it rings or when it answers. Stores that name for phones that get
// the call later.
void store_name(pbx_connector_api& leg, event& e);
// An outside line may also name the party to whom it diverts when it rings or answers. Changes that
// party as in SIG_FACILITY.
void show_diverted_party(const pbx_connector_api& leg, event& e);

} // namespace tarv_os

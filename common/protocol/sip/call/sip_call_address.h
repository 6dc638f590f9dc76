// Sets the URIs and identifiers of a call's dialog.
#pragma once

#include "common/os/memory.h"
#include "common/protocol/sip/sip_forward.h"

namespace tarv_os {

// Returns an empty text if the interface has an address, but no domain.
text sip_own_domain(const sip_signaling& sig_app);

// Functions for outgoing calls that have an endpoint:
void sip_init_call_id(sip_call& call);
void sip_init_from(sip_call& call);
void sip_init_to(sip_call& call);
void sip_init_request_uri(sip_call& call);

// Functions for all calls:
void sip_init_contact(sip_call& call);
void sip_init_identity(sip_call& call); // does nothing if the call has no endpoint

} // namespace tarv_os

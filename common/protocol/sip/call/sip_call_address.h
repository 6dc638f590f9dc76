// What a dialog and its two sides are called. Each function writes into the call.
#pragma once

#include "common/os/memory.h"
#include "common/protocol/sip/sip_forward.h"

namespace tarv_os {

text sip_own_domain(const sip_signaling& sig_app); // none when the interface has only an address

// Of an outgoing call, which is bound
void sip_init_call_id(sip_call& call);
void sip_init_from(sip_call& call);
void sip_init_to(sip_call& call);
void sip_init_request_uri(sip_call& call);

// Of both kinds
void sip_init_contact(sip_call& call);
void sip_init_identity(sip_call& call); // nothing for one that isn't bound

} // namespace tarv_os

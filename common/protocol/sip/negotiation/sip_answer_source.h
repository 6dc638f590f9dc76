// Obtains the answer to an SDP offer of the peer. The channel creates the answer if the media end
// or are relayed in this device; otherwise the call layer does.
#pragma once

#include "common/protocol/sip/sip_forward.h"

namespace tarv_os {

void sip_get_answer_for_ack(sip_call& call); // also used for a PRACK
// `retrieves_call` is true if the peer's offer also ends its hold.
void sip_get_answer_for_reinvite(sip_call& call, bool retrieves_call);
void sip_get_answer_for_update(sip_call& call, bool retrieves_call);
void sip_get_offer(sip_call& call); // obtains the offer that answers an offerless re-INVITE

} // namespace tarv_os

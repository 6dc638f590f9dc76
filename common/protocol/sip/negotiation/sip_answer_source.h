// Who answers an offer of the peer: the channel, when the media end or are relayed here, or the
// call layer.
#pragma once

#include "common/protocol/sip/sip_forward.h"

namespace tarv_os {

void sip_get_answer(sip_call& call); // for the PRACK or the ACK
// These may retrieve the call, which ends a hold.
void sip_get_answer_for_reinvite(sip_call& call, bool retrieves_call);
void sip_get_answer_for_update(sip_call& call, bool retrieves_call);
void sip_get_offer(sip_call& call); // the peer wants one

} // namespace tarv_os

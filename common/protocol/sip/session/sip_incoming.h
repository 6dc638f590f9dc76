// What the handlers of a peer's requests within calls have in common.
#pragma once

#include "common/protocol/sip/call/sip_call.h"
#include "common/protocol/sip/dialog/sip_call_reading.h"
#include "common/protocol/sip/endpoint/sip_client.h"
#include "common/protocol/sip/message/sip_headers.h"

namespace tarv_os {

// Offers the call layer a new call, whose INVITE this is; null when that was rejected.
sip_call* sip_start_call(sip_client& client, sip_tas_invite& tas, std::vector<event> facilities);

// The call that a request belongs to; without one it is answered with 481.
sip_call* sip_require_call(sip_client& client, sip_tas& tas, const SIPMessage& request);
// The same for what would harm the call: who only knows it, and isn't at the peer, signs that.
sip_call* sip_admit_to_call(sip_client& client, sip_tas& tas, SIPMessage& request);

// Peers disagree on which tag is whose, so both ways are tried.
sip_call* sip_find_dialog(const sip_port& port, const sip_dialog_key& dialog,
                          const sip_client* only_of = nullptr);
sip_call* sip_find_replaced_call(const sip_port& port, const SIP_Replaces& replaces);

// An INVITE for a call that has been answered.
void sip_recv_reinvite(sip_client& client, sip_call& call, sip_tas_invite& tas,
                       const SIPMessage& invite);

// The peer has the final response to that INVITE all the same.
void sip_take_lost_ack(sip_client& client, sip_call& call, sip_tas_invite& answered);

// What an INVITE says of the way that its call has come: who transferred it, who diverted it.
std::vector<event> sip_read_call_history(const SIPMessage& invite, const sip_settings& settings);

} // namespace tarv_os

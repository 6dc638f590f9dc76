// Steps that the handlers of a call's own requests, and of their responses, have in common.
#pragma once

#include "common/protocol/sip/call/sip_call.h"

namespace tarv_os {

// It has a 2xx, and the ACK waits for the call layer's answer.
bool sip_awaits_ack(const sip_tac_invite& invite);

// The call's INVITE has come to its end: what waited for that goes on. The name is for the trace.
void sip_resume_after_invite(sip_call& call, const char* handler);

bool sip_awaits_peer(const sip_call& call); // its offer or its answer
// For a peer that has said nothing usable: the coder is its offer or its answer, whichever is
// awaited. False when neither is.
bool sip_speak_for_peer(sip_call& call, const coder_entry& coder);
// Ends an exchange that awaits the peer, without a word to the call layer.
void sip_abandon_exchange(sip_call& call);

// The session wasn't refreshed: the call layer gets SIG_DISC, and the BYE will tell why.
void sip_session_lost(sip_call& call);

// Sends the request again with credentials; false when it could not be sent.
bool sip_answer_challenge(sip_call& call, sip_client_transaction& tac, const SIPMessage& response);
void sip_report_refused_password(const sip_call& call);

} // namespace tarv_os

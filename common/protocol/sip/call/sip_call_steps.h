// Steps that the handlers of a call's transactions have in common.
#pragma once

#include "common/protocol/sip/call/sip_call.h"

namespace tarv_os {

// The extensions that its messages name.
sip_option_tag_set sip_supported_by(const sip_signaling& sig_app);

// A request of the peer that has no final response yet; false for null.
bool sip_is_unanswered(const sip_server_transaction* request);
void sip_terminate_invite(sip_tas_invite* invite); // by 487, if it is unanswered

// It has a 2xx, and the ACK waits for the call layer's answer.
bool sip_awaits_ack(const sip_tac_invite& invite);

// The call's INVITE has come to its end: what waited for that goes on. The name is for the trace.
void sip_resume_after_invite(sip_call& call, const char* handler);

// The same for media that are still being agreed on: nobody else would go on with them.
void sip_end_exchange(sip_call& call);

// The peer's answer was due, and can't come any more: the media stay as they were.
void sip_do_without_answer(sip_call& call);
void sip_do_without_update(sip_call& call); // the peer doesn't take the offer in that

// The peer has been asked to transfer the call, and says nothing of the outcome.
void sip_transfer_unanswered(sip_call& call);

// True when the call is over.
bool sip_refresh_refused(sip_call& call, unsigned code);

// Sends the request again with credentials; false when it could not be sent.
bool sip_answer_challenge(sip_call& call, sip_client_transaction& tac, const SIPMessage& response);
void sip_report_refused_password(const sip_call& call);

} // namespace tarv_os

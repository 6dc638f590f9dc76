// Steps shared by the handlers of a call's transactions.
#pragma once

#include "common/protocol/sip/call/sip_call.h"

namespace tarv_os {

// The extensions that messages of this interface list in the Supported header.
sip_option_tag_set sip_supported_by(const sip_signaling& sig_app);

// True if this request of the peer has no final response yet. False for null.
bool sip_is_unanswered(const sip_server_transaction* request);
void sip_terminate_invite(sip_tas_invite* invite); // sends 487 if the INVITE is unanswered

// True if our INVITE has received a 2xx, and its ACK waits for the call layer's answer.
bool sip_awaits_ack(const sip_tac_invite& invite);

// Must be called whenever a request with SDP, or an exchange of offer and answer, has ended. Goes
// on with what had to wait for that: see sip_go_on.cpp. `handler` is only used in traces.
enum class sip_ended : bool { exchange, invite_of_peer };
void sip_go_on(sip_call& call, sip_ended what, const char* handler = nullptr);
void sip_try_again(sip_call& call); // sends a refused INVITE or offer again

// Refuses the peer's open re-INVITE or UPDATE, if there is one. The media stay as they were before.
void sip_refuse_change(sip_call& call, unsigned code);
// If the peer's answer is due but can't come any more, keeps the media as they were.
void sip_assume_answer(sip_call& call);
// Handles a 2xx to a re-INVITE that has already timed out. The peer uses its answer, so the other
// leg must learn the peer's new address or SRTP key.
void sip_read_overdue_answer(sip_call& call, const SIPMessage& ok);
// Handles the peer's refusal of an UPDATE with our offer.
void sip_handle_refused_update(sip_call& call);

// Ends a transfer as failed, because the peer has not reported its outcome.
void sip_transfer_unanswered(sip_call& call);

// Sends the INVITE to the target that the response names, or lets the call layer call that target.
// Returns false if the response names none.
bool sip_follow_redirect(sip_call& call, const SIPMessage& response);

// True if the call must end because the peer has refused to refresh the session.
bool sip_refusal_ends_session(const sip_call& call, unsigned code);

// Sends the request again with credentials. Returns false if it could not be sent.
bool sip_answer_challenge(sip_call& call, sip_client_transaction& tac, const SIPMessage& response);
void sip_report_refused_password(const sip_call& call);

} // namespace tarv_os

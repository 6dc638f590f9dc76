// The requests that acknowledge and end calls, and how a request finds its call.
#include "common/protocol/sip/session/sip_incoming.h"

#include "common/protocol/sip/call/sip_call_steps.h"
#include "common/protocol/sip/call/sip_call_user.h"

namespace tarv_os {

namespace {

bool awaits_answer_of_peer(const sip_call& call) {
    return call.exchange.is(sip_exchange::peer_must_answer);
}

void read_late_answer(sip_call& call, const char* sdp, sip_reinvite_reason reason) {
    call.sdp.read(sdp, sip_call_sdp::carrier::ack, reason);
    if (!call.client())
        return;
    call.hold.report_retrieval_by_answer();
    if (call.exchange.is(sip_exchange::peer_answered))
        call.app_media.report_channels();
}

bool is_rejected(const sip_tas_invite& acknowledged) {
    const SIPMessage* response = acknowledged.response();
    return response && response->response_code() >= 300;
}

void end_invite(sip_call& call, const sip_tas_invite& acknowledged) {
    call.invites.on_ack(acknowledged);
    // In overlap dialling, the ACK of an earlier, rejected INVITE may come late.
    if (!acknowledged.in_dialog && !is_rejected(acknowledged) &&
        call.state() == sip_call_state::connected)
        call.process_net_event(sig_event_conn_ack{});
}

void go_on_after_ack(sip_call& call) {
    if (!call.postponed_channels.empty() && call.call_user() &&
        call.call_user()->release_postponed()) {
        call.client()->note_function("recv_ack", "Discard postponed_app_channels ...");
        return call.postponed_channels.drop();
    }
    sip_go_on(call, sip_ended::invite_of_peer, "recv_ack");
}

// After a CANCEL of a re-INVITE, the session stays as it was (RFC 3261, section 14.1).
void withdraw_reinvite(sip_call& call) {
    sip_terminate_invite(call.invites.modifying());
    call.media.undo_change_of_peer();
}

cause_ie cause_of_bye(const SIPMessage& bye) {
    const bool no_media = SIP_Reason(bye).get_sip_cause() == 415;
    return no_media ? cause_ie::of(cause_incompatible_destination) : sip_cause_of(bye);
}

cause_ie cause_of_cancel(const SIP_Reason& reason) {
    const bool elsewhere =
        reason.get_q850_cause() == cause_answered_elsewhere || reason.get_sip_cause() == 200;
    return cause_ie::of(elsewhere ? cause_answered_elsewhere : cause_normal);
}

} // namespace

sip_call* sip_require_call(sip_client& client, sip_tas& tas, const SIPMessage& request) {
    sip_call* call = client.calls.find(request);
    if (!call)
        tas.xmit_response(481);
    return call;
}

sip_call* sip_admit_to_call(sip_client& client, sip_tas& tas, SIPMessage& request) {
    sip_call* call = sip_require_call(client, tas, request);
    return call && client.admission.require_address_or_credentials(tas, request) ? call : nullptr;
}

sip_call* sip_find_dialog(const sip_port& port, const sip_dialog_key& dialog,
                          const sip_client* only_of) {
    sip_call* call = port.find_call(dialog, only_of);
    return call ? call : port.find_call(dialog.swapped(), only_of);
}

sip_call* sip_find_replaced_call(const sip_port& port, const SIP_Replaces& replaces) {
    return sip_find_dialog(port, {.call_id = replaces.call_id,
                                  .remote_tag = replaces.from_tag,
                                  .local_tag = replaces.to_tag});
}

// An ACK with an answer must come from the peer: otherwise an attacker could divert the audio.
bool sip_client::accepts_ack(const sip_tas_invite& tas, const SIPMessage& ack) {
    const sip_call* call = calls.find(ack);
    return !call || !awaits_answer_of_peer(*call) || admission.is_of_peer(tas.source_addr(), ack);
}

void sip_client::recv_ack(sip_tas_invite& tas, SIPMessage& ack) {
    note_function("recv_ack");
    sip_call* call = calls.find(ack);
    if (!call)
        return;
    end_invite(*call, tas);
    if (awaits_answer_of_peer(*call)) {
        const char* sdp = sip_sdp_of(ack);
        if (!sdp && is_rejected(tas))
            return;
        if (!sdp) { // only this ACK could carry the answer (RFC 3261, section 13.2.1)
            sip_assume_answer(*call);
            return go_on_after_ack(*call);
        }
        call->protection.read(ack);
        read_late_answer(*call, sdp,
                         tas.in_dialog ? sip_reinvite_reason::modification
                                       : sip_reinvite_reason::call_setup);
        if (!call->client())
            return;
        sip_assume_answer(*call); // needed if the answer was unreadable
        if (!call->exchange.is_idle())
            return;
    }
    go_on_after_ack(*call);
}

void sip_end_unacknowledged_invite(sip_call& call, sip_tas_invite& answered) {
    answered.cancel(); // stops retransmitting the response
    end_invite(call, answered);
    sip_assume_answer(call);
    go_on_after_ack(call);
}

void sip_client::recv_prack(sip_tas& tas, SIPMessage& request) {
    note_function("recv_prack");
    sip_call* call = sip_admit_to_call(*this, tas, request);
    if (!call)
        return;
    const sip_tas_invite* invite = call->invites.opening();
    if (!invite ||
        (request.has_header(sip_header::rack) && SIP_RAck(request).cseq != invite->cseq())) {
        tas.xmit_response(481);
        return;
    }
    call->exchange.accept(sip_exchange_event::offer_sent);
    if (const char* sdp = sip_sdp_of(request); sdp && awaits_answer_of_peer(*call))
        read_late_answer(*call, sdp, sip_reinvite_reason::call_setup);
    tas.xmit_response(200, {.contact = call->dialog.contact()});
}

// A CANCEL can't be challenged (RFC 3261, section 22.1), so it must come from the peer's address.
void sip_client::recv_cancel(sip_tas& tas, SIPMessage& request) {
    note_function("recv_cancel");
    if (const sip_tas_invite* replacing = calls.replacing();
        replacing && replacing->call_id() == request.call_id() &&
        replacing->source_addr() == tas.source_addr()) {
        sip_terminate_invite(calls.take_replacing());
        tas.xmit_response(200);
        return unregister_if_unused();
    }
    sip_call* call = sip_require_call(*this, tas, request);
    if (!call)
        return;
    if (!admission.is_at_peer(tas.source_addr(), call)) {
        tas.xmit_response(481);
        return;
    }

    sip_call_invites& open = call->invites;
    if (sip_is_unanswered(open.opening()) && !open.is_cancelled()) {
        open.set_cancel(tas);
        call->process_net_event(sig_event_rel{.cause = cause_of_cancel(SIP_Reason(request))});
        return call->postponed_channels.drop();
    }
    // A CANCEL that crosses the final response has no effect (RFC 3261, section 9.2).
    if (sip_is_unanswered(open.modifying()))
        withdraw_reinvite(*call);
    tas.xmit_response(200, {.contact = call->dialog.contact()});
}

void sip_client::recv_bye(sip_tas& tas, SIPMessage& request) {
    note_function("recv_bye");
    sip_call* call = sip_require_call(*this, tas, request);
    if (!call)
        return;
    if (!admission.require_address_or_credentials(tas, request))
        return call->verify_session(); // the phone may have moved, and may not answer a challenge
    sip_terminate_invite(call->invites.detach_opening());
    sip_terminate_invite(call->invites.take_modifying());
    if (sip_tas* update = call->invites.take_update())
        update->xmit_response(487);

    call->process_net_event(
        sig_event_rel{.cause = cause_of_bye(request), .user_user = sip_user_user_of(request)});
    tas.xmit_response(200, {.contact = call->dialog.contact()});
    if (call->client())
        calls.unbind(*call);
}

} // namespace tarv_os

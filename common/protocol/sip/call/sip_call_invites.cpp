#include "common/protocol/sip/call/sip_call_invites.h"

#include "common/protocol/sip/call/sip_call_sending.h"
#include "common/protocol/sip/call/sip_call_steps.h"
#include "common/protocol/sip/endpoint/sip_client.h"
#include "common/protocol/sip/interface/sip_reg.h"
#include "common/protocol/sip/message/sip_address.h"
#include "common/protocol/sip/message/sip_header_fields.h"
#include "common/protocol/sip/message/sip_uri.h"
#include "common/protocol/sip/negotiation/sip_channel.h"
#include "common/protocol/sip/provider/sip_provider.h"

namespace tarv_os {

// ---- Contents of the messages

static sip_call_options session_options(const sip_call& call, const text& sdp) {
    return {.identity = call.parties.local_identity(),
            .identity_asserted = call.provider.settings.pai,
            .session_expires = call.session_timer.interval(),
            .supported = sip_supported_by(call.sig_app),
            .kpml = call.sig_app.has(sip_option::kpml_dialing),
            .call_type = call.protection.type(),
            .sdp = sdp,
            .anonymous = call.parties.own().restricted};
}

static text diverting_address(const sip_call& call, const sip_call_party& party) {
    const text& host = call.client()->domain;
    if (party.restricted) // names nobody, but proves that the call was diverted
        return sip_address(host, "anonymous").to_name_addr();
    const ucs2_text name = call.provider.settings.no_diverting_name ? ucs2_text() : party.name;
    if (party.number.digit_count())
        return sip_address::from_number_and_name(host, party.number, name).to_name_addr();
    if (sip_is_sip_uri(party.id))
        return sip_in_brackets(sip_uri_from_ucs2(party.id));
    return party.id ? text(sip_address(host, party.id.utf8(), name).to_name_addr()) : text();
}

static sip_sig_option sig_option(bool number_complete) {
    return number_complete ? sip_sig_option::sending_complete : sip_sig_option::overlap_dialing;
}

static sip_call_options new_invite_options(sip_call& call) {
    const sip_call_setup& setup = call.setup;
    sip_call_options options = session_options(call, call.sdp.describe());
    options.max_forwards = setup.hops;
    options.diverting = {diverting_address(call, setup.diverting), setup.diversion_reason};
    options.first_called = {diverting_address(call, setup.first_called),
                            setup.first_diversion_reason};
    options.referred_by = setup.referred_by;
    options.replaces = setup.replaces;
    options.sig_option = sig_option(call.dialling.number_complete());
    options.remote_control = setup.remote_control;
    options.user_user = setup.user_user;
    options.raw_headers = setup.raw_headers;
    return options;
}

static sip_call_options reinvite_options(sip_call& call, sip_reinvite_reason reason) {
    using enum sip_reinvite_reason;
    sip_call_options options =
        session_options(call, call.sdp.describe(call.sdp.source_for(reason)));
    options.refresher =
        call.session_timer.refreshes_here() ? sip_refresher::uac : sip_refresher::uas;
    if (call.sig_app.has(sip_option::remote_cc) && (reason == hold || reason == retrieve))
        options.call_info =
            reason == hold ? "<urn:X-cisco-remotecc:hold>" : "<urn:X-cisco-remotecc:resume>";
    return options;
}

sip_call_invites::sip_call_invites(sip_call& call, context_t timer_context)
    : call_(call), retry_timer_(call, timer_context) {}

void sip_call_invites::end() {
    sip_terminate_invite(detach_opening());
    sip_terminate_invite(take_modifying());
    if (sip_tas* update = take_update(); sip_is_unanswered(update))
        update->xmit_reject(487);
    if (sip_tas* cancel = cancel_.take())
        cancel->xmit_response(200, {.contact = call_.dialog.contact()});
    for (sip_tac_invite* invite : {sent_.take(), earlier_.take()})
        if (invite && !invite->is_final())
            invite->cancel();
        else if (invite && invite->state() == sip_transaction::state_id::terminated)
            invite->abandon(); // over TCP, only an ACK would otherwise end the transaction
}

// ---- Received from the peer

bool sip_call_invites::has_unanswered_change() const {
    return update_ || sip_is_unanswered(modifying_);
}

void sip_call_invites::on_ack(const sip_tas_invite& invite) {
    if (opening_ == &invite)
        opening_ = {};
    else if (modifying_ == &invite)
        modifying_ = {};
}

void sip_call_invites::answer_cancel() {
    sip_tas* cancel = cancel_.take();
    if (!cancel)
        return;
    if (sip_tas_invite* invite = detach_opening())
        invite->xmit_reject(487);
    cancel->xmit_response(200, {.contact = call_.dialog.contact()});
}

void sip_call_invites::send_provisional(unsigned code, const text& sdp, const text& alert_info) {
    sip_tas_invite* invite = opening_;
    if (!invite)
        return;
    invite->sdp_sent_in_provisional |= !sdp.empty();
    invite->xmit_provisional(code, {.contact = call_.dialog.contact(),
                                    .identity = call_.parties.local_identity(),
                                    .alert_info = alert_info,
                                    .sig_option = sig_option(call_.dialling.proceeds()),
                                    .rseq = call_.reliability.number_for(code, !sdp.empty()),
                                    .sdp = sdp});
}

void sip_call_invites::send_ok(sip_tas_invite& invite, const text& sdp) {
    sip_call_options options = session_options(call_, sdp);
    options.refresher =
        call_.session_timer.refreshes_here() ? sip_refresher::uas : sip_refresher::uac;
    invite.xmit_response(200, call_.dialog.contact(), options);
}

void sip_call_invites::accept(sip_tas_invite& invite, const text& sdp) {
    call_.hold.set_hold_notice(sdp);
    send_ok(invite, sdp);
    call_.session_timer.restart();
}

void sip_call_invites::accept_update(sip_tas& update, const text& sdp) {
    update.xmit_update_response(200, {.contact = call_.dialog.contact(),
                                      .session_expires = call_.session_timer.interval(),
                                      .call_type = call_.protection.type(),
                                      .sdp = sdp});
}

// ---- Sent to the peer

void sip_call_invites::send(sip_reinvite_reason reason, const sip_call_options& options) {
    sip_client& client = *call_.client();
    auto& invite = sip_tac_invite::create(client, client.next_cseq(), client.destination(), reason);
    sent_ = &invite;
    has_crossed_ = false;
    timed_out_ = 0;
    invite.set_auth_data(call_.auth, sip_method::invite);
    invite.xmit_invite_request(call_.dialog, options);
}

void sip_call_invites::send_new() {
    sip_client& client = *call_.client();
    call_.note("sip_call::send_new_invite() to %#a:%u", client.remote().addr, client.remote().port);
    call_.dialog.reset();
    call_.reliability.forget_received();
    call_.exchange.accept(sip_exchange_event::invite_lacks_offer);
    sip_call_options options = new_invite_options(call_);
    call_.hold.set_hold_notice(options.sdp);
    if (call_.sig_app.has(sip_option::remote_cc) && !call_info_.empty())
        options.call_info = lib_string("<urn:x-cisco-remotecc:callinfo>;gci=%s", call_info_);
    send(sip_reinvite_reason::call_setup, options);
}

void sip_call_invites::send_again(sip_reinvite_reason reason) {
    sip_client& client = *call_.client();
    if (call_.hold.clear_due_retrieval())
        reason = sip_reinvite_reason::retrieve;
    call_.note("sip_call::send_reinvite(%s) to %#a:%u", sip_reinvite_reason_name(reason),
               client.remote().addr, client.remote().port);
    const sip_call_options options = reinvite_options(call_, reason);
    call_.session_timer.restart();
    send(reason, options);
}

void sip_call_invites::send_ack(sip_tac_invite& invite, const text& sdp) {
    older_is_open_ = false;
    invite.xmit_ack_request({.request_uri = call_.dialog.target(),
                             .route_set = call_.dialog.routes(),
                             .sdp = sdp,
                             .call_type = sdp.empty() ? nullptr : call_.protection.type()});
}

void sip_call_invites::send_prack(uint32_t invite_cseq) {
    sip_prack_request request{.rseq = call_.reliability.acknowledge(), .invite_cseq = invite_cseq};
    if (call_.exchange.is(sip_exchange::app_answered)) {
        request.sdp = call_.sdp.describe();
        call_.exchange.accept(sip_exchange_event::answer_sent);
    }
    sip_tac& prack = call_.client()->new_request();
    prack.set_auth_data(call_.auth, sip_method::prack);
    prack.xmit_prack_request(call_.dialog, request);
}

void sip_call_invites::cancel(unsigned code) {
    if (!sent_ || call_.requests.has(sip_purpose::cancel))
        return;
    call_.note("sip_call::cancel_tac_invite() ...");
    sip_client& client = *call_.client();
    sip_tac_invite& invite = *sent_.take();
    sip_cancel_request request{.code = code};
    if (code == 200 && !call_.provider.settings.no_ms_acceptedby)
        request.accepted_by = sip_get_uri(call_.dialog.remote_uri());

    sip_tac& cancel = call_.requests.add(
        sip_purpose::cancel, sip_tac::create(client, invite.cseq(), invite.destination()));
    sip_reg* registration = call_.sig_app.registrations.current();
    if (registration && call_.sig_app.config.voip_type != sip_voip_type::registrar)
        cancel.set_auth_data(registration->login.answer(), sip_method::cancel);
    cancel.xmit_cancel_request(call_.dialog, invite, request);

    if (invite.reason == sip_reinvite_reason::call_setup)
        client.port().cancelled_invites.remember(invite, call_.auth);
    invite.reason = sip_reinvite_reason::obsolete;
    invite.cancel();
    call_.postponed_channels.drop();
}

void sip_call_invites::forget_sent() {
    sent_ = nullptr;
    retry_timer_.stop();
}

// ---- Overlap dialling

void sip_call_invites::expect_next() {
    if (sent_)
        earlier_ = sent_;
}

void sip_call_invites::confirm(sip_tac_invite& answered) {
    call_.setup.raw_headers = {}; // the headers belong to a transfer that is now complete
    if (earlier_ == &answered) {
        std::swap(earlier_, sent_);
    } else if (sent_ && sent_ != &answered && sent_->reason == sip_reinvite_reason::call_setup) {
        // In overlap dialling, several INVITEs may be open. The peer has answered one that is older
        // than the last two.
        sent_->reason = sip_reinvite_reason::obsolete;
        sent_ = &answered;
    }
    if (sip_tac_invite* other = earlier_.take())
        other->reason = sip_reinvite_reason::obsolete;
}

bool sip_call_invites::on_rejection(const sip_tac_invite& rejected) {
    if (earlier_ == &rejected)
        earlier_ = nullptr;
    if (sent_ != &rejected)
        return false;
    if (!earlier_)
        return true;
    sent_ = earlier_.take();
    return false;
}

void sip_call_invites::cancel_earlier() {
    sip_tac_invite* earlier = earlier_.take();
    if (!earlier)
        return;
    if (!earlier->is_final())
        call_.client()->port().cancelled_invites.remember(*earlier, call_.auth);
    earlier->cancel();
}

} // namespace tarv_os

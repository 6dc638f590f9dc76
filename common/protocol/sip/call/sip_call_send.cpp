// The requests and responses that a call sends, and the timers that make it send them.
#include "common/protocol/sip/call/sip_call_send.h"

#include "common/protocol/sip/call/sip_to_peer.h"
#include "common/protocol/sip/endpoint/sip_client.h"
#include "common/protocol/sip/interface/sip_reg.h"
#include "common/protocol/sip/message/sip_address.h"
#include "common/protocol/sip/message/sip_header_fields.h"
#include "common/protocol/sip/message/sip_headers_dialog.h"
#include "common/protocol/sip/message/sip_identifiers.h"
#include "common/protocol/sip/message/sip_uri.h"
#include "common/protocol/sip/provider/sip_provider.h"

namespace tarv_os {

// ---- What its messages say

static sip_option_tag_set supported_by(const sip_signaling& sig_app) {
    using enum sip_option_tag;
    sip_option_tag_set tags{rel100, replaces, privacy, timer, from_change, histinfo, answermode};
    if (sig_app.has(sip_option::no_100rel))
        tags.remove(rel100);
    if (sig_app.has(sip_option::remote_cc))
        tags |= {norefersub,        extended_refer,     x_cisco_callinfo,
                 x_cisco_sis_3_0_0, x_cisco_serviceuri, x_cisco_srtp_fallback};
    return tags;
}

static sip_call_options session_options(const sip_call& call, const text& sdp) {
    return {.identity = call.parties.local_identity(),
            .identity_asserted = call.provider.settings.pai,
            .session_expires = call.session_timer.interval(),
            .supported = supported_by(call.sig_app),
            .kpml = call.sig_app.has(sip_option::kpml_dialing),
            .call_type = call.get_call_type(),
            .sdp = sdp,
            .anonymous = call.parties.own().restricted};
}

static text diverting_address(const sip_call& call, const sip_call_party& party) {
    const text& host = call.client()->domain;
    const ucs2_text name = call.provider.settings.no_diverting_name ? ucs2_text() : party.name;
    if (party.number.digit_count())
        return sip_address::from_number_and_name(host, party.number, name).to_name_addr();
    if (sip_is_sip_uri(party.id))
        return sip_in_brackets(sip_uri_from_ucs2(party.id));
    return party.id ? text(sip_address(host, party.id.utf8(), name).to_name_addr()) : text();
}

static sip_call_options new_invite_options(sip_call& call) {
    const sip_call_setup& setup = call.setup;
    sip_call_options options = session_options(call, call.media.app_sdp());
    options.max_forwards = setup.hops;
    options.diverting = {diverting_address(call, setup.diverting), setup.diversion_reason};
    options.first_called = {diverting_address(call, setup.first_called),
                            setup.first_diversion_reason};
    options.referred_by = setup.referred_by;
    options.replaces = setup.replaces;
    options.sig_option = call.dialling.announced_complete() ? sip_sig_option::sending_complete
                                                            : sip_sig_option::overlap_dialing;
    options.answer_mode = setup.answer_mode;
    options.user_user = setup.user_user;
    options.raw_headers = setup.raw_headers;
    if (call.sig_app.has(sip_option::remote_cc) && !call.setup.cisco_call_info.empty())
        options.call_info =
            lib_string("<urn:x-cisco-remotecc:callinfo>;gci=%s", call.setup.cisco_call_info);
    return options;
}

static sip_call_options reinvite_options(sip_call& call, sip_reinvite_reason reason) {
    using enum sip_reinvite_reason;
    // The call layer's own text knows nothing of the direction that a hold has set.
    const bool in_transit = reason == call_setup || reason == modification || reason == refresh;
    sip_call_options options = session_options(
        call, in_transit ? call.media.app_sdp() : call.media.encode_session_description());
    options.refresher =
        call.session_timer.refreshes_here() ? sip_refresher::uac : sip_refresher::uas;
    if (call.sig_app.has(sip_option::remote_cc) && (reason == hold || reason == retrieve))
        options.call_info =
            reason == hold ? "<urn:X-cisco-remotecc:hold>" : "<urn:X-cisco-remotecc:resume>";
    return options;
}

// ---- INVITE

static void send_invite(sip_call& call, sip_reinvite_reason reason,
                        const sip_call_options& options) {
    sip_client& client = *call.client();
    auto& invite =
        sip_tac_invite::create(client, sip_next_sequence(), client.destination(), reason);
    call.transactions.invite_out = &invite;
    invite.set_auth_data(call.auth, sip_method::invite);
    invite.xmit_invite_request(call.dialog, options);
}

void sip_call::send_new_invite() {
    note("sip_call::send_new_invite() to %#a:%u", client_->remote().addr, client_->remote().port);
    dialog.begin_anew();
    reliability.forget_received();
    send_invite(*this, sip_reinvite_reason::call_setup, new_invite_options(*this));
}

void sip_call::send_reinvite(sip_reinvite_reason reason) {
    if (media.take_retrieve())
        reason = sip_reinvite_reason::retrieve;
    note("sip_call::send_reinvite(%s) to %#a:%u", sip_reinvite_reason_name(reason),
         client_->remote().addr, client_->remote().port);
    const sip_call_options options = reinvite_options(*this, reason);
    session_timer.restart();
    send_invite(*this, reason, options);
}

void sip_call::send_ack(sip_tac_invite& invite, const text& sdp) {
    invite.xmit_ack_request({.request_uri = dialog.target(),
                             .route_set = dialog.routes(),
                             .sdp = sdp,
                             .call_type = sdp.empty() ? nullptr : get_call_type()});
}

void sip_call::send_prack(uint32_t invite_cseq) {
    sip_prack_request request{.rseq = reliability.acknowledge(), .invite_cseq = invite_cseq};
    if (media.is(sip_media_state::answer_received, sip_side::app)) {
        request.sdp = media.app_sdp();
        media.answer_sent();
    }
    sip_tac& prack = client_->new_request();
    prack.set_auth_data(auth, sip_method::prack);
    prack.xmit_prack_request(dialog, request);
}

void sip_call::cancel_tac_invite(unsigned code) {
    if (!transactions.invite_out || requests.has(sip_purpose::cancel))
        return;
    note("sip_call::cancel_tac_invite() ...");
    sip_tac_invite& invite = *transactions.invite_out.take();
    sip_cancel_request request{.code = code};
    if (code == 200 && !provider.settings.no_ms_acceptedby)
        request.accepted_by = sip_get_uri(dialog.remote_uri());

    sip_tac& cancel = requests.add(sip_purpose::cancel,
                                   sip_tac::create(*client_, invite.cseq(), invite.destination()));
    sip_reg* registration = sig_app.current_reg();
    if (registration && sig_app.config.voip_type != sip_voip_type::registrar)
        cancel.set_auth_data(registration->auth(), sip_method::cancel);
    cancel.xmit_cancel_request(dialog, invite, request);

    if (invite.reason == sip_reinvite_reason::call_setup)
        client_->port().cancelled_invites.remember(invite, auth);
    invite.reason = sip_reinvite_reason::obsolete;
    invite.cancel();
    media.drop_postponed_app_channels();
}

void sip_call::forget_invite_out() {
    transactions.invite_out = nullptr;
    retry_timer.stop();
}

// The peer ends the old dialog when it takes the new one (RFC 3891, section 3).
void sip_call::replace() {
    if (!client_ || state_ != sip_call_state::connected || transactions.invite_open() ||
        !media.is_idle())
        return;
    setup = {.replaces =
                 lib_string("%s;to-tag=%s;from-tag=%s", dialog.call_id(),
                            sip_get_tag(dialog.remote_uri()), sip_get_tag(dialog.local_uri())),
             .cisco_call_info = setup.cisco_call_info};
    make_call_id();
    init_from();
    media.set_offerer(sip_side::app);
    send_new_invite();
}

// ---- Responses to the peer's INVITE

void sip_call::send_invite_ok(sip_tas_invite& invite, const text& sdp) {
    sip_call_options options = session_options(*this, sdp);
    options.refresher = session_timer.refreshes_here() ? sip_refresher::uas : sip_refresher::uac;
    invite.xmit_response(200, dialog.contact(), options);
}

void sip_call::accept_invite(sip_tas_invite& invite, const text& sdp) {
    send_invite_ok(invite, sdp);
    session_timer.restart();
}

void sip_call::send_provisional(unsigned code, const text& sdp, const text& alert_info) {
    sip_tas_invite* invite = transactions.invite_in;
    if (!invite)
        return;
    invite->sdp_sent_in_provisional |= !sdp.empty();
    invite->xmit_provisional(code, {.contact = dialog.contact(),
                                    .identity = parties.local_identity(),
                                    .alert_info = alert_info,
                                    .sending_complete = dialling.proceeds(),
                                    .rseq = reliability.number_for(code, !sdp.empty()),
                                    .sdp = sdp});
}

// ---- The session timer (RFC 4028)

sip_tac& sip_call::send_update(const text& sdp) {
    sip_tac& update = client_->new_request();
    update.xmit_update_request(dialog, {.anonymous = parties.own().restricted,
                                        .session_expires = session_timer.interval(),
                                        .supported = supported_by(sig_app),
                                        .call_type = get_call_type(),
                                        .sdp = sdp});
    return update;
}

// An exchange that is under way refreshes the session just as well.
void sip_call::refresh_session() {
    if (!client_ || !was_connected_ || state_ == sip_call_state::disconnected)
        return;
    if (client_->peer.allows_update) {
        if (!requests.has(sip_purpose::refresh))
            requests.add(sip_purpose::refresh, send_update());
    } else if (!transactions.invite_open() && media.is_idle()) {
        return send_reinvite(sip_reinvite_reason::refresh);
    }
    session_timer.restart();
}

void sip_call::on_session_timer() {
    if (session_timer.refreshes_here())
        return refresh_session();
    debug::printf("SIP-Call(%s.%u) Session expired without being refreshed!", name(), level());
    lose_session();
}

void sip_call::lose_session() {
    disconnect_cause_ = cause_timer_expiry;
    process_net_event(sig_event_disc{.cause = cause_ie::of(cause_timer_expiry)});
}

// ---- Trying again

void sip_call::on_retry_timer() {
    sip_tac_invite* invite = transactions.invite_out;
    // Newer channels take the place of a refused offer. A hold has to be repeated before them.
    if (media.has_postponed_app_channels() &&
        (!invite || invite->reason == sip_reinvite_reason::modification)) {
        transactions.invite_out = nullptr;
        return media.replace_refused_offer();
    }
    if (!invite) {
        if (media.is(sip_media_state::offer_received, sip_side::app))
            sip_send_media(*this);
        return;
    }
    note("sip_call::serial_timeout(0x%X) Re-try reINVITE ...", call_number);
    if (invite->restart(sip_next_sequence()))
        return;
    debug::printf("sip_call::serial_timeout(0x%X) Re-try reINVITE failed", call_number);
    if (media.is(sip_media_state::await_answer, sip_side::network) &&
        media.speak_for_peer(media.current_coder()))
        media.give_channels();
}

bool sip_answer_challenge(sip_call& call, sip_client_transaction& tac, const SIPMessage& response) {
    calc_auth_data(call.provider, response, call.dialog.target(), call.sig_app.config.account,
                   call.auth);
    return tac.restart(call.auth, sip_next_sequence());
}

void sip_report_refused_password(const sip_call& call) {
    debug::printf("SIP: %s password for authorization of <%s>",
                  call.sig_app.config.account.password.empty() ? "No" : "Wrong",
                  call.client()->aor);
}

// ---- When an INVITE ends

bool sip_is_unanswered(const sip_server_transaction* request) {
    return request && !request->is_final();
}

void sip_terminate_invite(sip_tas_invite* invite) {
    if (sip_is_unanswered(invite))
        invite->xmit_reject(487);
}

bool sip_awaits_ack(const sip_tac_invite& invite) {
    return invite.final_code() / 100 == 2;
}

void sip_resume_after_invite(sip_call& call, const char* handler) {
    if (!call.client())
        return;
    call.media.resume_postponed_app_channels(handler);
    call.resume_postponed_facilities();
}

} // namespace tarv_os

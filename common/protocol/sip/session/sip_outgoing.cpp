// Sets up an outgoing call: the INVITE, its provisional responses and its 2xx.
#include "common/protocol/sip/call/sip_call_sending.h"
#include "common/protocol/sip/call/sip_call_steps.h"
#include "common/protocol/sip/dialog/sip_identity.h"
#include "common/protocol/sip/dialog/sip_message_data.h"
#include "common/protocol/sip/endpoint/sip_client.h"
#include "common/protocol/sip/message/sip_headers.h"
#include "common/protocol/sip/negotiation/sip_answer_source.h"
#include "common/protocol/sip/negotiation/sip_channel.h"
#include "common/protocol/sip/provider/sip_provider.h"

namespace tarv_os {

void sip_send_setup(sip_call& call, bool sending_complete) {
    sip_client& client = *call.client();
    client.note_function("offering", "sending_complete=%u ...", sending_complete);
    call.process_net_event(sig_event_setup_ack{.media = sip_selected_media()});

    const sip_call_party& called = call.parties.called();
    if (!call.sig_app.registrations.at_same_vendor() && !called.number.digit_count() &&
        !called.id && !sending_complete) {
        client.note_function("offering", "Postpone INVITE until first dialing digit ...");
        call.dialling.await_digits();
        return;
    }
    call.exchange.accept(sip_exchange_event::offer_sent);
    if (call.invites.sent())
        assertion_failed("!!!");
    call.invites.send_new();
}

// ---- Provisional responses

static void read_provisional_traits(sip_call& call, const SIPMessage& response) {
    if (SIP_Require(response).has_tag(sip_option_tag::rel100) ||
        SIP_Supported(response).has_tag(sip_option_tag::rel100))
        call.client()->peer.set_allows_prack(true);
    call.peer_allows.read(response);
    call.reliability.read_response(response);
}

// Returns false if the response has no usable SDP. If there is no common codec, the call has been
// released.
static bool read_early_media(sip_call& call, const SIPMessage& response) {
    const char* sdp = sip_sdp_of(response);
    if (!sdp || call.sig_app.has(sip_option::no_early_media))
        return false;
    const sip_client& client = *call.client();
    client.note_function("recv_provisional", "Got channels_net ...");
    call.sdp.read(sdp, sip_call_sdp::carrier::provisional, sip_reinvite_reason::call_setup);
    return call.invites.sent();
}

static void on_being_forwarded(sip_call& call, const SIPMessage& response) {
    const sip_identity identity = sip_read_identity(response, sip_header::to);
    sig_party party = identity.uri.get_party();
    if (party.empty())
        return;
    if (identity.restricted) // the name is left out, because it can't be marked as restricted
        party = {.number = identity.party().number};
    call.report_facility(fty_event_diverting_leg1{.nominated = {party.number, party.name}});
}

static void on_session_progress(sip_call& call, const SIPMessage& response) {
    const SIP_Sig_Options options(response);
    if (options.present && options.value == sip_sig_option::sending_complete) {
        call.dialling.add_complete(true);
        call.process_net_event(sig_event_call_proc{.media = sip_selected_media()});
    }
    if (read_early_media(call, response))
        call.process_net_event(
            sig_event_progress{.media = sip_selected_media(), .in_band_info = true});
}

static packet_list ringing_facilities(const sip_call& call, const SIPMessage& response) {
    packet_list facilities;
    if (call.peer_allows.completion)
        facilities.add(event_to_packet(fty_event_cc_available{}));
    if (response.response_code() == 182 ||
        str::after_prefix(SIP_Alert_Info(response).service, "call-waiting"))
        facilities.add(event_to_packet(fty_event_call_waiting{}));
    if (const sip_identity identity = sip_read_identity(response, sip_header::to);
        !identity.restricted)
        identity.add_name(facilities, name_kind::alerting);
    return facilities;
}

static void on_ringing(sip_call& call, const SIPMessage& response) {
    const bool in_band = read_early_media(call, response) &&
                         call.exchange.media_state() == sip_media_state::answer_received;
    if (call.state() == sip_call_state::waiting)
        call.process_net_event(sig_event_alert{.facilities = ringing_facilities(call, response),
                                               .media = sip_selected_media(),
                                               .in_band_info = in_band});
    else if (call.state() == sip_call_state::alerting && in_band)
        call.process_net_event(sig_event_progress{.facilities = ringing_facilities(call, response),
                                                  .media = sip_selected_media(),
                                                  .in_band_info = true});
}

// The PRACK for a response with an offer carries the answer (RFC 3262).
static void acknowledge_provisional(sip_call& call, const sip_tac_invite& invite) {
    if (!call.client()->peer.allows_prack() || !call.reliability.prack_is_due())
        return;
    if (call.exchange.is(sip_exchange::peer_offered))
        sip_get_answer_for_ack(call);
    if (call.exchange.is(sip_exchange::app_must_answer) && !sip_has_paused_media(call))
        call.answer_deadline.await(sip_answer_deadline::due::early);
    else
        call.invites.send_prack(invite.cseq());
}

void sip_client::recv_provisional(sip_tac_invite& tac, SIPMessage& response) {
    const unsigned code = response.response_code();
    note_function("recv_provisional", "Code=%u ...", code);
    sip_call* call = calls.find(response);
    if (tac.reason != sip_reinvite_reason::call_setup || !call || call->invites.sent() != &tac)
        return;
    if (const std::string_view to = response.header(sip_header::to); !to.empty())
        call->dialog.set_remote_uri(to);
    if (code <= 100)
        return;

    call->route.follow(response, tac);
    read_provisional_traits(*call, response);
    if (code == 181)
        on_being_forwarded(*call, response);
    else if (code == 183)
        on_session_progress(*call, response);
    else
        on_ringing(*call, response);
    if (call->client() && call->invites.sent())
        acknowledge_provisional(*call, tac);
    if (call->client() && call->peer_allows.talk && std::exchange(call->talk_awaits_ringing, false))
        sip_send_facilities(*call, event_list(fty_event_tarvelonics_remote_control{
                                       .control = remote_control::connect}));
}

// ---- 2xx

static void confirm_dialog(sip_call& call, sip_tac_invite& invite, const SIPMessage& ok) {
    call.dialog.set_remote_uri(ok.header(sip_header::to));
    call.route.follow(ok, invite);
    invite.set_remote(call.client()->remote().addr, call.client()->remote().port);

    call.invites.confirm(invite);
}

static bool negotiates_media(sip_reinvite_reason reason) {
    using enum sip_reinvite_reason;
    return reason == call_setup || reason == retrieve || reason == retrieve_notify ||
           reason == modification;
}

static void read_final_media(sip_call& call, sip_reinvite_reason reason, const SIPMessage& ok) {
    sip_client& client = *call.client();
    const char* sdp = sip_sdp_of(ok);
    // After a refresh, the answer to an earlier hold still counts.
    if (reason != sip_reinvite_reason::refresh && reason != sip_reinvite_reason::obsolete)
        call.sdp.set_answer_to_hold(negotiates_media(reason) ? nullptr : sdp);
    if (reason == sip_reinvite_reason::refresh && sdp && call.sdp.moves_media(sdp))
        reason = sip_reinvite_reason::retrieve; // follow the peer as after a retrieval
    if (!negotiates_media(reason)) {
        client.note_function("recv_connect", "Ignore SDP ...");
        if (sdp)
            call.sdp.note_added_streams(sdp);
        return call.media.abandon_exchange();
    }
    if (sdp) {
        if (call.sdp.is_message_session() && str::contains(sdp, "im-iscomposing+xml"))
            client.peer.set_accepts_typing(true);
        client.note_function("recv_connect", "Got channels_net ...");
        call.sdp.read(sdp, sip_call_sdp::carrier::success, reason);
    }
    if (call.exchange.awaits_peer()) { // the response has no SDP, or none that can be read
        debug::printf("SIP: Negotiation error: No SDP offer/answer in 200/OK from %a",
                      client.remote().addr);
        call.media.assume_current_coder(reason == sip_reinvite_reason::call_setup
                                            ? media_refusal::none
                                            : media_refusal::refused);
    }
}

static void report_connect(sip_call& call, const SIPMessage& ok) {
    const sip_identity identity = sip_read_identity(ok, sip_header::to);
    call.parties.update_remote_identity(identity.address);
    const sig_party party = identity.uri.get_party();
    sig_event_conn conn{.cn = party.number,
                        .media = sip_selected_media(),
                        .display = sip_display_text(ok),
                        .cn_name = party.name};
    if (conn.cn && identity.restricted)
        conn.cn.set_restricted(true);
    identity.add_name(conn.facilities, name_kind::connected);
    const std::string_view level = sip_read_header(ok, sip_header::confidential_access_level);
    if (call.provider.settings.cal_header && !level.empty())
        conn.display = octets(level.substr(0, sip_max_display_text));
    call.process_net_event(std::move(conn));
}

static void report_success(sip_call& call, sip_reinvite_reason reason, const SIPMessage& ok) {
    if (reason == sip_reinvite_reason::call_setup) {
        report_connect(call, ok);
        call.session_timer.read_connect(ok);
    } else if (reason == sip_reinvite_reason::hold) {
        call.report_facility(fty_event_remote_hold_result{});
    } else if (reason == sip_reinvite_reason::retrieve) {
        call.report_facility(fty_event_remote_retrieve_result{});
    }
    if (negotiates_media(reason))
        call.hold.report_retrieval_by_answer();
}

// The last step after a 200: acknowledges it, with our answer if the peer has made the offer.
// `current`: no later INVITE had been sent when the 200 arrived.
static void acknowledge(sip_call& call, sip_tac_invite& tac, bool current) {
    // With an open UPDATE, the answer is due in the response to that instead.
    const bool answers_update = call.invites.update();
    if (current && call.exchange.is(sip_exchange::app_must_answer) && !answers_update)
        return call.answer_deadline.await(sip_answer_deadline::due::final);
    if (current && call.exchange.is(sip_exchange::app_answered)) {
        call.invites.send_ack(tac, call.sdp.describe(sip_call_sdp::source::codecs));
        call.exchange.accept(sip_exchange_event::answer_sent);
    } else {
        call.invites.send_ack(tac);
    }
    if (current)
        call.invites.forget_sent();
    sip_go_on(call, sip_ended::exchange, "recv_connect");
}

void sip_client::recv_connect(sip_tac_invite& tac, SIPMessage& response) {
    note_function("recv_connect");
    const sip_reinvite_reason reason = tac.reason;
    sip_call* call = calls.find(response);
    if (!call) {
        const sip_destination source{tac.connection(), tac.source_addr(), tac.source_port()};
        if (reason == sip_reinvite_reason::call_setup)
            port().cancelled_invites.remember(tac, {});
        tac.xmit_ack_request();
        return port().cancelled_invites.recv_final(response, source);
    }

    if (reason == sip_reinvite_reason::call_setup)
        confirm_dialog(*call, tac, response);
    call->route.set_last_source(tac.source_addr());
    const bool current = call->invites.sent() == &tac;
    peer.read_connect(response);
    call->protection.read(response);
    read_final_media(*call, reason, response);
    if (current && !call->invites.sent())
        return; // no codec in common: the release has sent ACK and BYE
    report_success(*call, reason, response);

    if (call->exchange.is(sip_exchange::peer_offered))
        sip_get_answer_for_ack(*call);
    else if (call->exchange.is(sip_exchange::peer_answered))
        call->app_media.report_channels();
    acknowledge(*call, tac, current);
}

} // namespace tarv_os

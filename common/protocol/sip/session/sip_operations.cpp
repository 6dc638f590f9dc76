// Turns events of the call layer into SIP messages.
#include "common/protocol/sip/call/sip_call_address.h"
#include "common/protocol/sip/call/sip_call_sending.h"
#include "common/protocol/sip/call/sip_call_steps.h"
#include "common/protocol/sip/call/sip_call_user.h"
#include "common/protocol/sip/endpoint/sip_client.h"
#include "common/protocol/sip/endpoint/sip_inbound_subscription.h"
#include "common/protocol/sip/negotiation/sip_channel.h"
#include "common/protocol/sip/provider/sip_provider.h"

namespace tarv_os {

// ---- Answering an incoming call

static const char* in_band_text(bool in_band) {
    return in_band ? "with inband_info" : "no inband_info";
}

// Sends the SDP in a 183, now or once the call layer has given its channels.
static void start_early_media(sip_call& call) {
    if (call.media.app().empty())
        call.answer_deadline.await(sip_answer_deadline::due::early);
    else
        call.invites.send_provisional(183, call.sdp.describe());
}

static bool send_alerting(sip_call& call, bool in_band) {
    sip_client& client = *call.client();
    client.note_function("alerting", "%s ...", in_band_text(in_band));
    const sip_tas_invite* invite = call.invites.opening();
    if (!invite)
        return false;
    const bool waiting = call.announces_call_waiting() && !client.provider.settings.no_alert_info;
    const text alert_info = waiting ? "<urn:alert:service:call-waiting>" : nullptr;
    in_band |= call.answer_deadline.take_early();
    if (in_band && !call.media.app().empty() && !invite->sdp_sent_in_provisional)
        call.invites.send_provisional(183, call.sdp.describe(), alert_info);
    call.invites.send_provisional(
        180, invite->sdp_sent_in_provisional ? call.sdp.describe() : text(), alert_info);
    return true;
}

static bool send_proceeding(sip_call& call, bool in_band) {
    sip_client& client = *call.client();
    client.note_function("proceeding", "%s ...", in_band_text(in_band));
    const sip_tas_invite* invite = call.invites.opening();
    if (!invite || invite->sdp_sent_in_provisional)
        return invite;
    if (in_band)
        start_early_media(call);
    else
        call.invites.send_provisional(183);
    return true;
}

static bool send_progress(sip_call& call, bool in_band) {
    sip_client& client = *call.client();
    client.note_function("progress", "%s ...", in_band_text(in_band));
    const sip_tas_invite* invite = call.invites.opening();
    if (!invite)
        return false;
    if (!in_band) {
        call.invites.send_provisional(183);
    } else if (!invite->sdp_sent_in_provisional) {
        start_early_media(call);
        call.exchange.accept(sip_exchange_event::offer_sent);
    }
    return true;
}

// The 200 to an offerless INVITE must have an offer (RFC 3261, section 13.2.1): without one, peers
// end the call. If the call layer makes its offer later, or wants one from the peer, the 200 offers
// inactive audio. A call without a channel has no media, so its 200 has no offer.
static void answer_opening(sip_call& call, const text& sdp) {
    const bool lacks_offer =
        call.channel() &&
        call.exchange.is_one_of({sip_exchange::app_must_offer, sip_exchange::peer_must_offer});
    call.invites.accept(*call.invites.opening(),
                        lacks_offer ? call.sdp.describe(sip_call_sdp::source::silence) : sdp);
}

static void send_connected(sip_call& call, const sig_event_conn& conn) {
    sip_client& client = *call.client();
    client.note_function("connected");
    if (call.parties.connect(conn.cn))
        sip_init_identity(call);
    // If the other leg is a SIP call, it makes its offer right after SIG_CONN.
    const bool offer_follows =
        conn.media.channel != 0 && call.channel() && call.exchange.is(sip_exchange::app_must_offer);
    if (offer_follows || call.exchange.is(sip_exchange::app_must_answer))
        return call.answer_deadline.await(sip_answer_deadline::due::final);
    call.exchange.description_sent();
    if (sip_channel* channel = call.channel())
        channel->media.answered();
    if (call.parties.take_diversion())
        call.invites.send_provisional(181);
    if (!call.invites.opening())
        return;
    const text sdp = call.sdp.describe();
    if (call.invites.update() && !sdp.empty()) // its offer has replaced that of the INVITE
        call.invites.accept_update(*call.invites.take_update(), sdp);
    answer_opening(call, sdp);
}

// ---- Digits

static void send_overlap_digits(sip_call& call, std::string_view digits) {
    sip_client& client = *call.client();
    client.note_function("info");
    call.exchange.accept(sip_exchange_event::offer_sent);
    call.parties.dial(digits);

    sip_digit_queue& queue = call.dialling.overlap;
    sip_inbound_subscription* kpml = call.inbound_subscription();
    if (call.invites.sent() && (kpml || call.sig_app.has(sip_option::kpml_dialing))) {
        if (kpml && queue.empty() && !digits.empty()) {
            kpml->notify_digit(digits.front());
            digits.remove_prefix(1);
        }
        queue.add(digits);
        return;
    }
    call.invites.expect_next();
    queue.clear();
    sip_init_to(call);
    sip_init_request_uri(call);
    call.invites.send_new();
    call.dialling.stop_awaiting();
}

void sip_send_keypad(sip_call& call, const octets& digits) {
    sip_client& client = *call.client();
    client.note_function("keypad", "kp=%.*H ...", digits.size(), digits.data());
    constexpr std::string_view keys = "0123456789ABCD*#";
    sip_channel* channel = call.channel();
    const bool by_rtp = channel && channel->state() == sip_channel::state_id::active &&
                        call.app_media.has_our_ports() && call.call_user()->sends_rtp_dtmf &&
                        call.call_user()->digits.by_rtp();
    const std::string_view pressed = byte_view(digits).characters();
    for (const char digit : pressed) {
        if (keys.find(digit) == keys.npos)
            continue;
        if (by_rtp)
            channel->media.bearer().rtp_dtmf(digit);
        else
            sip_send_digit(call, digit);
    }
}

void sip_send_digit(sip_call& call, char digit) {
    sip_client& client = *call.client();
    constexpr unsigned duration = 250; // in milliseconds
    client.note_function("send_dtmf_info", "%c ...", digit);
    if (call.requests.has(sip_purpose::dtmf))
        return call.dialling.dtmf.add({&digit, 1});
    if (call.state() != sip_call_state::connected)
        return call.dialling.dtmf.clear();
    SIP_Body body(sip_content_type::dtmf_relay);
    body.printf("Signal=%c\r\nDuration=%u\r\n", digit, duration);
    call.requests.add(sip_purpose::dtmf, client.new_request())
        .xmit_info_request(call.dialog, {.body = body});
}

// ---- Media. Each step returns false if the SDP has to wait for a later message.

static bool describe_before_ack(sip_call& call, const text& sdp) {
    if (call.was_connected()) {
        if (call.invites.opening()->is_final())
            return false; // a re-INVITE follows the ACK
        answer_opening(call, sdp);
    } else if (call.answer_deadline.take_early()) {
        call.invites.send_provisional(183, sdp);
    } else if (call.exchange.is(sip_exchange::app_offered)) {
        call.requests.add(sip_purpose::media, call.send_update(sdp));
    } else {
        return false;
    }
    return true;
}

static bool describe_in_new_invite(sip_call& call) {
    if (!call.was_connected() || call.requests.has(sip_purpose::bye))
        return false; // there is no dialog to change
    if (!call.exchange.is(sip_exchange::app_answered))
        call.invites.send_again(sip_reinvite_reason::modification);
    return true;
}

static void answer_offer_in_response(sip_call& call, sip_tac_invite& invite, const text& sdp) {
    if (sip_awaits_ack(invite)) {
        call.invites.send_ack(invite, sdp);
        call.invites.leave_sent();
        call.exchange.accept(sip_exchange_event::answer_sent);
        sip_go_on(call, sip_ended::exchange);
    } else if (call.answer_deadline.is_early() && call.client()->peer.allows_prack() &&
               call.reliability.has_received()) {
        call.answer_deadline.take_early();
        call.invites.send_prack(invite.cseq());
    }
}

// Glare: both the peer and the call layer want an offer. Rejects the re-INVITE; the peer retries.
// Over TCP, devices of this vendor retry only if our re-INVITE has crossed theirs, so ours goes
// first.
static void reject_glare(sip_call& call) {
    if (!call.exchange.is(sip_exchange::peer_must_offer) ||
        !sip_is_unanswered(call.invites.modifying()))
        return;
    call.answer_deadline.stop();
    sip_tas_invite* rejected = call.invites.take_modifying();
    if (call.client()->port().reliable() && describe_in_new_invite(call))
        call.invites.set_crossed();
    rejected->xmit_reject(491);
}

static void describe_media(sip_call& call) {
    sip_call_invites& open = call.invites;
    reject_glare(call);
    if (open.modifying())
        call.media.keep_requested_offer_plain();
    const text sdp = call.sdp.describe();
    call.hold.set_hold_notice(sdp);
    if (open.update()) {
        open.accept_update(*open.take_update(), sdp);
        if (call.was_connected() && sip_is_unanswered(open.opening()))
            answer_opening(call, sdp); // SIG_CONN has waited for this answer
    } else if (open.opening()) {
        if (!describe_before_ack(call, sdp))
            return;
    } else if (open.modifying()) {
        if (call.agreement.take_refusal())
            open.modifying()->xmit_response(488, call.dialog.contact());
        else
            call.invites.send_ok(*open.modifying(), sdp);
    } else if (!open.sent()) {
        if (!describe_in_new_invite(call))
            return;
    } else if (call.exchange.is(sip_exchange::app_answered)) {
        answer_offer_in_response(call, *open.sent(), sdp);
    }
    call.exchange.description_sent();
}

static uint32_t cseq_or_zero(const sip_transaction* transaction) {
    return transaction ? transaction->cseq() : 0;
}

void sip_send_media(sip_call& call) {
    sip_client& client = *call.client();
    client.note_function("media");
    const sip_call_invites& open = call.invites;
    client.note("    media_state=%u media_mode=%u channels_app=%s", call.exchange.media_state(),
                call.hold.mode(), call.media.app().offers() ? "OFFER" : "ANSWER");
    client.note("    tac_invite=0x%X", cseq_or_zero(open.sent()));
    client.note("    tas_invite=0x%X", cseq_or_zero(open.opening()));
    client.note("    tas_invite_modifying=0x%X", cseq_or_zero(open.modifying()));

    if (call.exchange.owes_peer())
        describe_media(call);
    if (call.client() && call.exchange.is_idle() && !open.any_open())
        sip_go_on(call, sip_ended::exchange);
}

bool sip_send_event(sip_call& call, const event& e, const std::vector<event>& facilities) {
    if (call.is_control()) {
        sip_send_to_service(call, e, facilities);
        return true;
    }
    const sip_client* client = call.client();
    if (!facilities.empty())
        sip_send_facilities(call, facilities);
    if (call.client() != client)
        return true; // a facility has ended the call

    if (const auto* step = e.as<sig_event_progress>())
        return send_progress(call, step->in_band_info);
    if (const auto* step = e.as<sig_event_call_proc>())
        return send_proceeding(call, step->in_band_info);
    if (const auto* step = e.as<sig_event_alert>())
        return send_alerting(call, step->in_band_info);

    if (e.is<sig_event_channels>())
        sip_send_media(call);
    else if (const auto* setup = e.as<sig_event_setup>())
        sip_send_setup(call, setup->sending_complete);
    else if (const auto* more = e.as<sig_event_info>())
        send_overlap_digits(call, more->cdpn.digits());
    else if (const auto* conn = e.as<sig_event_conn>())
        send_connected(call, *conn);
    else if (const auto* disconnect = e.as<sig_event_disc>())
        sip_send_disconnect(call, *disconnect);
    else if (const auto* rel = e.as<sig_event_rel>())
        sip_send_release(call, {rel->cause, rel->user_user, rel->display});
    else
        return false;
    return true;
}

} // namespace tarv_os

// Handles failed INVITEs: sends them again in another form, or notifies the call layer. A
// refused offer in a re-INVITE is followed by:
//
//     401, 407, 494                 the same INVITE with credentials
//     491 (glare)                   the same INVITE after a moment, or newer media
//     415 or 488 to an SRTP offer   the same offer without SRTP
//     any refusal of T.38           an offer of the audio alone, if T.38 was offered with audio
//     any other refusal             the earlier session of both parties (sip_refused_change.cpp)
#include "common/protocol/sip/call/sip_call_address.h"
#include "common/protocol/sip/call/sip_call_sending.h"
#include "common/protocol/sip/call/sip_call_steps.h"
#include "common/protocol/sip/negotiation/sip_channel.h"
#include "common/protocol/sip/provider/sip_cause_map.h"
#include "common/protocol/sip/provider/sip_provider.h"
#include "common/protocol/sip/session/sip_incoming.h"

#include <algorithm>

namespace tarv_os {

constexpr unsigned max_glare_retries = 2;
constexpr unsigned max_invite_challenges = 4;
constexpr uint32_t glare_retry_ticks = ticks_per_second / 2;
// Retry delay of the side that began the dialog (RFC 3261, section 14.1).
constexpr uint32_t glare_owner_ticks = 21 * ticks_per_second / 10;
constexpr uint32_t plain_media_retry_ticks = ticks_per_second / 5;

// ---- Retries without SRTP

static bool drop_refused_srtp(sip_call& call, unsigned code) {
    if ((code != 488 && code != 415) || !channels_has_srtp(call.media.app().record))
        return false;
    call.client()->note_function("recv_reject", "Re-try w/o offering media encryption ...");
    call.media.drop_srtp();
    return true;
}

// Like drop_refused_srtp(), for a re-INVITE that repeats our description. A peer that already uses
// SRTP has refused something else.
static bool drop_repeated_srtp(sip_call& call, unsigned code) {
    return !channels_has_srtp(call.media.peer().record) && drop_refused_srtp(call, code);
}

// ---- Call setup

static sip_release why_rejected(const SIPMessage& response) {
    cause_ie cause = sip_cause_of(response);
    if (const uint8_t mapped = sip_cause_of_code(response.response_code()); cause.empty() && mapped)
        cause = cause_ie::of(mapped);
    const SIP_Allow_Events events(response);
    return {.cause = cause,
            .user_user = sip_user_user_of(response),
            .can_be_completed = response.response_code() == 486 &&
                                (events.contains("ccbs") || events.contains("call-completion"))};
}

// Changes the call so that the peer may accept it. False if there is nothing to change.
static bool adapt_to_refusal(sip_call& call, const SIPMessage& response) {
    const unsigned code = response.response_code();
    if (!call.media.app().insists_on_srtp() && drop_refused_srtp(call, code))
        return true;
    return code == 422   ? call.session_timer.read_refusal(response)
           : code == 481 ? call.setup.swap_replaces_tags()
                         : false;
}

static void on_setup_rejected(sip_call& call, const SIPMessage& response) {
    const unsigned code = response.response_code();
    const bool redirect = code == 300 || code == 301 || code == 302 || code == 305;
    if (redirect && sip_follow_redirect(call, response))
        return;
    if (code == 484 && !call.dialling.number_complete()) {
        call.dialling.await_digits();
        return;
    }
    if (adapt_to_refusal(call, response)) {
        sip_init_to(call);
        return call.invites.send_new();
    }
    if (code == 503 && call.route.switch_to_next_proxy())
        return call.invites.send_new();
    call.client()->calls.unbind(call, why_rejected(response));
}

// ---- Re-INVITEs

// Returns an answer that leaves the session as it was: the current codec, if the other side has
// offered it, or has offered T.38. Otherwise the first codec offered, at the current address: an
// answer in a codec that wasn't offered would end the other side's call.
static coder_entry unchanged_answer(const sip_call& call) {
    const coder_entry current = sip_current_coder(call);
    const std::vector<coder_entry>& offered = call.media.app().record.coders;
    coder_entry answer = offered.empty() ? current : offered.front();
    if (!entry_has_port(current)) // there was no audio before
        return answer;
    if (coder_among(t38_coders, answer.coder) ||
        std::ranges::find(offered, current.coder, &coder_entry::coder) != offered.end())
        return current;
    answer.addr = current.addr;
    answer.port = current.port;
    return answer;
}

static media_refusal how_refused(unsigned code) {
    constexpr unsigned request_pending = 491;
    return code == request_pending ? media_refusal::refused_now : media_refusal::refused;
}

// If the call layer waits for the peer's offer or answer, gives it the earlier one.
static void keep_session(sip_call& call, media_refusal why) {
    if (call.media.assume_peer_coder(unchanged_answer(call), why))
        call.app_media.report_channels();
}

// Offers the audio without the switch to T.38.
static void offer_audio_alone(sip_call& call) {
    call.client()->note_function("recv_reject", "Re-try w/o offering t38 ...");
    channels audio = call.media.app().record;
    audio.remove_coder(0);
    call.media.forget_app(); // otherwise the new offer could look like the old one
    call.send_to_call_user(sig_event_channels{
        .media = {.channels = audio.encode(), .command = channels_command::proposal}});
    call.media.abandon_exchange();
}

// Returns true if the offer will be made again, without SRTP.
static bool offer_plain_media(sip_call& call, unsigned code) {
    if (!call.exchange.is(sip_exchange::peer_must_answer) ||
        coder_bit(channels_first_coder(call.media.app().record)) & t38_coders ||
        call.media.app().insists_on_srtp() || !drop_refused_srtp(call, code))
        return false;
    call.exchange.accept(sip_exchange_event::peer_refuses_srtp);
    call.invites.retry_after(plain_media_retry_ticks);
    return true;
}

static bool on_modification_rejected(sip_call& call, unsigned code) {
    const uint16_t offered = channels_first_coder(call.media.app().record);
    debug::printf("SIP: Outgoing reINVITE(%s) failed with %u", coder_text(offered), code);
    const bool fax = coder_bit(offered) & t38_coders;
    if (offer_plain_media(call, code))
        return true;
    if (call.exchange.is(sip_exchange::peer_must_answer) && fax &&
        channels_has_open_audio(call.media.app().record))
        offer_audio_alone(call);
    keep_session(call, how_refused(code));
    return false;
}

bool sip_refusal_ends_session(const sip_call& call, unsigned code) {
    const sip_session_timer& timer = call.session_timer;
    // The peer doesn't know the session any more (RFC 4028, section 10).
    const bool unknown = code == 481 || code == 408;
    const bool collided = code == 491; // the peer's own request refreshes the session too
    return unknown || (!collided && timer.interval() && timer.refreshes_here());
}

static void on_invite_failed(sip_call& call, sip_reinvite_reason reason,
                             const SIPMessage& response) {
    const unsigned code = response.response_code();
    switch (reason) {
    case sip_reinvite_reason::call_setup:
        return on_setup_rejected(call, response);
    case sip_reinvite_reason::refresh:
        if (sip_refusal_ends_session(call, code))
            return call.lose_session();
        break;
    case sip_reinvite_reason::modification:
        if (on_modification_rejected(call, code))
            return;
        break;
    case sip_reinvite_reason::hold:
        call.report_facility(fty_event_remote_hold_result{.error = 1});
        break;
    case sip_reinvite_reason::retrieve:
        if (offer_plain_media(call, code))
            return call.hold.retrieve_with_offer();
        if (call.exchange.is(sip_exchange::idle) && drop_repeated_srtp(call, code))
            return call.invites.send_again(reason);
        // Reports success, because the call layer would otherwise remain on hold.
        call.report_facility(fty_event_remote_retrieve_result{});
        // The phone on the other leg waits for the answer to its offer. Without one, it would be
        // given its own address, and send its audio to itself.
        keep_session(call, how_refused(code));
        break;
    case sip_reinvite_reason::hold_notify:
    case sip_reinvite_reason::retrieve_notify:
        if (drop_repeated_srtp(call, code))
            return call.invites.send_again(reason);
        break;
    case sip_reinvite_reason::obsolete:
        break;
    }
    call.media.abandon_exchange();
    sip_go_on(call, sip_ended::exchange, "recv_reject");
}

// Over TCP, a re-INVITE is sent again only in two cases:
// - The peer is still handling an earlier one that has timed out here, and would keep its media.
// - Our offerless re-INVITE has crossed one of the peer. Both were rejected, so neither side knows
//   the other's new media address. The side that began the dialog waits longer, so that the two
//   don't cross again.
static bool repeat_after_glare(sip_call& call, sip_tac_invite& invite) {
    uint32_t ticks = glare_retry_ticks;
    if (invite.restart_count() >= max_glare_retries)
        return false;
    if (call.client()->port().reliable()) {
        const bool crosses =
            call.invites.has_crossed() && call.exchange.is(sip_exchange::peer_must_offer);
        if (!crosses && !call.invites.older_is_open())
            return false;
        invite.linger_for_restart();
        if (crosses && !call.dialog.is_begun_by_peer())
            ticks = glare_owner_ticks;
    }
    call.invites.retry_after(ticks);
    return true;
}

// Returns true if the same INVITE is sent again, now or later.
static bool repeat_invite(sip_call& call, sip_tac_invite& invite, const SIPMessage& response) {
    const unsigned code = response.response_code(), restarts = invite.restart_count();
    if (code == 491)
        return repeat_after_glare(call, invite);
    if (code != 401 && code != 407 &&
        (code != 494 || !response.has_header(sip_header::security_server)))
        return false;
    const bool new_nonce = !call.auth || SIP_Digest_Authenticate(response).nonce != call.auth.nonce;
    if ((restarts == 0 || (restarts < max_invite_challenges && new_nonce)) &&
        sip_answer_challenge(call, invite, response))
        return true;
    sip_report_refused_password(call);
    return false;
}

void sip_client::recv_reject(sip_tac_invite& tac, SIPMessage& response) {
    note_function("recv_reject", "result=%u ...", response.response_code());
    sip_call* call = calls.find(response);
    tac.xmit_ack_request({.route_set = call ? call->dialog.routes() : sip_route_set()});
    if (!call)
        return;

    if (!call->invites.on_rejection(tac))
        return;
    if (tac.reason == sip_reinvite_reason::obsolete)
        call->invites.leave_sent();
    else if (repeat_invite(*call, tac, response))
        return;
    else
        call->invites.forget_sent();
    on_invite_failed(*call, tac.reason, response);
}

// ---- No response at all

// Returns true if a new INVITE was sent to another address.
static bool on_setup_timeout(sip_call& call, const sip_tac_invite& invite) {
    if (invite.error_code() != sip_connect_failed)
        call.invites.cancel(408);
    if (!call.route.switch_to_next_proxy() && !call.route.switch_to_fallback()) {
        call.client()->calls.unbind(call, {.cause = cause_ie::of(cause_channel_unavailable)});
        return false;
    }
    // The CANCEL will time out too, which must not end the call.
    call.requests.take(sip_purpose::cancel);
    call.invites.send_new();
    return true;
}

static void on_reinvite_timeout(sip_call& call, const sip_tac_invite& invite) {
    debug::printf("SIP-Call(%s.%u) Timeout on outgoing reINVITE on call 0x%X ...", call.name(),
                  call.level(), call.call_number);
    call.invites.expect_overdue_response();
    // Descriptions in the answer to a hold are ignored, and an overdue offer can't be answered.
    const bool holds = invite.reason == sip_reinvite_reason::hold ||
                       invite.reason == sip_reinvite_reason::hold_notify;
    const bool owes_offer = call.exchange.is(sip_exchange::peer_must_offer);
    if (!holds && !owes_offer)
        call.invites.set_timed_out(invite.cseq());
    keep_session(call, owes_offer ? media_refusal::refused : media_refusal::unanswered);
}

void sip_read_overdue_answer(sip_call& call, const SIPMessage& ok) {
    const char* sdp = sip_sdp_of(ok);
    if (!call.invites.take_timed_out(SIP_CSeq(ok).number) || !sdp || call.invites.any_open() ||
        !call.exchange.is_idle())
        return;
    call.sdp.read(sdp, sip_call_sdp::carrier::success, sip_reinvite_reason::retrieve_notify);
    if (call.client() && call.exchange.is(sip_exchange::peer_answered))
        call.app_media.report_channels();
}

static void on_invite_timeout(sip_call& call, const sip_tac_invite& invite) {
    if (invite.reason == sip_reinvite_reason::call_setup) {
        if (on_setup_timeout(call, invite))
            return;
    } else if (invite.reason == sip_reinvite_reason::refresh) {
        debug::printf("SIP-Call(%s.%u) No response for session refresh request!", call.name(),
                      call.level());
        call.lose_session();
    } else if (invite.reason != sip_reinvite_reason::obsolete) {
        on_reinvite_timeout(call, invite);
    }
    call.invites.forget_sent();
    sip_go_on(call, sip_ended::exchange, "recv_timeout");
}

void sip_client::recv_timeout(sip_transaction& transaction, SIPMessage& request, bool) {
    note_function("recv_timeout", "transport_error=%u ...", transaction.error_code());
    if (transaction.method() == sip_method::notify)
        subscriptions.unanswered(request);
    sip_call* call = calls.find(request);
    if (!call)
        return;

    sip_call_invites& open = call->invites;
    sip_open_requests& requests = call->requests;
    const sip_transaction* const lost = &transaction;
    if (lost == open.sent()) {
        on_invite_timeout(*call, *open.sent());
    } else if (requests.take(sip_purpose::bye, transaction) ||
               requests.take(sip_purpose::cancel, transaction)) {
        calls.unbind(*call);
    } else if (lost == open.opening() && call->was_connected()) {
        // The peer has sent no ACK for the 2xx (RFC 3261, section 13.3.1.4). The transaction
        // retransmits the BYE even after the call has ended.
        const cause_ie cause = cause_ie::of(cause_timer_expiry);
        open.detach_opening();
        sip_send_release(*call, {cause});
        requests.take(sip_purpose::bye);
        return calls.unbind(*call, {.cause = cause});
    } else if (requests.has(sip_purpose::refresh, transaction)) {
        call->lose_session();
    } else if (requests.has(sip_purpose::media, transaction)) {
        sip_handle_refused_update(*call);
    } else if (requests.has(sip_purpose::message, transaction)) {
        call->process_net_event(sig_event_rel{.cause = cause_ie::of(cause_timer_expiry)});
    } else if (requests.has(sip_purpose::dtmf, transaction)) {
        call->dialling.dtmf.clear(); // otherwise, the queued digits would follow the next digit
    } else if (transaction.method() == sip_method::refer) {
        sip_transfer_unanswered(*call);
    } else if (lost == open.modifying()) {
        sip_end_unacknowledged_invite(*call, *open.modifying());
    }
    call->sig_app.registrations.request_unanswered(transaction.method());
}

} // namespace tarv_os

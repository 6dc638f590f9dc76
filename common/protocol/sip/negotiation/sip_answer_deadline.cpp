#include "common/protocol/sip/negotiation/sip_answer_deadline.h"

#include "common/protocol/sip/call/sip_call.h"
#include "common/protocol/sip/call/sip_call_sending.h"
#include "common/protocol/sip/call/sip_call_steps.h"
#include "common/protocol/sip/call/sip_call_user.h"
#include "common/protocol/sip/endpoint/sip_client.h"

namespace tarv_os {

// Devices of this vendor give up a re-INVITE that has no final response after 3 s.
constexpr uint32_t reinvite_ticks = 3 * ticks_per_second;
// Time for our final response to a re-INVITE: a second less than devices of this vendor wait.
// Without an answer of the call layer, the re-INVITE is then refused.
constexpr uint32_t response_ticks = reinvite_ticks - ticks_per_second;
// An ACK may wait for the answer of another peer, which has just got a re-INVITE itself. If the ACK
// didn't wait long enough, that answer would start the same exchange again, without end.
constexpr uint32_t ack_ticks = 2 * reinvite_ticks;
// Time for the 200 to a new call. The caller has no time limit, and an H.323 phone on a slow line
// needs several seconds to open its media.
constexpr uint32_t setup_ticks = 12 * ticks_per_second;

constexpr unsigned server_timeout = 504;

sip_answer_deadline::sip_answer_deadline(sip_call& call, context_t timer)
    : call_(call), timer_(call, timer) {}

void sip_answer_deadline::await(due when) {
    const bool early = when == due::early;
    call_.note("sip_call::postpone_sdp_answer(%s.%u) %s...", call_.name(), call_.level(),
               early ? "early " : "");
    const sip_tac_invite* invite = call_.invites.sent();
    const bool connects = invite && invite->reason == sip_reinvite_reason::call_setup &&
                          call_.state() == sip_call_state::connected;
    timer_.start(connects || when == due::retrieval ? ack_ticks : response_ticks);
    const bool accepts_call = call_.exchange.is(sip_exchange::app_must_answer) &&
                              call_.was_connected() && !call_.invites.update() &&
                              sip_is_unanswered(call_.invites.opening());
    prolongation_ = invite && !connects && sip_awaits_ack(*invite) ? ack_ticks - response_ticks
                    : accepts_call                                 ? setup_ticks - response_ticks
                                                                   : 0;
    due_ = true;
    early_ = early;
}

void sip_answer_deadline::answer_now() {
    sip_call_invites& open = call_.invites;
    if (!open.sent() || !call_.exchange.is(sip_exchange::app_must_answer) || !timer_.running())
        return;
    call_.media.answer_with_peers_coder();
    open.send_ack(*open.sent(), call_.sdp.describe(sip_call_sdp::source::codecs));
    open.forget_sent();
    call_.exchange.accept(sip_exchange_event::answer_sent);
}

void sip_answer_deadline::on_timer() {
    constexpr uint32_t error_media_negotiation = 0x70007;
    if (const uint32_t more = std::exchange(prolongation_, 0))
        return timer_.start(more);
    due_ = false;
    if (call_.requests.has(sip_purpose::bye))
        return; // the call has ended
    // The ACK has waited in vain for a better answer than the one that we keep.
    if (call_.exchange.is(sip_exchange::app_must_answer) &&
        call_.postponed_channels.has_assumed_answer()) {
        call_.postponed_channels.resume();
        return;
    }
    sip_call_invites& open = call_.invites;
    // The call layer has ended the hold in time, and our INVITE awaits its response.
    if (open.sent() && call_.exchange.awaits_peer())
        return;
    // The 200 has offered inactive audio, because the call layer wants an offer of the peer. The
    // exchange goes on after the ACK, which may take long.
    if (open.opening() && open.opening()->is_final() && !open.update())
        return;
    // The user has answered an offerless INVITE, but the call layer has no media yet.
    if (sip_is_unanswered(open.opening()) && !open.update() && call_.was_connected() &&
        call_.exchange.is(sip_exchange::app_must_offer))
        return open.accept(*open.opening(), call_.sdp.describe(sip_call_sdp::source::silence));

    sip_client* client = call_.client();
    debug::printf("SIP-Call(%s.%u) Timeout during media negotiation for call 0x%X ...",
                  call_.name(), call_.level(), call_.call_number);
    if (sip_call_user* user = call_.call_user())
        user->report_error(error_media_negotiation, "Internal error on media negotiation");

    if (sip_is_unanswered(open.opening()) && !open.update()) {
        if (!call_.was_connected())
            return; // early media are late, but the call may still be answered
        open.detach_opening()->xmit_reject(server_timeout);
        call_.exchange.accept(sip_exchange_event::exchange_ends);
        return client->calls.unbind(call_, {.cause = cause_ie::of(cause_timer_expiry)});
    }
    if (open.sent() &&
        (call_.exchange.is(sip_exchange::app_must_answer) || sip_awaits_ack(*open.sent()))) {
        call_.media.answer_with_peers_coder(); // an ACK or PRACK can't refuse the offer
    } else {
        sip_refuse_change(call_, server_timeout);
    }
    sip_send_media(call_);
}

} // namespace tarv_os

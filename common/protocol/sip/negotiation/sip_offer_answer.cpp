#include "common/protocol/sip/negotiation/sip_offer_answer.h"

#include "common/lib/enum_words.h"
#include "common/protocol/sip/call/sip_call.h"
#include "common/protocol/sip/call/sip_call_user.h"
#include "common/protocol/sip/negotiation/sip_channel.h"
#include "common/protocol/sip/negotiation/sip_session.h"

#include <algorithm>

namespace tarv_os {

namespace {

using enum sip_exchange;
using enum sip_exchange_event;
using exchange_states = sip_set<sip_exchange>;

constexpr exchange_states offered_by_peer{peer_must_offer, peer_offered, app_must_answer,
                                          app_answered};
constexpr exchange_states offered_by_app{app_must_offer, app_offered, peer_must_answer,
                                         peer_answered};
constexpr exchange_states any = offered_by_peer | offered_by_app | exchange_states{idle};

// ---- The rules
//
// Each row of the table is a rule: if EVENT happens in one of the states IN, the state becomes
// NEXT. For example, an offer of the peer starts an exchange:
//
//     {peer_offers, {idle}, peer_offered},
//
// If no row has the event with the current state, accept() returns false and the state stays.
//
// To add a rule, add a row to the section for its situation:
// - Each event may have only one row for a state. The compiler checks that.
// - A row that leads back to an earlier state, other than idle, needs a REASON for the trace.
//   Without one, it raises an assertion.
// - A new event must be reported where it happens: call.exchange.accept(sip_exchange_event::...).

struct exchange_step {
    sip_exchange_event event;
    exchange_states in;
    sip_exchange next;
    const char* reason = nullptr;
};

constexpr exchange_step exchange_steps[] = {
    // The peer offers, and the call layer answers.
    {peer_offers, {idle}, peer_offered},
    {peer_offers, {app_must_answer}, app_must_answer}, // the peer replaces its offer
    {offer_given, {peer_offered, app_must_answer}, app_must_answer},
    {app_answers, {app_must_answer}, app_answered},
    // A substitute answer, because the ACK is due.
    {app_answers, {idle, peer_offered}, app_answered},
    {answer_sent, {app_answered}, idle},

    // The call layer offers, and the peer answers.
    {app_offers, {idle, app_must_offer}, app_offered},
    {app_offers, {app_offered}, app_offered}, // the call layer replaces its offer
    {offer_sent, {app_offered}, peer_must_answer},
    {peer_answers, {peer_must_answer, peer_answered}, peer_answered},
    {answer_given, {peer_answered}, idle},

    // The peer requests an offer.
    {peer_requests_offer, {idle, app_must_offer}, app_must_offer},
    {peer_requests_offer, {app_offered}, app_offered},
    {peer_requests_offer,
     {peer_must_answer},
     app_offered,
     "collision"}, // the peer asks again, before it answers
    {app_will_offer, {idle, peer_must_offer, app_must_offer}, app_must_offer},
    {invite_lacks_offer, {app_must_offer}, peer_must_offer},

    // The call layer requests an offer.
    {app_requests_offer, {idle, peer_must_offer, app_must_offer}, peer_must_offer},
    {app_requests_offer, {app_must_answer, app_answered}, peer_offered, "CFNR"},
    {app_requests_offer, {app_offered}, app_must_offer, "CFNR"}, // both sides request an offer
    {peer_offers_in_response, {peer_must_offer}, peer_offered},

    // Both sides offer. The call layer's offer is dropped, or counts as its answer to the peer's
    // offer.
    {peer_offers_first, {app_must_offer, app_offered}, idle, "collision"},
    {peer_wins_glare, any, idle, "collision"},
    {app_offers, {app_must_answer}, app_answered},

    // Another answer replaces the answer that the call layer gave first.
    {call_is_forwarded, {app_answered}, app_must_answer, "CFNR"},
    {call_is_redirected, {app_answered}, app_must_answer, "REDIR"},
    {another_fork_answers, {idle}, peer_answered, "CFNR"},
    {peer_moves_media, {idle}, peer_answered, "MODIFY"},

    // The exchange fails or ends early.
    {peer_refuses_srtp, {peer_must_answer}, app_offered, "488"},
    {app_closes_media, any, idle, "SIG_CHANNELS_CLOSE"},
    {exchange_ends, any, idle},
};

consteval bool each_state_has_one_step_per_event() {
    for (const exchange_step& step : exchange_steps)
        for (const exchange_step& other : exchange_steps)
            if (&step != &other && step.event == other.event && !(step.in & other.in).empty())
                return false;
    return true;
}
static_assert(each_state_has_one_step_per_event());

constexpr enum_words<sip_media_state> media_state_names{"idle", "await_offer", "offer_received",
                                                        "await_answer", "answer_received"};

// Each media state but idle has a pair of states: for an offer of the peer, and of the call layer.
constexpr sip_media_state media_state_of(sip_exchange state) {
    return static_cast<sip_media_state>((static_cast<unsigned>(state) + 1) / 2);
}

} // namespace

sip_media_state sip_offer_answer::media_state() const {
    return media_state_of(state_);
}

bool sip_offer_answer::accept(sip_exchange_event what) {
    const auto step = std::ranges::find_if(exchange_steps, [&](const exchange_step& each) {
        return each.event == what && each.in.has(state_);
    });
    if (step == std::end(exchange_steps))
        return false;
    change_state(step->next, step->reason);
    if (step->next != idle)
        set_offerer(offered_by_app.has(step->next) ? sip_side::app : sip_side::peer);
    return true;
}

void sip_offer_answer::description_sent() {
    if (!accept(answer_sent))
        accept(offer_sent);
}

void sip_offer_answer::set_offerer(sip_side offerer) {
    using role = channels_descriptor::role;
    descriptions_.peer.role_ = offerer == sip_side::peer ? role::offer : role::answer;
    descriptions_.app.role_ = offerer == sip_side::app ? role::offer : role::answer;
}

void sip_offer_answer::change_state(sip_exchange next, const char* reason) {
    using enum sip_media_state;
    const sip_media_state from = media_state(), to = media_state_of(next);
    if (to == from) {
        state_ = next;
        return;
    }
    if (to < from && next != sip_exchange::idle && !reason)
        assertion_failed(lib_string("Illegal media-state transition: %u->%u",
                                    static_cast<unsigned>(from), static_cast<unsigned>(to))
                             .c_str());
    if (call_.trace || call_.note)
        debug::printf("sip_call::change_media_state() [0x%X] %s -> %s %s", call_.call_number,
                      media_state_names[from], media_state_names[to],
                      reason ? lib_string("(%s)", reason) : "");

    const bool begins = is_idle();
    if (begins) {
        descriptions_.change = {};
        if (sip_call_user* user = call_.call_user())
            user->digits = {};
    }
    if (to == offer_received || to == answer_received)
        call_.answer_deadline.stop();
    state_ = next;
    call_.hold.apply_to_channel();

    sip_channel* channel = call_.channel();
    if (!channel || !call_.app_media.has_our_ports())
        return;
    if (begins)
        channel->media.deactivate();
    else if (is_idle())
        channel->media.activate();
}

} // namespace tarv_os

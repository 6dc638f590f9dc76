// Where the exchange of a call stands, and what ends a stuck one.
#include "common/protocol/sip/call/sip_call.h"
#include "common/protocol/sip/call/sip_call_steps.h"
#include "common/protocol/sip/call/sip_call_user.h"
#include "common/protocol/sip/call/sip_to_peer.h"
#include "common/protocol/sip/endpoint/sip_client.h"
#include "common/protocol/sip/negotiation/sip_channel.h"
#include "common/protocol/sip/provider/sip_provider.h"

namespace tarv_os {

sip_call_media::sip_call_media(sip_call& call, context_t timer_context)
    : call_(call), timer_(call, timer_context) {}

sip_call_media::~sip_call_media() = default;

// ---- The state of the exchange

bool sip_call_media::is(sip_media_state state, sip_side whose) const {
    const channels_descriptor& side = whose == sip_side::network ? net_ : app_;
    return state_ == state &&
           (state < sip_media_state::await_answer ? side.offers() : side.answers());
}

void sip_call_media::set_offerer(sip_side offerer) {
    using role = channels_descriptor::role_id;
    net_.role = offerer == sip_side::network ? role::offer : role::answer;
    app_.role = offerer == sip_side::app ? role::offer : role::answer;
}

void sip_call_media::await_app_offer() {
    change_state(sip_media_state::await_offer);
    set_offerer(sip_side::app);
    net_.clear();
    app_.clear();
}

void sip_call_media::offer_sent() {
    if (is(sip_media_state::offer_received, sip_side::app))
        change_state(sip_media_state::await_answer);
}

void sip_call_media::answer_sent() {
    if (is(sip_media_state::answer_received, sip_side::app))
        change_state(sip_media_state::idle);
}

static const char* media_state_name(sip_media_state state) {
    static constexpr const char* names[] = {"idle", "await_offer", "offer_received", "await_answer",
                                            "answer_received"};
    return names[static_cast<size_t>(state)];
}

void sip_call_media::change_state(sip_media_state next, const char* reason) {
    using enum sip_media_state;
    const sip_media_state before = state_;
    if (next == before)
        return;
    if (next < before && next != idle && !reason)
        assertion_failed(lib_string("Illegal media-state transition: %u->%u",
                                    static_cast<unsigned>(before), static_cast<unsigned>(next))
                             .c_str());
    if (call_.trace || call_.debug_trace)
        debug::printf("sip_call::change_media_state() [0x%X] %s -> %s %s", call_.call_number,
                      media_state_name(before), media_state_name(next),
                      reason ? lib_string("(%s)", reason) : "");

    if (before == idle) {
        refuses_fax_ = answer_as_proposal_ = withhold_answer_ = offer_collision_ = false;
        if (sip_call_user* user = call_.call_user())
            user->digits = {};
    }
    if (next == offer_received || next == answer_received)
        timer_.stop();
    state_ = next;
    call_.hold.apply_to_channel();

    sip_channel* channel = call_.channel();
    if (!channel || !app_is_local())
        return;
    if (before == idle)
        channel->local_media_deactivate();
    else if (next == idle)
        channel->local_media_activate();
}

coder_entry sip_call_media::current_coder() const {
    const sip_channel* channel = call_.channel();
    if (channel && channel->active_audio.coder)
        return channel->active_audio;
    if (channel && channel->saved_audio().coder) // local media rest during an exchange
        return channel->saved_audio();
    return {.coder = coder::g711a,
            .rate = narrowband_rate,
            .pt = coder_static_payload_type(coder::g711a, narrowband_rate)};
}

void sip_call_media::offer_mode() {
    app_.next_version();
    set_offerer(sip_side::app);
}

// ---- When the peer's description doesn't come

bool sip_call_media::awaits_peer() const {
    return is(sip_media_state::await_offer, sip_side::network) ||
           is(sip_media_state::await_answer, sip_side::network);
}

bool sip_call_media::speak_for_peer(const coder_entry& coder) {
    if (!awaits_peer())
        return false;
    const bool offer = state_ == sip_media_state::await_offer;
    channels said = net_.record;
    said.coders = {coder};
    if (offer)
        net_.set_offer(said);
    else
        net_.set_answer(said);
    change_state(offer ? sip_media_state::offer_received : sip_media_state::answer_received);
    return true;
}

void sip_call_media::speak_for_silent_peer() {
    speak_for_peer(current_coder());
    net_.next_version();
}

void sip_call_media::extend_peer_offer(const coder_entry& coder) {
    net_.record.add_coder(coder);
    net_.modifying = true;
}

void sip_call_media::withdraw_peer_offer() {
    if (is_idle())
        return;
    if (net_.offers())
        net_.copy_from(net_before_);
    change_state(sip_media_state::answer_received); // nothing is awaited any more
    change_state(sip_media_state::idle);
}

void sip_call_media::abandon_exchange() {
    if (!awaits_peer())
        return;
    if (state_ == sip_media_state::await_answer)
        change_state(sip_media_state::answer_received);
    change_state(sip_media_state::idle);
}

// ---- When the call layer's answer doesn't come

void sip_call_media::postpone_sdp_answer(answer_due due) {
    constexpr uint32_t usual_ticks = 2 * ticks_per_second, connect_ticks = 6 * ticks_per_second;
    const bool early = due == answer_due::early;
    call_.note("sip_call::postpone_sdp_answer(%s.%u) %s...", call_.name(), call_.level(),
               early ? "early " : "");
    const sip_tac_invite* invite = call_.invites.sent();
    const bool connects = call_.state() == sip_call_state::connected && invite &&
                          invite->reason == sip_reinvite_reason::call_setup;
    timer_.start(connects ? connect_ticks : usual_ticks);
    early_answer_due_ = early;
}

// The peer gets its own first coder back.
void sip_call_media::answer_for_app() {
    channels echo{.type = app_.record.type};
    if (!net_.empty())
        echo.add_coder(net_.record.coders.front());
    app_.set_answer(echo);
    app_.next_version();
    change_state(sip_media_state::answer_received);
}

void sip_call_media::acknowledge_for_app() {
    answer_for_app();
    call_.invites.send_ack(*call_.invites.sent(), encode_session_description());
    call_.invites.forget_sent();
    change_state(sip_media_state::idle);
}

// Both sides are back at what they had agreed on before.
void sip_call_media::revert_exchange() {
    if (net_.offers() && !net_before_.empty())
        net_.copy_from(net_before_);
    app_.clear();
    app_.record.coders = agreed_app_coders_;
    if (sip_channel* channel = call_.channel(); channel && app_is_local())
        channel->restore_active_coders();
}

void sip_call_media::on_timer() {
    constexpr unsigned server_timeout = 504;
    constexpr uint32_t error_media_negotiation = 0x70007;
    sip_client* client = call_.client();
    debug::printf("SIP-Call(%s.%u) Timeout during media negotiation for call 0x%X ...",
                  call_.name(), call_.level(), call_.call_number);
    if (sip_call_user* user = call_.call_user())
        user->report_error(error_media_negotiation, "Internal error on media negotiation");

    sip_call_invites& open = call_.invites;
    if (sip_is_unanswered(open.opening())) {
        if (!call_.was_connected())
            return; // only its early media are late
        open.take_opening()->xmit_reject(server_timeout);
        change_state(sip_media_state::idle);
        return client->calls.unbind(call_, {.cause = cause_ie::of(cause_timer_expiry)});
    }
    if (open.sent() && is(sip_media_state::await_answer, sip_side::app)) {
        answer_for_app(); // an ACK or PRACK can't refuse
    } else {
        if (sip_is_unanswered(open.modifying()))
            open.take_modifying()->xmit_reject(server_timeout);
        if (sip_tas* update = open.take_update())
            update->xmit_reject(server_timeout);
        if (!is_idle())
            revert_exchange();
        change_state(sip_media_state::idle);
    }
    sip_send_media(call_);
    if (call_.client() && !open.any_open())
        call_.postponed_channels.resume();
}

// ---- When the call layer moves the call

void sip_call_media::channel_unpause() {
    using enum sip_media_state;
    if (call_.invites.opening() && call_.state() <= sip_call_state::alerting) {
        if (!is(answer_received, sip_side::app))
            return;
        change_state(await_answer, "REDIR");
        app_.clear();
        return call_.channel()->local_media_deactivate();
    }

    sip_tac_invite* invite = call_.invites.sent();
    if (!invite || invite->reason == sip_reinvite_reason::call_setup)
        return;
    call_.note("sip_call::channel_unpause(0x%X) Obsoleting tac_invite(%s) ...", call_.call_number,
               sip_reinvite_reason_name(invite->reason));
    invite->reason = sip_reinvite_reason::obsolete;
    if (is(await_answer, sip_side::network))
        change_state(answer_received);
    else if (is(await_answer, sip_side::app) && timer_.running())
        acknowledge_for_app();
    change_state(idle); // no SDP will be read of its responses
    net_.clear();
    app_.clear();
}

void sip_call_media::offer_music() {
    net_.clear();
    app_.clear();
    app_offer_.clear();
    call_.hold.change_mode(sdp::direction::sendonly);
}

void sip_call_media::channel_unpaused() {
    call_.postponed_channels.drop();
    media_moved_ = true;
}

bool sip_call_media::prepare_transfer() {
    const sip_call_invites& open = call_.invites;
    if (open.sent() && is(sip_media_state::await_answer, sip_side::app) && timer_.running())
        acknowledge_for_app();
    if (open.any_open())
        return false;

    const sip_client* client = call_.client();
    if (call_.state() != sip_call_state::connected ||
        !call_.sig_app.has(sip_option::hold_before_transfer) || !client ||
        client->peer.same_make() || call_.sig_app.registrations.at_same_make())
        return true;
    call_.send_facility_to_call_user(fty_event_remote_hold{});
    return false;
}

} // namespace tarv_os

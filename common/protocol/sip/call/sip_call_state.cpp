// The states of a call: which event may pass in each, and the state that follows.
#include "common/lib/enum_words.h"
#include "common/protocol/sip/call/sip_call.h"
#include "common/protocol/sip/call/sip_call_sending.h"
#include "common/protocol/sip/endpoint/sip_client.h"

namespace tarv_os {

namespace {

using enum sip_call_state;
using call_states = sip_set<sip_call_state>;

constexpr call_states answering{initiated, ringback};
constexpr call_states calling_out{waiting, alerting};
constexpr call_states talking{connected, suspended, holding};
constexpr call_states not_clearing = answering | calling_out | talking;
constexpr call_states not_idle = not_clearing | call_states{disconnected};

struct call_transition {
    call_states in;
    std::optional<sip_call_state> next;
};

struct call_step {
    const event_type* type;
    const char* handler;
    call_transition from_app, towards_app;
};

// Two things are not in this table: a hold or retrieval changes between the three `talking` states
// (sip_call_hold), and the call layer gets one SIG_REL, in any state: see report_release(). SIG_REL
// from the call layer is allowed in `idle`, because an outgoing call is idle while its SIG_SETUP
// waits for media.
constexpr call_step call_steps[] = {
    {&sig_event_setup::type, "OnSetup", {{idle}, waiting}, {{idle}}},
    {&sig_event_accept_complete::type, "OnAcceptComplete", {}, {{idle}, initiated}},
    {&sig_event_setup_ack::type, "OnSetupAck", {{initiated}}, {{waiting}}},
    {&sig_event_info::type, "OnInfo", {{waiting, connected}}, {{initiated}}},
    {&sig_event_call_proc::type, "OnProceeding", {answering}, {{waiting}}},
    {&sig_event_progress::type, "OnProgress", {answering}, {calling_out}},
    {&sig_event_alert::type, "OnAlert", {answering, ringback}, {{waiting}, alerting}},
    {&sig_event_conn::type, "OnConnect", {answering, connected}, {calling_out, connected}},
    {&sig_event_conn_ack::type, "OnConnectAck", {not_idle | call_states{idle}}, {talking}},
    {&sig_event_channels::type, "OnChannels", {not_clearing}, {not_idle}},
    {&sig_event_facility::type, "OnFacility", {not_idle}, {not_idle}},
    {&sig_event_disc::type, "OnDisconnect", {not_idle, disconnected}, {not_clearing, disconnected}},
    {&sig_event_rel::type, "OnRelease", {not_idle | call_states{idle}, disconnected}, {}},
};

constexpr uint32_t unanswered_call_ticks = 180 * ticks_per_second;
constexpr uint32_t clearing_call_ticks = 30 * ticks_per_second;

constexpr enum_words<sip_call_state> call_state_names{"Idle",      "Initiated", "Ringback",
                                                      "Waiting",   "Alerting",  "Connected",
                                                      "Suspended", "Holding",   "Disconnected"};

void note_not_handled(const sip_call& call, const event& e, sip_side from) {
    call.note("sip_call::%s(%s) on call [0x%X] from %s not handled!",
              std::ranges::find(call_steps, e.type(), &call_step::type)->handler,
              call_state_names[call.state()], call.call_number,
              from == sip_side::app ? "sig_app" : "network");
}

// True if the event gives, requests or closes channels.
bool concerns_channels(event& e) {
    const call_media* media = sip_media_of(e);
    return media && (media->channels || media->command == channels_command::request ||
                     media->command == channels_command::close);
}

template <class... Events>
std::vector<event> facilities_of_any(const event& e) {
    const packet_list* found = nullptr;
    ((found = e.is<Events>() ? &e.as<Events>()->facilities : found), ...);
    return found ? fty_packets_to_events(*found) : std::vector<event>();
}

} // namespace

void sip_call::change_state(sip_call_state next) {
    if (next == state_)
        return;
    note("sip_call::change_state() [0x%X] %s -> %s", call_number, call_state_names[state_],
         call_state_names[next]);
    state_ = next;
    state_timer_.stop();
    switch (next) {
    case idle:
        answer_deadline.stop();
        queue_.stop_guard_timer();
        session_timer.stop();
        break;
    case initiated:
    case ringback:
    case waiting:
        state_timer_.start(unanswered_call_ticks);
        break;
    case connected:
        was_connected_ = true;
        break;
    case disconnected:
        state_timer_.start(clearing_call_ticks);
        break;
    case alerting:
    case suspended:
    case holding:
        break;
    }
}

void sip_call::process_event(sip_side from, event& e) {
    const bool from_app = from == sip_side::app;
    const auto step = std::ranges::find(call_steps, e.type(), &call_step::type);
    if (step == std::end(call_steps))
        return from_app ? handle_stateless_event(e) : notify_sig_app(std::move(e));

    const call_transition& transition = from_app ? step->from_app : step->towards_app;
    if (released_ || !transition.in.has(state_)) {
        note_not_handled(*this, e, from);
        // When two calls are joined, a connected call also gets the SIG_ALERT or SIG_CONN of the
        // other one. The event doesn't fit the state, but the channels in it have already been
        // handled, so the peer may be waiting for an offer or answer.
        if (from_app && concerns_channels(e) && client_ && talking.has(state_))
            sip_send_media(*this);
        return;
    }
    // Changes the state first, because the following functions may end the call.
    if (transition.next)
        change_state(*transition.next);
    if (from_app)
        step_from_app(e);
    else
        step_towards_app(e);
}

void sip_call::handle_stateless_event(const event& e) {
    if (const auto* info = e.as<sig_event_security_info>())
        on_security_info(*info);
    else if (e.is<private_event_media>() && client_ && not_clearing.has(state_))
        sip_send_media(*this);
    else if (!e.is<private_event_media, sig_event_media_info>())
        note("sip_call::process_event(%s.%u) Not handled: 0x%X", name(), level(), e.number());
}

void sip_call::step_from_app(event& e) {
    if (e.is<sig_event_setup>())
        return sig_setup(e);
    if (e.is<sig_event_setup_ack, sig_event_conn_ack>())
        return;
    if (pending_setup_)
        return; // the call layer gets SIG_REL when the lookup ends
    if (!client_)
        return report_release(sig_event_rel{
            .cause = disconnect_cause_ ? cause_ie::of(disconnect_cause_) : cause_ie()});

    if (const auto* info = e.as<sig_event_info>()) {
        if (state_ == connected)
            return info->keypad.empty() ? void() : sip_send_keypad(*this, info->keypad);
        if (was_connected_ || info->cdpn.digits().empty())
            return;
        dialling.add_complete(info->sending_complete);
    }
    // If the call layer doesn't release the call after tones or an announcement, on_state_timer()
    // does so with this cause.
    if (const auto* disc = e.as<sig_event_disc>())
        announced_cause_ = disc->cause;
    if (e.is<sig_event_call_proc, sig_event_alert, sig_event_conn>())
        dialling.proceed();

    const std::vector<event> facilities =
        facilities_of_any<sig_event_progress, sig_event_alert, sig_event_conn, sig_event_facility,
                          sig_event_disc, sig_event_rel>(e);
    recv_facility(facilities);
    if (client_ && !released_ && !sip_send_event(*this, e, facilities) &&
        !e.is<sig_event_facility>())
        note_not_handled(*this, e, sip_side::app);
}

void sip_call::step_towards_app(event& e) {
    if (!app_media.complete(e))
        return;
    if (e.is<sig_event_info>())
        state_timer_.start(unanswered_call_ticks);
    notify_sig_app(std::move(e));
}

void sip_call::on_state_timer() {
    if (state_ != disconnected) {
        disconnect_cause_ = cause_timer_expiry;
        change_state(disconnected);
        if (client_ && is_control_)
            return sip_end_service(*this, cause_ie::of(disconnect_cause_));
        if (client_)
            return sip_send_release(*this);
        pending_setup_.reset();
        return report_release(sig_event_rel{.cause = cause_ie::of(disconnect_cause_)});
    }

    // After tones or an announcement the peer may not know yet that the call is over.
    const bool peer_knows = requests.has(sip_purpose::bye) || requests.has(sip_purpose::cancel) ||
                            !(was_connected_ || invites.any_open());
    if (client_ && !is_control_ && !peer_knows)
        sip_send_release(*this, {.cause = announced_cause_});
    if (client_)
        return client_->calls.unbind(*this);
    pending_setup_.reset();
    report_release(sig_event_rel{});
}

} // namespace tarv_os

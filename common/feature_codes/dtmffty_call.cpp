#include "common/feature_codes/dtmffty_call.h"

#include "common/feature_codes/dtmffty_ep.h"
#include "common/lib/str.h"
#include "common/os/kernel.h"
#include "common/voip/fty_event.h"
#include "common/voip/signaling.h"

namespace tarv_os {

// ---- Construction

dtmffty_call::dtmffty_call(dtmffty_ep& endpoint, uint16_t level)
    : serial(endpoint.user().cfg.owner(), "DTMFFTY-CALL", level),
      feature_call_sides(endpoint.user().encoding), endpoint_(&endpoint) {
    endpoint.add(*this);
}

void dtmffty_call::end() {
    if (retired())
        return;
    retire(std::unique_ptr<retirable>(this));
    if (state_ == purpose::ordinary)
        waiting_tone(false);
    dtmffty_call* const asking = partner_;
    unlink();
    if (asking && (state_ == purpose::pickup ||
                   (state_ == purpose::forwarding_change && !asking->result_sent_)))
        asking->play(call_signal::congestion);
    else if (asking && state_ == purpose::being_parked)
        asking->disconnect_user(cause_ie::of(cause_normal), call_signal::confirm, display_);
    else if (asking && asking->state_ == purpose::interception)
        asking->end(); // its only purpose was to report a result to this call

    list_element::remove();
    if (dtmffty_ep* const owner = std::exchange(endpoint_, nullptr))
        owner->completion().cc_exec_check();
    ended();
}

void dtmffty_call::link(dtmffty_call& other) {
    partner_ = &other;
    other.partner_ = this;
}

void dtmffty_call::unlink() {
    if (dtmffty_call* other = partner_.take(); other && other->partner_ == this)
        other->partner_ = {};
}

// ---- Requests

void dtmffty_call::trace_request(const char* label) const {
    if (endpoint_)
        endpoint_->user().cfg.owner().trace("%s: %s", name(), label);
}

void dtmffty_call::send_request(feature_request request) {
    trace_request(request.label);
    state_ = request.why;
    on_answer_ = std::move(request.on_answer);
    if (request.asking)
        link(*request.asking);
    network_setup(request.setup, request.facilities);
    to_network(std::move(request.setup));
}

feature_request::answer_handler feature_request::on_results(
    std::function<void(dtmffty_call& request, const std::vector<event>& results)> handle) {
    return [handle = std::move(handle)](dtmffty_call& request, const event& answer) {
        const auto* conn = answer.as<sig_event_conn>();
        if (!conn)
            return;
        handle(request, request.decode_network_facility(conn->facilities));
        request.to_network(sig_event_rel{});
    };
}

void dtmffty_call::confirm_to_partner() {
    if (!partner_)
        return;
    partner_->result_sent_ = true;
    partner_->send_result(true);
}

void dtmffty_call::release_after(uint32_t ticks) {
    guard_.start(ticks);
}

void dtmffty_call::park(dtmffty_call& asking, event request) {
    link(asking);
    state_ = purpose::being_parked;
    to_network(sig_event_facility{encode_network_facility(event_list(std::move(request)))});
}

void dtmffty_call::call_service(dtmffty_call& made, const std::string& uri) {
    constexpr size_t max_name = 128;
    call_media offer = std::exchange(offer_, {});
    offer.command = channels_command::proposal;
    offer.channel = any_channel;
    made.send_request({.label = "SERVICE-URI",
                       .why = purpose::service_uri,
                       .setup = {.sending_complete = true,
                                 .dest_email = ucs2_text::from_utf8(uri, max_name),
                                 .media = std::move(offer)}});
    state_ = purpose::service_uri;
    to_network(sig_event_rel{});
    if (!made.retired() && !retired())
        made.join(*this);
}

void dtmffty_call::intercept(dtmffty_call& asking, const party_number& own,
                             const std::optional<std::string>& argument) {
    state_ = purpose::interception;
    link(asking);
    const cause_ie refusal = interception(own, argument);
    if (refusal.empty())
        return;
    asking.disconnect_user(refusal, call_signal::reorder);
    end();
}

void dtmffty_call::recall(const party_number& target, const std::optional<text>& network_info) {
    constexpr uint32_t until_answered = 30 * ticks_per_second;
    std::vector<event> facilities;
    if (network_info) {
        channel_ = any_channel;
        completion_info_ = *network_info;
        facilities = event_list(fty_event_tarvelonics_remote_control{});
    }
    state_ = purpose::recall;
    dialled_ = target;
    trace_request("CC-EXEC");
    user_setup({.cgpn = target,
                .sending_complete = true,
                .media = {.command = channels_command::request, .channel = any_channel},
                .signal = {call_signal::ring_recall}},
               facilities);
    release_after(until_answered);
}

// ---- Call waiting

void dtmffty_call::waiting_tone(bool on) {
    if (std::exchange(waiting_, on) == on || !endpoint_)
        return;
    for (dtmffty_call* other : endpoint_->user().present_calls())
        if (other != this && other->channel_ && other->connected_)
            other->play(on ? call_signal::call_waiting : call_signal::off);
}

void dtmffty_call::on_connected() {
    connected_ = true;
    waiting_tone(false);
    if (endpoint_)
        for (dtmffty_call* other : endpoint_->user().present_calls())
            if (other->waiting_)
                play(call_signal::call_waiting);
}

void dtmffty_call::stop_no_reply() {
    awaits_reply_ = false;
    no_reply_.stop();
}

// ---- Calls for the user

void dtmffty_call::incoming_call(sig_event_setup setup) {
    constexpr uint32_t no_reply_time = 15 * ticks_per_second;
    if (!endpoint_)
        return;
    std::vector<event> facilities = decode_network_facility(setup.facilities);
    dialled_ = setup.cdpn.if_digits();
    if (!setup.media.channel)
        return endpoint_->incoming_signalling(*this, facilities);

    bool transferred = false, picked_up = false, remote_controlled = false;
    for (event& facility : facilities) {
        if (const auto* transfer = facility.as<fty_event_ct_setup>()) {
            transferred |= transfer->id != 0;
        } else if (auto* pickup = facility.as<fty_event_cp_pick_exe>()) {
            picked_up = true;
            pickup->party_to_retrieve = {setup.cgpn, setup.source_email};
        } else if (const auto* control = facility.as<fty_event_tarvelonics_remote_control>()) {
            remote_controlled |= control->control == remote_control::connect;
        }
    }
    if (picked_up && complete_pickup(setup, facilities))
        return;
    channel_ = setup.media.channel;
    if (!transferred && forward_or_refuse(setup, remote_controlled))
        return;
    user_setup(std::move(setup), facilities);
    awaits_reply_ = endpoint_ && endpoint_->user().forwards_locally &&
                    endpoint_->forwarding().is_on(forwarding::no_reply);
    if (awaits_reply_)
        no_reply_.start(no_reply_time);
}

// Connects the user to the call to be picked up, which replaces the call on which the user dialled
// the code. Returns false if the user hasn't requested a pickup.
bool dtmffty_call::complete_pickup(const sig_event_setup& setup,
                                   const std::vector<event>& facilities) {
    const list<dtmffty_call>& calls = endpoint_->user().calls;
    const auto request = std::ranges::find_if(calls, [](const dtmffty_call& call) {
        return call.state_ == purpose::pickup && call.partner_;
    });
    if (request == calls.end())
        return false;
    dtmffty_call& of_user = *request->partner_;
    request->unlink();
    request->to_network(sig_event_rel{});
    const call_media chosen{.command = channels_command::select, .channel = any_channel};
    sig_event_conn for_user{
        .cn = setup.cgpn, .facilities = encode_network_facility(facilities), .media = chosen};
    join(of_user);
    to_network(sig_event_rel{});
    of_user.to_network(sig_event_conn{.media = chosen});
    of_user.to_user(std::move(for_user));
    of_user.state_ = purpose::ordinary;
    of_user.progress_ = progress::connected;
    of_user.on_connected();
    return true;
}

// Returns true if the user forwards all calls or, when busy, this one.
bool dtmffty_call::forward_at_once(bool busy) {
    user_forwarding& forwards = endpoint_->forwarding();
    if (!endpoint_->user().forwards_locally)
        return false;
    const bool always = forwards.is_on(forwarding::unconditional);
    if (!always && !(busy && forwards.is_on(forwarding::busy)))
        return false;
    const std::string target =
        forwards.target(always ? forwarding::unconditional : forwarding::busy);
    reroute(target);
    return !target.empty();
}

// Returns true if the call was forwarded or refused.
bool dtmffty_call::forward_or_refuse(const sig_event_setup& setup, bool remote_controlled) {
    dtmffty_ep& features = *endpoint_;
    const bool undisturbed = features.has_feature(setup.cgpn.is_private() ? "dnd-int" : "dnd-ext");
    const auto is_other_call = [&](const dtmffty_call& other) {
        return &other != this && other.is_call_of_user();
    };
    const bool talks = !undisturbed && std::ranges::any_of(features.user().calls, is_other_call);
    const bool waits = talks && (str::view(kernel::get_manufacturer()) == "Quov" ||
                                 remote_controlled || features.has_feature("cw"));
    const bool busy = undisturbed || (talks && !waits);
    if (forward_at_once(busy))
        return true;
    if (busy)
        to_network(sig_event_rel{.cause = cause_ie::of(cause_user_busy)});
    else if (waits)
        waiting_tone(true);
    return busy;
}

// ---- Results of interception

void dtmffty_call::serial_event(serial*, event& e) {
    const auto* on = e.as<fty_event_interception_activate_result>();
    const auto* off = e.as<fty_event_interception_deactivate_result>();
    if ((!on && !off) || state_ != purpose::interception)
        return;
    const auto error = static_cast<uint8_t>(on ? on->error : off->error);
    if (partner_)
        partner_->disconnect_user(cause_ie::of(error ? error : cause_normal),
                                  error ? call_signal::reorder : call_signal::confirm);
    end();
}

void dtmffty_call::serial_timeout(context_t timer) {
    if (!endpoint_)
        return;
    const text& hotline = endpoint_->user().settings.hotline;
    if (timer == hotline_timer && hotline) {
        state_ = purpose::ordinary;
        endpoint_->hide_next_call(false); // the setup has already withheld the number
        to_network(sig_event_info{party_number::from_text(hotline.view())});
        play(call_signal::off);
    } else if (timer == no_reply_timer && std::exchange(awaits_reply_, false)) {
        reroute(endpoint_->forwarding().target(forwarding::no_reply));
    } else if (timer == guard_timer) {
        to_network(sig_event_rel{});
        to_user(sig_event_rel{});
    }
}

} // namespace tarv_os

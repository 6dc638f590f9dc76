#include "common/feature_codes/dtmffty_call.h"

#include "common/feature_codes/dtmffty_ep.h"
#include "common/lib/str.h"
#include "common/os/kernel.h"
#include "common/voip/fty_event.h"
#include "common/voip/signaling.h"

namespace tarv_os {

// ---- Life

dtmffty_call::dtmffty_call(dtmffty_ep& endpoint, uint16_t level)
    : serial(endpoint.cfg().owner(), "DTMFFTY-CALL", level), endpoint_(&endpoint) {
    endpoint.calls_.put_tail(*this);
}

void dtmffty_call::end() {
    if (retired())
        return;
    retire(std::unique_ptr<retirable>(this));
    if (state_ == purpose::ordinary)
        stop_waiting();
    dtmffty_call* const asking = partner_;
    const bool about_forwarding =
        state_ == purpose::forwarding_change || state_ == purpose::forwarding_query;
    unlink();
    if (asking && (state_ == purpose::pickup || (about_forwarding && !asking->result_told_)))
        asking->play(feature_signal::congestion);
    else if (asking && state_ == purpose::being_parked)
        asking->disconnect_user(cause_ie::of(cause_normal), feature_signal::confirm, display_);
    else if (asking && asking->state_ == purpose::interception)
        asking->end(); // it only waits to tell this call the result

    list_element::remove();
    if (dtmffty_ep* const owner = std::exchange(endpoint_, nullptr))
        owner->cc_exec_check();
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

// ---- The two sides

void dtmffty_call::to_network(event e) {
    if (!retired())
        send_network(std::move(e));
}

void dtmffty_call::to_user(event e) {
    if (!retired())
        send_user(std::move(e));
}

void dtmffty_call::play(feature_signal signal) {
    to_user(sig_event_info{.signal = {static_cast<uint8_t>(signal)}});
}

void dtmffty_call::disconnect_user(cause_ie cause, feature_signal signal, octets display) {
    to_user(sig_event_disc{
        .cause = cause, .display = std::move(display), .signal = {static_cast<uint8_t>(signal)}});
}

void dtmffty_call::convert_for_network(event& e) {
    packet_list* packets = sig_facilities_of(e);
    if (endpoint_ && endpoint_->converts_facilities_ && packets && !packets->empty())
        *packets = encode_network_facility(decode_user_facility(*packets));
}

void dtmffty_call::convert_for_user(event& e) {
    packet_list* packets = sig_facilities_of(e);
    if (endpoint_ && endpoint_->converts_facilities_ && packets && !packets->empty())
        *packets = encode_user_facility(decode_network_facility(*packets));
}

void dtmffty_call::reroute(const std::string& number) {
    if (number.empty())
        return;
    to_network(sig_event_facility{encode_network_facility(
        event_list(fty_event_diversion_callreroute{.called = party_number::from_text(number),
                                                   .reason = 1,
                                                   .counter = 1,
                                                   .subscription_option = 2}))});
}

// ---- Call waiting

void dtmffty_call::waiting_tone(bool on) {
    waiting_ = on;
    if (!endpoint_)
        return;
    for (dtmffty_call* other : endpoint_->present_calls())
        if (other != this && other->channel_ && other->connected_)
            other->play(on ? feature_signal::call_waiting : feature_signal::off);
}

void dtmffty_call::stop_waiting() {
    if (waiting_)
        waiting_tone(false);
}

void dtmffty_call::on_connected() {
    connected_ = true;
    stop_waiting();
    if (endpoint_)
        for (dtmffty_call* other : endpoint_->present_calls())
            if (other->waiting_)
                play(feature_signal::call_waiting);
}

// ---- Calls for the user

void dtmffty_call::incoming_call(sig_event_setup setup, const char* label) {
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
    if (picked_up && take_pickup(setup, facilities))
        return;
    channel_ = setup.media.channel;
    if (!transferred && turn_away(setup, remote_controlled))
        return;
    user_setup(std::move(setup), facilities, label);
    if (endpoint_ && endpoint_->local_forwarding_ && endpoint_->forwarded(forwarding::no_reply))
        no_reply_.start(no_reply_time);
}

// The call that the user has asked for takes the place of the one on which he dialled the code.
bool dtmffty_call::take_pickup(const sig_event_setup& setup, const std::vector<event>& facilities) {
    const auto request = std::ranges::find_if(endpoint_->calls_, [](const dtmffty_call& call) {
        return call.state_ == purpose::pickup && call.partner_;
    });
    if (request == endpoint_->calls_.end())
        return false;
    dtmffty_call& of_user = *request->partner_;
    request->unlink();
    request->to_network(sig_event_rel{});
    const call_media chosen{.command = channels_command::select, .channel = -1};
    sig_event_conn for_user{
        .cn = setup.cgpn, .facilities = encode_network_facility(facilities), .media = chosen};
    join(of_user);
    to_network(sig_event_rel{});
    of_user.to_network(sig_event_conn{.media = chosen});
    of_user.to_user(std::move(for_user));
    of_user.state_ = purpose::ordinary;
    return true;
}

// True when it is forwarded or refused.
bool dtmffty_call::turn_away(const sig_event_setup& setup, bool remote_controlled) {
    constexpr uint8_t plan_bits = 0x0f, private_plan = 9;
    dtmffty_ep& user = *endpoint_;
    const bool internal = (setup.cgpn.octet3() & plan_bits) == private_plan;
    bool busy = user.has_feature(internal ? "dnd-int" : "dnd-ext"), waits = false;
    if (!busy && std::ranges::any_of(user.calls_, [&](const dtmffty_call& other) {
            return &other != this && other.is_call_of_user();
        })) {
        waits = str::view(kernel::get_manufacturer()) == "Quov" || remote_controlled ||
                user.has_feature("cw");
        busy = !waits;
    }
    if (user.local_forwarding_) {
        const bool always = user.forwarded(forwarding::unconditional);
        if (always || (busy && user.forwarded(forwarding::busy))) {
            const std::string target = user.get_feature(always ? "cfu" : "cfb").value_or("");
            reroute(target);
            if (!target.empty())
                return true;
        }
    }
    if (busy)
        to_network(sig_event_rel{.cause = cause_ie::of(cause_user_busy)});
    else if (waits)
        waiting_tone(true);
    return busy;
}

// ---- Its own events

void dtmffty_call::serial_event(serial*, event& e) {
    const auto* on = e.as<fty_event_interception_activate_result>();
    const auto* off = e.as<fty_event_interception_deactivate_result>();
    if ((!on && !off) || state_ != purpose::interception)
        return;
    const auto error = static_cast<uint8_t>(on ? on->error : off->error);
    if (partner_)
        partner_->disconnect_user(cause_ie::of(error ? error : cause_normal),
                                  error ? feature_signal::reorder : feature_signal::confirm);
    end();
}

void dtmffty_call::serial_timeout(context_t timer) {
    if (!endpoint_)
        return;
    if (timer == hotline_timer && endpoint_->settings.hotline) {
        state_ = purpose::ordinary;
        to_network(sig_event_info{party_number::from_text(endpoint_->settings.hotline.view())});
        play(feature_signal::off);
    } else if (timer == no_reply_timer) {
        reroute(endpoint_->get_feature("cfnr").value_or(""));
    } else if (timer == guard_timer) {
        to_network(sig_event_rel{});
        to_user(sig_event_rel{});
    }
}

} // namespace tarv_os

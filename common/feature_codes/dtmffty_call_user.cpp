// Handles events from the user in calls with feature codes.
#include "common/feature_codes/dtmffty_ep.h"
#include "common/lib/str.h"
#include "common/os/kernel.h"
#include "common/voip/fty_event.h"
#include "common/voip/signaling.h"

namespace tarv_os {

static std::string_view keys_of(const sig_event_info& info) {
    return byte_view(info.keypad).characters();
}

void dtmffty_call::user_event(event e) {
    if (!endpoint_)
        return;
    auto* const info = e.as<sig_event_info>();
    if (e.is<sig_event_facility>()) {
        convert_for_network(e);
    } else if (state_ == purpose::holding_digits && info) {
        return collect_digits(*info);
    } else if (state_ == purpose::recall) {
        if (user_event_in_recall(e))
            return;
    } else if (state_ == purpose::ordinary || state_ == purpose::service_uri) {
        if (user_event_in_call(e))
            return;
    }
    to_network(std::move(e));
}

bool dtmffty_call::user_event_in_call(event& e) {
    if (auto* setup = e.as<sig_event_setup>()) {
        return user_dials(*setup);
    } else if (const auto* info = e.as<sig_event_info>()) {
        user_info(*info);
    } else if (e.is<sig_event_conn>()) {
        if (awaits_reply_) // stop the timer only if it runs: scripts see each stop
            stop_no_reply();
        on_connected();
    } else if (const auto* disc = e.as<sig_event_disc>()) {
        user_clears(disc->cause, e);
    } else if (const auto* rel = e.as<sig_event_rel>()) {
        user_clears(rel->cause, e);
    }
    return false;
}

// ---- Dialling

static uint32_t hotline_ticks(const text& delay) {
    constexpr uint32_t default_seconds = 4, max_seconds = 10;
    const uint32_t seconds =
        delay ? std::min(str::to_unsigned(delay), max_seconds) : default_seconds;
    return std::max(seconds * ticks_per_second, 1u);
}

// Sends the setup to the network at once, so that the user hears the dial tone. If the digits may
// be the beginning of a code, the setup is sent without them. Returns true if a call to a service
// has replaced this one.
bool dtmffty_call::user_dials(sig_event_setup& setup) {
    dtmffty_ep& features = *endpoint_;
    const feature_settings& settings = features.user().settings;
    channel_ = setup.media.channel;
    dialled_ = setup.cdpn;
    if (!setup.dest_email && settings.hotline && !setup.cdpn.digit_count())
        hotline_.start(hotline_ticks(settings.hotline_delay));
    offer_ = std::move(setup.media);
    const bool is_code = !setup.dest_email && features.execute(*this, dialled_);
    if (!endpoint_ || state_ == purpose::service_uri)
        return true;
    setup.media = is_code ? offer_ : std::move(offer_); // a code may still call a service
    if (is_code) {
        setup.cdpn = {};
        if (state_ == purpose::ordinary)
            state_ = purpose::holding_digits;
    } else if (bar_locked_number()) {
        setup.cdpn = {};
    }
    progress_ = progress::dialling;
    if (features.hides_number()) {
        if (state_ == purpose::ordinary)
            features.hide_next_call(false);
        setup.cgpn.set_restricted(true);
    }
    sig_event_setup_ack ack{.media = {.command = channels_command::select}};
    features.mark_dial_tone(ack);
    to_user(std::move(ack));
    if (endpoint_)
        network_setup(setup, {});
    return false;
}

bool dtmffty_call::bar_locked_number() {
    if (endpoint_->dial_allowed(dialled_))
        return false;
    is_barred_ = true;
    to_network(sig_event_rel{});
    return true;
}

void dtmffty_call::user_info(const sig_event_info& info) {
    const std::string_view keys = keys_of(info);
    if (endpoint_->user().cfg.remotecc() && keys.size() >= 2 && keys[0] == '!') {
        if (keys[1] == '3')
            to_network(sig_event_facility{encode_network_facility(event_list(
                fty_event_cisco_remotecc_request{remotecc_facility::soft_key, "Conference"}))});
    } else if (progress_ == progress::dialling) {
        dialled_.append(info.cdpn);
        bar_locked_number();
    } else {
        try_completion_key(info);
    }
}

void dtmffty_call::try_completion_key(const sig_event_info& info) {
    if (!keys_of(info).ends_with(endpoint_->user().cfg.code(feature::cc)[0]))
        return;
    if (progress_ == progress::alerting)
        endpoint_->completion().cc_request(*this, feature_completion::on::no_reply);
    else if (progress_ == progress::proceeding || progress_ >= progress::cleared)
        endpoint_->completion().cc_request(*this, feature_completion::on::busy);
}

void dtmffty_call::collect_digits(const sig_event_info& info) {
    hotline_.stop();
    const size_t held_before = dialled_.digit_count();
    std::string_view digits = info.cdpn.digits();
    if (digits.empty())
        digits = keys_of(info).substr(keys_of(info).starts_with('^'));
    if (dialled_)
        dialled_.append(digits);
    else
        dialled_ =
            party_number(info.cdpn ? info.cdpn.octet3() | 0x80 : party_number::unknown, digits);

    const bool is_code = endpoint_->execute(*this, dialled_);
    if (is_code || !endpoint_) // the user may have been removed meanwhile
        return;
    if (bar_locked_number())
        return;
    endpoint_->hide_next_call(false); // the setup has already withheld the number
    pass_held_digits(held_before);
    if (progress_ == progress::released)
        disconnect_user(cause_ie::of(cause_no_circuit), call_signal::reorder);
    state_ = purpose::ordinary;
}

void dtmffty_call::pass_held_digits(size_t held_before) {
    if (progress_ == progress::connected)
        return to_network(
            sig_event_info{.keypad = octets(byte_view(lib_string("^%s", dialled_.digits())))});
    if (!held_before)
        return to_network(sig_event_info{dialled_});
    for (const char digit : dialled_.digits())
        to_network(sig_event_info{party_number(party_number::unknown, {&digit, 1})});
}

// ---- Clearing, and the recall

void dtmffty_call::user_clears(const cause_ie& cause, event& e) {
    awaits_reply_ = false; // the call ends, and its timer with it
    user_forwarding& forwards = endpoint_->forwarding();
    if (endpoint_->user().forwards_locally && !connected_) {
        const bool busy = cause.is(cause_user_busy) || cause.is(cause_call_rejected) ||
                          cause.is(cause_facility_rejected);
        if (!busy || forwards.is_on(forwarding::busy))
            reroute(forwards.target(busy ? forwarding::busy : forwarding::no_reply));
    }
    convert_for_network(e);
    connected_ = false;
    waiting_tone(false);
}

bool dtmffty_call::user_event_in_recall(event& e) {
    if (const auto* info = e.as<sig_event_info>())
        try_completion_key(*info);
    if (auto* alert = e.as<sig_event_alert>(); alert && alert->media.channels)
        offer_.channels = std::move(alert->media.channels);
    auto* const conn = e.as<sig_event_conn>();
    if (!conn)
        return e.is<sig_event_alert>();

    packet offer = offer_.channels ? std::exchange(offer_, {}).channels : conn->media.channels;
    sig_event_setup setup{.cdpn = dialled_,
                          .media = {std::move(offer), channels_command::proposal, any_channel}};
    swap_sides();
    trace_request("CC-EXEC");
    network_setup(setup, completion_info_ ? event_list(fty_event_cisco_call_info{completion_info_})
                                          : std::vector<event>());
    to_network(std::move(setup));
    guard_.stop();
    return true;
}

} // namespace tarv_os

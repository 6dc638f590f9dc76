#include "common/dect/radio/call/radio_call_parts.h"

namespace tarv_os {

void master_requests::handle(radio_master_leg& leg, const std::vector<event>& facilities) {
    for (const event& facility : facilities)
        handle(leg, facility);
}

void master_requests::handle(radio_master_leg& leg, const event& facility) {
    const bool is_active = &leg == parts_.legs.active();
    const bool hears_hold = parts_.signals.current() == call_signal::hold;
    if (const auto* transfer = facility.as<fty_event_ct_initiate>()) {
        if (!parts_.transfers.initiate(leg, *transfer))
            leg.send_master_facility(fty_event_ct_initiate_result{.error = 1});
    } else if (const auto* diversion = facility.as<fty_event_diversion_callreroute>()) {
        if (!parts_.transfers.reroute(leg, *diversion))
            leg.send_master_facility(fty_event_diversion_callreroute_result{.error = 1});
    } else if (facility.is<fty_event_remote_hold>()) {
        if (is_active && !hears_hold)
            parts_.signals.set(call_signal::hold);
    } else if (facility.is<fty_event_remote_retrieve, fty_event_ct_complete>()) {
        if (is_active && hears_hold)
            parts_.signals.refresh();
    } else if (facility.is<fty_event_name_identification>()) {
        if (parts_.legs.has(&leg, leg_place::waiting)) {
            parts_.handset.report_waiting(leg);
            parts_.waiting.announce_if_oldest(leg);
        }
    } else if (const auto* command = facility.as<fty_event_tarvelonics_remote_control>()) {
        remote_control(leg, *command);
    }
}

// ---- Remote control of the handset

void master_requests::remote_control(radio_master_leg& leg,
                                     const fty_event_tarvelonics_remote_control& command) {
    switch (command.control) {
    case remote_control::connect:
        connect(leg);
        break;
    case remote_control::three_party_on:
        parts_.conference.start();
        break;
    case remote_control::dtmf_digit:
        dial(leg, command.digit);
        break;
    }
}

void master_requests::connect(radio_master_leg& leg) {
    const leg_place place = parts_.legs.place_of(leg);
    const bool is_other = place == leg_place::held || place == leg_place::waiting;
    if (parts_.legs.conference()) {
        if (is_other)
            parts_.conference.end(&leg);
        return;
    }
    if (!is_other && place != leg_place::active)
        return;
    if (radio_master_leg* const active = parts_.legs.active(); is_other && active)
        set_aside(*active);
    if (is_other && leg.state() == master_leg_state::postponed)
        parts_.calls.answer(leg);
    parts_.calls.activate(&leg);
    if (parts_.handset.state() == air_state::ringing)
        parts_.handset.send_facility(
            fty_event_tarvelonics_remote_control{.control = remote_control::connect});
}

void master_requests::set_aside(radio_master_leg& active) {
    if (active.state() == master_leg_state::ringing) {
        parts_.legs.move(active, leg_place::waiting);
        parts_.waiting.add(active);
        parts_.waiting.announce_if_oldest(active);
    } else if (!active.established()) {
        parts_.calls.release(active, cause_ie::of(cause_normal));
    }
}

void master_requests::dial(radio_master_leg& leg, char digit) {
    const std::string_view key(&digit, 1);
    if (leg.state() == master_leg_state::init || leg.state() == master_leg_state::dialing ||
        leg.state() == master_leg_state::disc_in)
        leg.send_to_master(sig_event_info{.cdpn = party_number(party_number::unknown, key)});
    else if (&leg == parts_.legs.active() || !parts_.radio.users.settings().inband_dtmf)
        parts_.keypad.send_digits(leg, {.keypad = octets(byte_view(key))});
}

} // namespace tarv_os

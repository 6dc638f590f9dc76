#include "common/dect/radio/call/radio_call_parts.h"

namespace tarv_os {

leg_switch::leg_switch(radio_call_parts& parts)
    : parts_(parts), resume_(parts.self, [this] { resume(); }) {}

// ---- Beginning and ending

std::unique_ptr<radio_master_leg> leg_switch::make(dectradio_reg_if& registration,
                                                   call_direction direction,
                                                   std::unique_ptr<facility_entity> entity) {
    return parts_.radio.legs.make_master_leg(parts_.self, registration, direction,
                                             parts_.legs.free_number(), std::move(entity));
}

radio_master_leg& leg_switch::call_out(leg_place place) {
    return parts_.legs.add(make(*parts_.registration, call_direction::from_handset), place);
}

sig_event_setup leg_switch::setup_to(const party_number& called, const ucs2_text& name) const {
    constexpr uint8_t made_by_radio = 0x81; // 0x80 would mean that the handset itself calls
    std::string digits = parts_.ipei;
    std::erase_if(digits, [](char c) { return c < '0' || c > '9'; });
    sig_event_setup setup{.cgpn = party_number(made_by_radio, digits),
                          .dest_email = name,
                          .media = parts_.handset.media(channels_command::proposal)};
    setup.set_called(called);
    return setup;
}

void leg_switch::send_out(radio_master_leg& leg, event e, std::vector<event> facilities) {
    parts_.handset.show_sent(&leg, e, facilities.empty() ? event() : facilities.front().clone());
    leg.send_to_master(std::move(e), std::move(facilities));
}

void leg_switch::set_up(radio_master_leg& leg, const sig_event_setup& setup,
                        std::vector<event> facilities) {
    const event facility = facilities.empty() ? event() : facilities.front().clone();
    leg.send_to_master(setup, std::move(facilities));
    parts_.handset.show_sent(&leg, setup, facility);
}

void leg_switch::release(radio_master_leg& leg, const cause_ie& cause) {
    if (parts_.legs.has(&leg, leg_place::released))
        return;
    parts_.legs.move(leg, leg_place::released);
    if (leg.state() != master_leg_state::released)
        leg.send_to_master(sig_event_rel{.cause = cause});
}

// ---- Switching between calls

void leg_switch::hold(radio_master_leg& leg) {
    parts_.handset.update_display(leg, fty_event_remote_hold{});
    leg.remote_hold();
}

void leg_switch::answer(radio_master_leg& leg) {
    leg.send_to_master(sig_event_conn{.media = parts_.handset.media(channels_command::select)});
}

void leg_switch::activate(radio_master_leg* leg) {
    if (!parts_.handset)
        return;
    radio_master_leg* const current = parts_.legs.active();
    if (current && current != leg) {
        hold(*current);
        if (leg)
            parts_.legs.move(*current, leg_place::held);
    }
    if (leg) {
        parts_.legs.move(*leg, leg_place::active);
        if (leg->state() == master_leg_state::waiting) {
            answer(*leg);
            parts_.waiting.announce_soon();
            parts_.handset.report_waiting(*leg);
        }
        parts_.signals.refresh();
        if (leg->state() == master_leg_state::hold) {
            parts_.handset.update_display(*leg, fty_event_remote_retrieve{});
            leg->remote_retrieve(radio_master_leg::when::media_are_back);
        }
        parts_.handset.unpause();
    } else {
        parts_.handset.pause();
    }
    resume_.stop();
}

bool leg_switch::consult() {
    if (parts_.handset.is_clearing() || parts_.handset.only_rings())
        return false;
    std::unique_ptr<radio_master_leg> made =
        make(*parts_.registration, call_direction::from_handset);
    radio_master_leg& leg = parts_.legs.add(std::move(made), leg_place::held);
    activate(&leg);
    set_up(leg, setup_to({}));
    parts_.signals.set(call_signal::off);
    parts_.signals.expect_dial_tone(true);
    return true;
}

void leg_switch::resume_soon() {
    constexpr uint32_t time_to_see_the_result = 150;
    resume_.start(time_to_see_the_result);
}

void leg_switch::resume() {
    if (parts_.legs.media_leg())
        return;
    if (radio_master_leg* const held = parts_.legs.newest(leg_place::held))
        activate(held);
    else
        parts_.handset.to_air(sig_event_rel{});
}

// ---- Postponed calls

// False if the caller has given up: such a call needs no handset, and only waits for its release.
static bool still_calls(const radio_master_leg* leg) {
    return leg->state() < master_leg_state::disc_out;
}

void leg_switch::call_handset() {
    parts_.signals.reset();
    parts_.menu.close();
    parts_.handset.begin(
        parts_.radio.legs.make_air_leg(parts_.self, call_direction::to_handset, {}));
}

void leg_switch::deliver_postponed() {
    std::vector<radio_master_leg*> postponed = parts_.legs.all(leg_place::postponed);
    std::erase_if(postponed, [](const radio_master_leg* leg) { return !still_calls(leg); });
    if (parts_.handset) {
        for (radio_master_leg* leg : postponed) {
            parts_.legs.move(*leg, leg_place::waiting);
            leg->replay_kept();
            parts_.waiting.add(*leg);
        }
    } else if (!postponed.empty() && !parts_.legs.active()) {
        radio_master_leg& first = *postponed.front();
        call_handset();
        parts_.legs.move(first, leg_place::active);
        parts_.clearing.reset();
        first.replay_kept();
        parts_.radio.streams.check_limit();
    }
}

} // namespace tarv_os

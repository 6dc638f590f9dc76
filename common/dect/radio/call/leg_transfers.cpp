#include "common/dect/radio/call/radio_call_parts.h"

namespace tarv_os {

leg_transfers::leg_transfers(radio_call_parts& parts)
    : parts_(parts), confirmation_(parts.self, [this] { alerting_was_confirmed(); }) {}

// ---- By the handset

void leg_transfers::join(radio_master_leg& leg, radio_master_leg& with) {
    if (!leg.transfer().transfer_to(with)) {
        parts_.signals.refuse();
        return;
    }
    parts_.legs.move(leg, leg_place::transferred);
    if (!parts_.legs.has(&with, leg_place::active)) {
        parts_.legs.move(with, leg_place::transferred);
        return;
    }
    if (with.state() == master_leg_state::alerting)
        confirm_alerting(with);
    parts_.legs.move(with, leg_place::transferred);
    parts_.handset.pause();
}

bool leg_transfers::deflect(radio_master_leg& leg, const sig_party& to) {
    const event initiate = fty_event_ct_initiate{.rerouting = to.number, .name = to.name};
    parts_.handset.update_display(leg, initiate);
    if (!leg.transfer().deflect(initiate.clone()))
        return false;
    parts_.legs.move(leg, leg_place::transferred);
    return true;
}

void leg_transfers::confirm_alerting(const radio_master_leg& leg) {
    constexpr uint32_t time_to_see_it = 250;
    parts_.signals.set(call_signal::confirm);
    parts_.handset.show_signal(&leg, call_signal::confirm);
    confirmation_.start(time_to_see_it);
}

void leg_transfers::alerting_was_confirmed() {
    if (parts_.legs.any({leg_place::active, leg_place::held}) || parts_.menu.awaits_digit() ||
        parts_.clearing.is_running() || parts_.menu.is_open() || !parts_.handset)
        return;
    event rel = sig_event_rel{.cause = cause_ie::of(cause_normal)};
    std::vector<event> none;
    if (const radio_master_leg* const transferred = parts_.legs.newest(leg_place::transferred))
        parts_.handset.show_event(transferred, rel, none);
    parts_.handset.to_air(std::move(rel));
}

// True if a transferred call rings while the handset hears no call.
bool leg_transfers::is_ringing_after_transfer(const radio_master_leg& leg) const {
    return !parts_.legs.media_leg() && parts_.legs.has(&leg, leg_place::transferred) &&
           leg.step() == transfer_step::target_asked;
}

// ---- The handset hangs up

static sig_party called_party(const radio_master_leg& leg) {
    return {leg.remote().number, leg.remote().h323};
}

bool leg_transfers::join_at_hang_up(radio_master_leg& held) {
    if (parts_.legs.conference()) {
        radio_master_leg* const earlier = parts_.legs.before_newest(leg_place::held);
        if (!earlier || !earlier->established() || !earlier->transfer().transfer_to(held))
            return false;
        parts_.legs.move(*earlier, leg_place::transferred);
        parts_.legs.move(held, leg_place::transferred);
        return true;
    }
    radio_master_leg* const active = parts_.legs.active();
    if (!active)
        return false;
    const bool has_number = active->remote().number.digit_count();
    switch (active->state()) {
    case master_leg_state::proceeding:
    case master_leg_state::alerting:
    case master_leg_state::connected:
    case master_leg_state::hold:
        if (!held.transfer().transfer_to(*active))
            return false;
        parts_.legs.move(*active, leg_place::transferred);
        parts_.legs.move(held, leg_place::transferred);
        return true;
    case master_leg_state::init:
    case master_leg_state::dialing:
        return has_number && deflect(held, called_party(*active));
    case master_leg_state::disc_in: // the party is busy, or has gone before it answered
        return has_number && active->direction() == call_direction::from_handset &&
               !active->was_connected() && deflect(held, {active->remote().number, {}});
    case master_leg_state::postponed:
    case master_leg_state::paging:
    case master_leg_state::proceeding_here:
    case master_leg_state::ringing:
    case master_leg_state::waiting:
    case master_leg_state::disc_out:
    case master_leg_state::released:
        break;
    }
    return false;
}

bool leg_transfers::hang_up(const sig_event_disc& disc) {
    radio_master_leg* const held = parts_.legs.newest(leg_place::held);
    const bool joined = !parts_.radio.users.settings().disc_no_ct && held && held->established() &&
                        join_at_hang_up(*held);
    if (radio_master_leg* const active = parts_.legs.active();
        active && active->state() < master_leg_state::disc_out)
        active->send_to_master(sig_event_disc{.cause = disc.cause});
    for (radio_master_leg* const leg : parts_.legs.from_newest(leg_place::held))
        parts_.calls.release(*leg, disc.cause);
    return joined;
}

// ---- By a master

// Creates a call that replaces the call of this leg. Null if the leg can't be transferred now.
radio_master_leg* leg_transfers::open_replacement(radio_master_leg& leg, const sig_party& called,
                                                  event why) {
    const leg_place place = parts_.legs.place_of(leg);
    if (leg.step() != transfer_step::none ||
        (place != leg_place::active && place != leg_place::held))
        return nullptr;
    radio_master_leg& target = parts_.legs.add_beside(
        parts_.calls.make(*parts_.registration, call_direction::from_handset), leg);
    parts_.legs.move(leg, leg_place::transferred);
    std::vector<event> facilities;
    facilities.push_back(std::move(why));
    parts_.calls.set_up(target, parts_.calls.setup_to(called.number, called.name),
                        std::move(facilities));
    if (place == leg_place::active)
        parts_.handset.unpause();
    target.transfer().complete_for(leg);
    return &target;
}

bool leg_transfers::initiate(radio_master_leg& leg, const fty_event_ct_initiate& initiate) {
    const sig_party party = called_party(leg);
    radio_master_leg* const target = open_replacement(
        leg, {initiate.rerouting, initiate.name},
        fty_event_ct_setup{.id = initiate.id, .transferring = party.number, .name = party.name});
    if (target)
        leg.transfer().expect_initiate(*target);
    return target;
}

bool leg_transfers::reroute(radio_master_leg& leg, const fty_event_diversion_callreroute& reroute) {
    radio_master_leg* const target =
        open_replacement(leg, {reroute.called.number, reroute.called.name},
                         fty_event_diverting_leg2{.counter = static_cast<uint16_t>(reroute.counter),
                                                  .reason = reroute.reason,
                                                  .original_reason = reroute.reason,
                                                  .diverting = reroute.last_rerouting,
                                                  .original_called = reroute.original_called});
    if (target)
        leg.transfer().expect_reroute(*target);
    return target;
}

// ---- Reports of the legs

void leg_transfers::finished(radio_master_leg& leg, radio_master_leg* partner, uint32_t error) {
    constexpr uint32_t no_sound = 183;
    const bool partner_is_transferred = parts_.legs.has(partner, leg_place::transferred);
    const bool is_over = parts_.handset.is_clearing();
    if (!error && !is_over && !parts_.legs.active())
        parts_.signals.confirm();
    if (!error || is_over) {
        parts_.calls.release(leg);
        if (partner_is_transferred)
            parts_.calls.release(*partner);
        return;
    }
    if (partner_is_transferred && partner->established())
        parts_.legs.move(*partner, leg_place::held);
    else if (partner_is_transferred)
        parts_.calls.release(*partner);
    if (!parts_.legs.has(&leg, leg_place::released))
        put_back(leg);
    if (error != no_sound)
        parts_.signals.refuse();
}

void leg_transfers::put_back(radio_master_leg& leg) {
    if (leg.state() == master_leg_state::waiting) {
        parts_.legs.move(leg, leg_place::waiting);
        parts_.waiting.announce_if_oldest(leg);
    } else if (parts_.legs.media_leg()) {
        parts_.legs.move(leg, leg_place::held);
    } else {
        parts_.calls.activate(&leg);
    }
}

static void invite(radio_master_leg& leg, const radio_master_leg& unit) {
    leg.open_conference_leg(unit.remote().number);
}

void leg_transfers::placed(radio_master_leg& leg, radio_master_leg* partner) {
    if (parts_.legs.has(partner) && partner->media().is_held())
        partner->media().local_hold();
    if (const radio_master_leg* const unit = parts_.legs.conference();
        unit && !parts_.legs.active() && leg.established())
        invite(leg, *unit);
    parts_.signals.refresh();
}

void leg_transfers::restore(radio_master_leg& leg, radio_master_leg& partner) {
    constexpr uint32_t moment = 100;
    const leg_place place = parts_.legs.place_of(leg);
    if (!parts_.handset) {
        parts_.calls.release(partner, cause_ie::of(cause_normal));
        return;
    }
    if (place == leg_place::active || place == leg_place::held)
        parts_.legs.move_beside(partner, leg);
    else
        parts_.legs.move_behind_all(partner, leg_place::held);
    if (const radio_master_leg* const unit = parts_.legs.conference()) {
        invite(partner, *unit);
    } else if (place != leg_place::active) {
        partner.remote_hold();
    } else {
        parts_.signals.set(call_signal::busy, moment);
        parts_.handset.unpause();
    }
}

void leg_transfers::not_placed(radio_master_leg& leg, radio_master_leg* partner) {
    if (parts_.legs.has(partner, leg_place::transferred))
        restore(leg, *partner);
    parts_.calls.release(leg);
}

} // namespace tarv_os

// Events from the handset and from the masters.
#include "common/dect/radio/call/radio_call_parts.h"

namespace tarv_os {

// ---- From the handset

void dectradio_call::from_air(event e, std::vector<event> facilities) {
    if (auto* const setup = e.as<sig_event_setup>()) {
        on_setup(*setup, facilities);
    } else if (auto* const info = e.as<sig_event_info>()) {
        on_info(*info);
    } else if (const auto* const disc = e.as<sig_event_disc>()) {
        on_disc(*disc);
    } else if (const auto* const rel = e.as<sig_event_rel>()) {
        on_rel(*rel);
    } else if (!e.is<sig_event_facility>()) {
        if (e.is<sig_event_conn>() && parts_->legs.any({leg_place::waiting}))
            parts_->waiting.announce_soon();
        const bool answers = e.is<sig_event_alert, sig_event_conn>();
        if (answers)
            parts_->calls.deliver_postponed();
        // A master may have replaced the offered call by an outgoing one, which takes no answer.
        const radio_master_leg* const active = parts_->legs.active();
        if (!answers || !active || active->direction() == call_direction::to_handset)
            to_active(std::move(e), std::move(facilities));
    }
}

void dectradio_call::to_active(event e, std::vector<event> facilities) {
    if (radio_master_leg* const active = parts_->legs.active())
        parts_->calls.send_out(*active, std::move(e), std::move(facilities));
}

void dectradio_call::on_setup(sig_event_setup& setup, std::vector<event>& facilities) {
    setup.clear_addresses();
    parts_->signals.expect_dial_tone(!setup.cdpn.digit_count());
    if (parts_->dials_anonymously) {
        parts_->anonymous.begin(std::move(setup), std::move(facilities));
        return;
    }
    if (const radio_master_leg* const active = parts_->legs.active())
        parts_->legs.move(*active, leg_place::held);
    radio_master_leg& leg = parts_->calls.call_out(leg_place::active);
    parts_->calls.send_out(leg, std::move(setup), std::move(facilities));
}

void dectradio_call::on_info(sig_event_info& info) {
    const bool is_dialled = parts_->keypad.handle(info);
    if (is_dialled)
        parts_->signals.digit_dialled();
    if (is_dialled && parts_->legs.active())
        to_active(std::move(info), {});
    else
        parts_->anonymous.dial(info);
}

// Returns true if nothing else would end the handset's call after its user has hung up. Usually the
// master's answer does.
static bool ends_at_hang_up(const radio_call_parts& parts) {
    const leg_set& legs = parts.legs;
    // With feature codes, a disconnected call stays until the user has hung up.
    if (const radio_master_leg* const active = legs.active())
        return active->state() == master_leg_state::disc_in;
    // The end of a held call also ends the handset's call, unless another caller waits.
    const bool ends_with_held_call =
        legs.any({leg_place::released}) && !legs.any({leg_place::waiting});
    return !ends_with_held_call && !parts.clearing.will_release_handset();
}

void dectradio_call::on_disc(const sig_event_disc& disc) {
    parts_->menu.close();
    const bool calls_go_on = parts_->transfers.hang_up(disc);
    parts_->anonymous.stop();
    if (calls_go_on)
        parts_->handset.to_air(sig_event_disc{});
    if (radio_master_leg* const unit = parts_->legs.conference())
        parts_->calls.release(*unit, cause_ie::of(cause_normal));

    if (!calls_go_on && ends_at_hang_up(*parts_))
        parts_->handset.to_air(sig_event_rel{});
}

void dectradio_call::on_rel(const sig_event_rel& rel) {
    const cause_ie normal = cause_ie::of(cause_normal);
    leg_set& legs = parts_->legs;
    parts_->handset.end();
    parts_->clearing.stop();
    parts_->menu.close();
    parts_->anonymous.give_up();
    for (radio_master_leg* const leg : legs.from_newest(leg_place::held))
        parts_->calls.release(*leg, rel.cause);
    if (radio_master_leg* const unit = legs.conference())
        parts_->calls.release(*unit, normal);
    if (radio_master_leg* const active = legs.active())
        parts_->calls.release(*active, rel.cause);
    if (radio_master_leg* const waiting = legs.oldest(leg_place::waiting))
        parts_->calls.release(*waiting, cause_ie::of(cause_answered_elsewhere));
    for (radio_master_leg* const leg : legs.all(leg_place::transferred))
        if (leg->state() == master_leg_state::disc_in) // the handset had to release this call
            parts_->calls.release(*leg, normal);
    parts_->calls.deliver_postponed();
    end_check();
}

// ---- From a master

void dectradio_call::from_master(radio_master_leg& leg, event e, std::vector<event> facilities) {
    if (!parts_->legs.has(&leg))
        return;
    parts_->requests.handle(leg, facilities);
    bool for_handset =
        parts_->legs.has(&leg, leg_place::active) || parts_->legs.has(&leg, leg_place::conference);
    if (auto* const disc = e.as<sig_event_disc>())
        for_handset = parts_->clearing.disconnected(leg, *disc);
    else if (auto* const rel = e.as<sig_event_rel>())
        for_handset = parts_->clearing.released(leg, *rel);
    else
        follow(leg, e);
    parts_->handset.show_event(&leg, e, facilities);
    if (for_handset && !e.is<sig_event_info, sig_event_facility>())
        parts_->handset.to_air(std::move(e), std::move(facilities));
    end_check();
}

void dectradio_call::follow(radio_master_leg& leg, event& e) {
    signal_control& signals = parts_->signals;
    const bool is_active = parts_->legs.has(&leg, leg_place::active);
    if (auto* const setup = e.as<sig_event_setup>()) {
        setup->clear_addresses();
        if (is_active)
            parts_->handset.show_state(&leg);
        else
            parts_->waiting.announce_if_oldest(leg);
    } else if (auto* const conn = e.as<sig_event_conn>()) {
        follow_conn(leg, *conn);
    } else if (e.is<sig_event_alert>() && parts_->transfers.is_ringing_after_transfer(leg)) {
        parts_->transfers.confirm_alerting(leg);
    } else if (!is_active) {
        return;
    } else if (const auto* const ack = e.as<sig_event_setup_ack>()) {
        if (signals.dial_tone_is_due())
            signals.set(ack->signal.empty() ? uint8_t(call_signal::dial) : ack->signal.view()[0]);
        signals.expect_dial_tone(false);
    } else if (const auto* const info = e.as<sig_event_info>()) {
        if (!info->signal.empty())
            signals.set(info->signal.view()[0]);
    } else if (e.is<sig_event_call_proc>()) {
        signals.set(call_signal::off);
    } else if (e.is<sig_event_alert>()) {
        signals.set(call_signal::ringback);
    }
}

void dectradio_call::follow_conn(radio_master_leg& leg, sig_event_conn& conn) {
    if (parts_->legs.has(&leg, leg_place::conference)) {
        parts_->conference.connected(leg, conn);
        parts_->signals.refresh();
    } else if (parts_->legs.has(&leg, leg_place::active)) {
        parts_->menu.end_recall();
        parts_->signals.refresh();
    } else if (!parts_->legs.conference() && leg.step() == transfer_step::none) {
        leg.remote_hold();
    }
}

void dectradio_call::leg_joined(radio_master_leg& leg, radio_master_leg* partner, outcome result) {
    if (!parts_->legs.has(&leg))
        return;
    if (result == outcome::done)
        parts_->transfers.placed(leg, partner);
    else
        parts_->transfers.not_placed(leg, partner);
    end_check();
}

void dectradio_call::transfer_result(radio_master_leg& leg, radio_master_leg* partner,
                                     uint32_t error) {
    if (parts_->legs.has(&leg))
        parts_->transfers.finished(leg, partner, error);
    end_check();
}

void dectradio_call::conference_leg_ended(radio_master_leg& leg) {
    if (parts_->legs.has(&leg))
        parts_->conference.member_lost_unit(leg);
}

} // namespace tarv_os

#include "common/dect/radio/call/radio_call_parts.h"

namespace tarv_os {

call_clearing::call_clearing(radio_call_parts& parts)
    : parts_(parts), timer_(parts.self, [this] {
          is_started_ = false;
          parts_.handset.to_air(sig_event_rel{});
      }) {}

void call_clearing::release_in(uint32_t ticks) {
    delay_ = ticks;
    is_started_ = true;
    timer_.start(ticks);
}

void call_clearing::stop() {
    is_started_ = false;
    timer_.stop();
}

void call_clearing::reset() {
    delay_ = 0;
    stop();
}

void call_clearing::shorten_busy_tone() {
    constexpr uint32_t longest = 200;
    if (timer_.running() && !parts_.radio.users.settings().short_busy_tone &&
        parts_.legs.count(leg_place::waiting) <= 1 && delay_ > longest)
        release_in(longest);
}

clearing_situation call_clearing::situation(const radio_master_leg& leg) const {
    return {.handset_was_called = parts_.handset.is_called(),
            .handset_was_connected = parts_.handset.was_connected(),
            .handset_has_media = parts_.handset.has_media(),
            .handset_hung_up = parts_.handset.state() == air_state::disc_received,
            .master_was_connected = leg.was_connected(),
            .other_calls_wait = parts_.legs.any({leg_place::waiting}),
            .short_busy_tone = parts_.radio.users.settings().short_busy_tone};
}

bool call_clearing::completes_transfer(const radio_master_leg& leg, const cause_ie& cause) const {
    return !parts_.legs.active() && leg.step() == transfer_step::initiated && is_plain_end(cause);
}

// ---- SIG_DISC

bool call_clearing::disconnected(radio_master_leg& leg, sig_event_disc& disc) {
    const leg_place place = parts_.legs.place_of(leg);
    if (place == leg_place::conference) {
        parts_.conference.end(parts_.legs.active());
        return false;
    }
    const bool ends_handsets_call = place == leg_place::active
                                        ? active_disconnected(leg, disc)
                                        : other_disconnected(leg, place, disc);
    if (!ends_handsets_call)
        return false;
    const bool has_announcement = disc.in_band_info && !parts_.handset.was_connected();
    if (!has_announcement)
        release_in(release_delay(disc, situation(leg)));
    disc.in_band_info = true;
    parts_.handset.show_state(&leg);
    return true;
}

bool call_clearing::active_disconnected(radio_master_leg& leg, const sig_event_disc& disc) {
    parts_.signals.set(signal_after(disc));
    // Another caller can only ring after this call has ended. A call that the handset has placed
    // may still play a tone or an announcement.
    const bool makes_way =
        leg.direction() == call_direction::to_handset && parts_.legs.any({leg_place::waiting});
    if (!parts_.handset || leg.was_connected() || makes_way)
        leg.send_to_master(sig_event_disc{});
    return parts_.handset &&
           !parts_.legs.any({leg_place::held, leg_place::waiting, leg_place::transferred});
}

bool call_clearing::other_disconnected(radio_master_leg& leg, leg_place place,
                                       sig_event_disc& disc) {
    if (place == leg_place::released)
        return false;
    if (place == leg_place::held)
        parts_.menu.held_leg_ended(leg);
    if (place == leg_place::waiting)
        parts_.waiting.ended(leg);
    if (place == leg_place::transferred && completes_transfer(leg, disc.cause)) {
        disc.cause = cause_ie::of(cause_normal);
        disc.signal = {call_signal::confirm};
        parts_.signals.confirm();
        if (!parts_.legs.conference())
            parts_.handset.show_state(&leg);
    }

    // The end of the last call that the handset knows of also ends the handset's call.
    const radio_master_leg* const active = parts_.legs.active();
    const size_t known = parts_.legs.count(leg_place::waiting) +
                         parts_.legs.count(leg_place::held) +
                         parts_.legs.count(leg_place::transferred);
    const bool is_last = known == 1 && place != leg_place::postponed;
    const bool talks = active && active->state() != master_leg_state::disc_in;
    if (parts_.handset && is_last && !talks && !timer_.running())
        return true;
    if (active)
        parts_.calls.release(leg, disc.cause);
    else
        leg.send_to_master(sig_event_disc{});
    return false;
}

// ---- SIG_REL

void call_clearing::remove(radio_master_leg& leg) {
    leg.leave_call(parts_.legs.remove(leg));
}

bool call_clearing::released(radio_master_leg& leg, sig_event_rel& rel) {
    const leg_place place = parts_.legs.place_of(leg);
    bool ends_call = false;
    if (place == leg_place::conference) {
        parts_.conference.end(parts_.legs.active());
        remove(leg);
    } else if (place == leg_place::active) {
        remove(leg);
        active_released(leg, rel);
    } else {
        ends_call = other_released(leg, place, rel);
    }

    constexpr uint32_t until_handset_clears = 50;
    const bool alone = !parts_.legs.any(
        {leg_place::active, leg_place::waiting, leg_place::held, leg_place::transferred});
    if (!ends_call && parts_.handset && alone && !timer_.running() && !parts_.calls.resumes())
        release_in(until_handset_clears);
    return ends_call;
}

void call_clearing::active_released(const radio_master_leg& leg, const sig_event_rel& rel) {
    const clearing_situation now = situation(leg);
    const uint8_t present = parts_.signals.current();
    const bool timed = is_end_signal(present) && parts_.signals.is_timed();
    if (const auto signal = signal_after(rel, {present, timed}, now))
        parts_.signals.set(*signal);
    if (!parts_.handset || parts_.legs.any({leg_place::held, leg_place::transferred}) ||
        (!now.handset_was_called && timer_.running()))
        return;
    if (parts_.radio.users.settings().kp)
        parts_.handset.to_air(sig_event_disc{.cause = rel.cause, .in_band_info = true});
    release_in(release_delay(rel, now));
}

bool call_clearing::other_released(radio_master_leg& leg, leg_place place, sig_event_rel& rel) {
    if (place == leg_place::held)
        parts_.menu.held_leg_ended(leg);
    if (place == leg_place::waiting)
        parts_.waiting.ended(leg);
    if ((place == leg_place::transferred || place == leg_place::released) &&
        completes_transfer(leg, rel.cause)) {
        rel.cause = cause_ie::of(cause_normal);
        parts_.signals.confirm();
    }
    remove(leg);
    if (parts_.legs.conference() &&
        parts_.legs.count(leg_place::held) + parts_.legs.count(leg_place::active) < 2)
        parts_.conference.end(parts_.conference.last_member());
    return parts_.handset &&
           !parts_.legs.any(
               {leg_place::active, leg_place::waiting, leg_place::held, leg_place::transferred}) &&
           !timer_.running();
}

} // namespace tarv_os

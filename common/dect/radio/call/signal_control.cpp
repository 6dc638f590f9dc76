#include "common/dect/radio/call/radio_call_parts.h"

namespace tarv_os {

signal_control::signal_control(radio_call_parts& parts)
    : parts_(parts), timer_(parts.self, [this] {
          timed_ = false;
          refresh();
      }) {}

// A tone is over when it reaches a pause without end.
static bool is_finite(const ph_event_tone_on& tone) {
    for (size_t pause = 1; pause < tone.cadence.size(); pause += 2)
        if (tone.cadence[pause] == ph_event_tone_on::without_end)
            return true;
    return false;
}

static bool replaces_speech(const ph_event_tone_on& tone) {
    constexpr uint16_t beside_speech = 0x4000;
    return !(tone.tone & beside_speech) && !tone.flag;
}

void signal_control::set(uint8_t signal, uint32_t ticks) {
    const event tone = parts_.radio.tone_for_signal(signal);
    const auto* const sound = tone.as<ph_event_tone_on>();
    if (const radio_master_leg* leg = parts_.legs.media_leg())
        parts_.handset.show_signal(leg, signal);
    if (signal != signal_) {
        signal_ = signal;
        parts_.handset.play(signal);
        if (sound && is_finite(*sound))
            signal_ = call_signal::off;
    }
    if (radio_master_leg* const leg = parts_.legs.media_leg())
        sound&& replaces_speech(*sound) ? leg->media().local_hold() : leg->media().local_retrieve();
    timed_ = ticks;
    if (ticks)
        timer_.start(ticks);
    else
        timer_.stop();
}

void signal_control::refresh() {
    if (timer_.running())
        return;
    const radio_master_leg* const active = parts_.legs.active();
    const auto active_is = [&](master_leg_state state) {
        return active && active->state() == state;
    };
    const radio_master_leg* const waiting = parts_.waiting.next();
    if (waiting && !active_is(master_leg_state::proceeding) &&
        !active_is(master_leg_state::alerting)) {
        if (parts_.handset.state() == air_state::connected) {
            parts_.handset.show_notice(*waiting);
            set(call_signal::call_waiting);
        }
        if (active_is(master_leg_state::init))
            parts_.handset.show_state(parts_.legs.media_leg());
        return;
    }
    parts_.handset.show_state(parts_.legs.media_leg());
    set(active_is(master_leg_state::alerting) ? call_signal::ringback : call_signal::off);
}

void signal_control::confirm() {
    constexpr uint32_t moment = 60;
    set(call_signal::confirm, parts_.legs.media_leg() ? moment : 0);
}

void signal_control::refuse() {
    constexpr uint32_t moment = 80;
    set(call_signal::reorder, moment);
}

void signal_control::reset() {
    signal_ = call_signal::off;
    dial_tone_is_due_ = false;
    if (std::exchange(timed_, false))
        timer_.stop();
}

void signal_control::digit_dialled() {
    if (signal_ == call_signal::dial || signal_ == call_signal::special_dial)
        set(call_signal::off);
    dial_tone_is_due_ = false;
}

} // namespace tarv_os

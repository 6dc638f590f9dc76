#include "common/dect/radio/call/clearing_rules.h"

#include "common/dect/radio/call/signal_control.h"

namespace tarv_os {

static uint32_t busy_tone_time(const clearing_situation& situation) {
    return situation.short_busy_tone ? 40 : 200;
}

static uint8_t tone_for(const cause_ie& cause) {
    return cause.is(cause_normal) || cause.is(cause_user_busy) ? call_signal::busy
                                                               : call_signal::reorder;
}

bool is_plain_end(const cause_ie& cause) {
    return cause.is(cause_normal) || cause.is(cause_answered_elsewhere);
}

uint8_t signal_after(const sig_event_disc& disc) {
    if (disc.in_band_info)
        return call_signal::off;
    return disc.signal.empty() ? tone_for(disc.cause) : disc.signal.view()[0];
}

uint32_t release_delay(const sig_event_disc& disc, const clearing_situation& situation) {
    const auto carries = [&](uint8_t signal) {
        return !disc.signal.empty() && disc.signal.view()[0] == signal;
    };
    if (carries(call_signal::confirm) && is_plain_end(disc.cause))
        return 250;
    if (disc.cause.is(cause_answered_elsewhere))
        return 1;
    if (carries(call_signal::reorder) && disc.cause.is(cause_normal))
        return 500;
    return situation.handset_was_connected ? busy_tone_time(situation) : 1500;
}

bool is_end_signal(uint8_t signal) {
    return signal == call_signal::busy || signal == call_signal::reorder;
}

std::optional<uint8_t> signal_after(const sig_event_rel& rel, present_signal present,
                                    const clearing_situation& situation) {
    if (!is_end_signal(present.signal) || present.timed)
        return tone_for(rel.cause);
    if (present.signal == call_signal::busy && !situation.master_was_connected)
        return call_signal::reorder;
    return {};
}

uint32_t release_delay(const sig_event_rel& rel, const clearing_situation& situation) {
    const bool never_answered = situation.handset_was_called && !situation.handset_was_connected;
    const bool nobody_listens = !situation.handset_has_media || situation.handset_hung_up;
    const bool at_once = situation.other_calls_wait || nobody_listens || never_answered ||
                         rel.cause.is(cause_answered_elsewhere);
    return at_once ? 1 : busy_tone_time(situation);
}

} // namespace tarv_os

// Which tone the handset gets after the other side has hung up, and for how long.
#pragma once

#include "common/voip/sig_event.h"

namespace tarv_os {

struct clearing_situation {
    bool handset_was_called = false; // false: the handset made the call
    bool handset_was_connected = false;
    bool handset_has_media = false;
    bool handset_hung_up = false; // the handset has hung up before the other side
    bool master_was_connected = false;
    bool other_calls_wait = false;
    bool short_busy_tone = false; // the system's setting
};

// The call ended normally or was answered elsewhere.
bool is_plain_end(const cause_ie& cause);

// After SIG_DISC: the signal for the handset, and the ticks until it is released.
uint8_t signal_after(const sig_event_disc& disc);
uint32_t release_delay(const sig_event_disc& disc, const clearing_situation& situation);

bool is_end_signal(uint8_t signal); // the handset has heard that the call is over

// The signal that the handset hears now.
struct present_signal {
    uint8_t signal;
    bool timed;
};
// After SIG_REL of the handset's current call: the next signal, or none to keep the present one.
std::optional<uint8_t> signal_after(const sig_event_rel& rel, present_signal present,
                                    const clearing_situation& situation);
uint32_t release_delay(const sig_event_rel& rel, const clearing_situation& situation);

} // namespace tarv_os

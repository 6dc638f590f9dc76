// What a handset hears when the other side has hung up, and for how long.
#pragma once

#include "common/voip/sig_event.h"

namespace tarv_os {

struct clearing_situation {
    bool handset_was_called = false; // rather than having called
    bool handset_was_connected = false;
    bool handset_has_media = false;
    bool handset_hung_up = false; // first
    bool master_was_connected = false;
    bool other_calls_wait = false;
    bool short_busy_tone = false; // the system's setting
};

// The call has ended as it should, or the handset was not the one that was wanted.
bool is_plain_end(const cause_ie& cause);

// SIG_DISC: the signal for the handset, and the ticks until it is released.
uint8_t signal_after(const sig_event_disc& disc);
uint32_t release_delay(const sig_event_disc& disc, const clearing_situation& situation);

// SIG_REL of the handset's current call; no signal leaves what it hears.
struct heard_signal {
    uint8_t signal;
    bool timed;
};
std::optional<uint8_t> signal_after(const sig_event_rel& rel, heard_signal heard,
                                    const clearing_situation& situation);
uint32_t release_delay(const sig_event_rel& rel, const clearing_situation& situation);

} // namespace tarv_os

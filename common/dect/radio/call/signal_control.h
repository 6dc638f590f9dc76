// Tones that the handset hears in addition to its call or instead of it.
#pragma once

#include "common/os/callback_timer.h"
#include "common/voip/call_signal.h"

namespace tarv_os {

struct radio_call_parts;

class signal_control {
public:
    explicit signal_control(radio_call_parts& parts);

    uint8_t current() const { return signal_; }
    bool is_timed() { return timer_.running(); }

    void set(uint8_t signal, uint32_t ticks = 0); // 0: until another signal is set
    void refresh(); // sets the signal by the state of the calls, unless a timed signal is active
    // A service was accepted or refused. confirm() is short if there is a call to return to.
    void confirm();
    void refuse();

    // The handset hears the master's dial tone until it has dialled.
    void expect_dial_tone(bool expected) { dial_tone_is_due_ = expected; }
    bool dial_tone_is_due() const { return dial_tone_is_due_; }
    void digit_dialled();

    void reset(); // call for a handset that doesn't hear any signal yet

private:
    radio_call_parts& parts_;
    uint8_t signal_ = call_signal::off;
    bool dial_tone_is_due_ = false;
    bool timed_ = false; // replaces timer_.running(), since scripts see each query of a timer
    callback_timer timer_;
};

} // namespace tarv_os

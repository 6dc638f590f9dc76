// What the handset hears beside or instead of its call.
#pragma once

#include "common/os/part_timer.h"

namespace tarv_os {

struct radio_call_parts;

// Values of the information element Signal.
namespace handset_signal {
enum : uint8_t {
    dial_tone = 0x00,
    ringback = 0x01,
    busy = 0x04, // also: this doesn't go now
    confirmed = 0x05,
    call_waits = 0x07,
    on_hold = 0x09, // by the remote party
    failed = 0x0c,
    prompt = 0x0d, // for digits
    off = 0x3f
};
}

class signal_control {
public:
    explicit signal_control(radio_call_parts& parts);

    uint8_t current() const { return signal_; }
    bool is_timed() { return timer_.running(); }

    void set(uint8_t signal, uint32_t ticks = 0); // 0: until something else is set
    void refresh(); // what the calls are like, unless a signal still has its time
    // Of a service: it is under way, for a moment if there is a call to go back to; or it failed.
    void confirm();
    void refuse();

    // The master's dial tone is heard until the handset has dialled.
    void expect_dial_tone(bool expected) { dial_tone_is_due_ = expected; }
    bool dial_tone_is_due() const { return dial_tone_is_due_; }
    void digit_dialled();

    void begin_anew(); // with a handset that hears nothing yet

private:
    radio_call_parts& parts_;
    uint8_t signal_ = handset_signal::off;
    bool dial_tone_is_due_ = false;
    part_timer timer_;
};

} // namespace tarv_os

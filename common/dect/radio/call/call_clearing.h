// The masters hang up.
#pragma once

#include "common/dect/radio/call/clearing_rules.h"
#include "common/dect/radio/call/leg_set.h"
#include "common/os/part_timer.h"

namespace tarv_os {

struct radio_call_parts;

class call_clearing {
public:
    explicit call_clearing(radio_call_parts& parts);

    // True when the handset's call ends with it, and the handset gets the event.
    bool disconnected(radio_master_leg& leg, sig_event_disc& disc);
    bool released(radio_master_leg& leg, sig_event_rel& rel); // which has left the call then

    // The handset hears the tone only as long as nobody waits for it.
    void somebody_waits();
    void begin_anew(); // with another call for the handset
    void stop() { timer_.stop(); }
    bool is_running() { return timer_.running(); }

private:
    bool active_disconnected(radio_master_leg& leg, const sig_event_disc& disc);
    bool other_disconnected(radio_master_leg& leg, leg_place place, sig_event_disc& disc);
    void remove(radio_master_leg& leg);
    void active_released(const radio_master_leg& leg, const sig_event_rel& rel);
    bool other_released(radio_master_leg& leg, leg_place place, sig_event_rel& rel);
    bool completes_transfer(const radio_master_leg& leg, const cause_ie& cause) const;
    clearing_situation situation(const radio_master_leg& leg) const;
    void release_in(uint32_t ticks);

    radio_call_parts& parts_;
    uint32_t delay_ = 0; // with which the timer was started last
    part_timer timer_;
};

} // namespace tarv_os

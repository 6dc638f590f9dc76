// Handles calls that a master disconnects or releases.
#pragma once

#include "common/dect/radio/call/clearing_rules.h"
#include "common/dect/radio/call/leg_set.h"
#include "common/os/callback_timer.h"

namespace tarv_os {

struct radio_call_parts;

class call_clearing {
public:
    explicit call_clearing(radio_call_parts& parts);

    // Return true if the event also ends the handset's call. The caller then sends the event to the
    // handset.
    bool disconnected(radio_master_leg& leg, sig_event_disc& disc);
    bool released(radio_master_leg& leg, sig_event_rel& rel); // also removes the leg

    void shorten_busy_tone(); // call this when another call is waiting
    void reset();             // call this before the handset gets another call
    void stop();
    bool is_running() { return timer_.running(); } // scripts see each query of this timer
    // True while the timer runs. Scripts don't see this query.
    bool will_release_handset() const { return is_started_; }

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
    uint32_t delay_ = 0; // duration of the timer's last start
    bool is_started_ = false;
    callback_timer timer_;
};

} // namespace tarv_os

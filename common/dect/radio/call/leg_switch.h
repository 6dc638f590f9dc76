// Between which calls the handset changes, and how they begin and end.
#pragma once

#include "common/dect/radio/call/leg_set.h"
#include "common/os/part_timer.h"

namespace tarv_os {

struct radio_call_parts;

class leg_switch {
public:
    explicit leg_switch(radio_call_parts& parts);

    // A leg that is new, and has no place yet.
    std::unique_ptr<radio_master_leg> make(dectradio_reg_if& registration, call_direction direction,
                                           std::unique_ptr<facility_entity> entity = {});
    radio_master_leg& call_out(leg_place place); // at the registration of the handset's calls
    sig_event_setup setup_to(const party_number& called, const ucs2_text& name = {}) const;

    // An event of the handset, or one that the radio makes for it.
    void send_out(radio_master_leg& leg, event e, std::vector<event> facilities = {});
    void release(radio_master_leg& leg, const cause_ie& cause = {});

    // From now on the handset speaks there; its current call is held. Null: with nobody. Nothing
    // happens without the handset.
    void activate(radio_master_leg* leg);
    void answer(radio_master_leg& leg);
    void hold(radio_master_leg& leg);
    // The handset gets a new call, into which it can dial. False when it can't have one.
    bool consult();

    void call_handset();
    void take_postponed(); // which now reach the handset

    // The handset has given a call away, and goes back to one that it holds.
    void resume_soon();
    bool resumes() { return resume_.running(); }

private:
    void resume();

    radio_call_parts& parts_;
    part_timer resume_;
};

} // namespace tarv_os

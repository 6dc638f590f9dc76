// Begins and ends the handset's calls, and switches between them.
#pragma once

#include "common/dect/radio/call/leg_set.h"
#include "common/os/callback_timer.h"

namespace tarv_os {

struct radio_call_parts;

class leg_switch {
public:
    explicit leg_switch(radio_call_parts& parts);

    // Creates a leg, which isn't in the leg set yet.
    std::unique_ptr<radio_master_leg> make(dectradio_reg_if& registration, call_direction direction,
                                           std::unique_ptr<facility_entity> entity = {});
    // Starts a call over the registration for the handset's calls.
    radio_master_leg& call_out(leg_place place);
    sig_event_setup setup_to(const party_number& called, const ucs2_text& name = {}) const;

    // Sends the master an event from the handset, or one that the radio creates on the handset's
    // behalf.
    void send_out(radio_master_leg& leg, event e, std::vector<event> facilities);
    // Makes a call that the handset hasn't dialled. Its display shows the call afterwards.
    void set_up(radio_master_leg& leg, const sig_event_setup& setup,
                std::vector<event> facilities = {});
    void release(radio_master_leg& leg, const cause_ie& cause = {});

    // Connects the handset with this leg, and holds its current call. With null, only holds the
    // current call. Does nothing if the handset has no call over the air.
    void activate(radio_master_leg* leg);
    void answer(radio_master_leg& leg);
    void hold(radio_master_leg& leg);
    // Gives the handset a new call for dialling. False if that isn't possible now.
    bool consult();

    void call_handset();
    void deliver_postponed(); // signals the postponed calls to the handset

    // After transferring a call, the handset returns to one of its held calls.
    void resume_soon();
    bool resumes() { return resume_.running(); }

private:
    void resume();

    radio_call_parts& parts_;
    callback_timer resume_;
};

} // namespace tarv_os

// A conference of the handset and its held calls at the master's conference unit.
#pragma once

#include "common/voip/sig_event.h"

namespace tarv_os {

struct radio_call_parts;
class radio_master_leg;

// Exists as long as there is a leg to the conference unit.
class handset_conference {
public:
    explicit handset_conference(radio_call_parts& parts) : parts_(parts) {}

    void start(); // asks the master for a conference unit if none is known
    void connected(radio_master_leg& unit, sig_event_conn& conn);
    // `next` becomes the handset's call. Does nothing without a conference.
    void end(radio_master_leg* next);
    // The member to which the handset has spoken last, in the conference or before it. Null if
    // there is none.
    radio_master_leg* last_member() const;
    void member_lost_unit(radio_master_leg& leg);

private:
    radio_call_parts& parts_;
};

} // namespace tarv_os

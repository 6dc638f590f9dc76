// Three parties: the handset and its held calls meet at the master's conference unit.
#pragma once

#include "common/voip/sig_event.h"

namespace tarv_os {

struct radio_call_parts;
class radio_master_leg;

// There is one as long as there is a leg to the unit.
class handset_conference {
public:
    explicit handset_conference(radio_call_parts& parts) : parts_(parts) {}

    void start(); // or asks the master for it, when it has told no unit
    void connected(radio_master_leg& unit, sig_event_conn& conn);
    void end(radio_master_leg* next); // the handset's call from now on; nothing without conference
    // The one to which the handset has spoken last, here or before it began; null for none.
    radio_master_leg* last_member() const;
    void member_lost_unit(radio_master_leg& leg);

private:
    radio_call_parts& parts_;
};

} // namespace tarv_os

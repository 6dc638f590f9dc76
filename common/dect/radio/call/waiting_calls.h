// Call waiting, as the handset notices it.
#pragma once

#include "common/os/part_timer.h"

namespace tarv_os {

struct radio_call_parts;
class radio_master_leg;

class waiting_calls {
public:
    explicit waiting_calls(radio_call_parts& parts);

    // The oldest one, if the handset has heard of it: null while it is about to.
    radio_master_leg* next();
    // One has just ended. The user may still mean that one with his next key.
    bool has_just_lost_one() { return guard_.running(); }

    void add(radio_master_leg& leg); // its caller hears that he waits
    void announce_soon();
    void announce_if_oldest(const radio_master_leg& leg); // unless that is under way
    void ended(const radio_master_leg& leg);              // by the master

private:
    void announce();

    radio_call_parts& parts_;
    part_timer announcement_;
    part_timer guard_;
};

} // namespace tarv_os

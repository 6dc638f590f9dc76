// Call waiting at the handset.
#pragma once

#include "common/os/callback_timer.h"

namespace tarv_os {

struct radio_call_parts;
class radio_master_leg;

class waiting_calls {
public:
    explicit waiting_calls(radio_call_parts& parts);

    // The oldest waiting call. Null until the handset has been notified of that call.
    radio_master_leg* next();
    // True if a waiting call has just ended: the user's next key may still be meant for it.
    bool has_just_lost_one() { return guard_.running(); }

    void add(radio_master_leg& leg); // also notifies the caller
    void announce_soon();
    // Does nothing if an announcement is already scheduled.
    void announce_if_oldest(const radio_master_leg& leg);
    void ended(const radio_master_leg& leg); // call when a master has ended the call

private:
    void announce();

    radio_call_parts& parts_;
    callback_timer announcement_;
    callback_timer guard_;
};

} // namespace tarv_os

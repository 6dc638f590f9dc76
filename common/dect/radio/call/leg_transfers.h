// Transfers of the handset's calls, to each other or to another number.
#pragma once

#include "common/dect/radio/call/leg_set.h"
#include "common/os/callback_timer.h"
#include "common/voip/fty_event.h"

namespace tarv_os {

struct radio_call_parts;

class leg_transfers {
public:
    explicit leg_transfers(radio_call_parts& parts);

    // ---- By the handset
    void join(radio_master_leg& leg, radio_master_leg& with);
    bool deflect(radio_master_leg& leg, const sig_party& to);
    bool hang_up(const sig_event_disc& disc); // true if calls continue without the handset
    // Shows a confirmation on the handset, then releases the handset's call.
    void confirm_alerting(const radio_master_leg& leg);
    bool is_ringing_after_transfer(const radio_master_leg& leg) const;

    // ---- By a master, for one of its legs; false if not possible now
    bool initiate(radio_master_leg& leg, const fty_event_ct_initiate& initiate);
    bool reroute(radio_master_leg& leg, const fty_event_diversion_callreroute& reroute);

    // ---- Reports of the legs
    // The result of a transfer, as in master_leg_owner::transfer_result().
    void finished(radio_master_leg& leg, radio_master_leg* partner, uint32_t error);
    // Call when the new call proceeds.
    void placed(radio_master_leg& leg, radio_master_leg* partner);
    void not_placed(radio_master_leg& leg, radio_master_leg* partner);

private:
    bool join_at_hang_up(radio_master_leg& held);
    radio_master_leg* open_replacement(radio_master_leg& leg, const sig_party& called, event why);
    void put_back(radio_master_leg& leg);
    void restore(radio_master_leg& leg, radio_master_leg& partner);
    void alerting_was_confirmed();

    radio_call_parts& parts_;
    callback_timer confirmation_;
};

} // namespace tarv_os

// Offers a call to the radios that have the handset, or to all radios. Broadcasts wait for each
// other.
#pragma once

#include "common/dect/master/interface/dectmaster_call_if.h"
#include "common/lib/list.h"
#include "common/os/callback_timer.h"

namespace tarv_os {

struct master_context;

class paging {
public:
    explicit paging(master_context& master);

    // Without an endpoint any handset may answer. A call that no radio can take is released.
    void start(dectmaster_call_if& call, dectmaster_ep* endpoint, const sig_event_setup& setup,
               const std::vector<event>& facilities);

private:
    void page_at_locations(dectmaster_call_if& call, const dectmaster_ep& endpoint);
    void broadcast(dectmaster_call_if& call);
    void next_turn();

    master_context& master_;
    list<leg_offer, paging_queue_hook> waiting_;
    callback_timer timer_;
};

} // namespace tarv_os

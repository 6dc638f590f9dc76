// Offers a call to the radios where a handset is, or to all of them. Broadcasts take turns.
#pragma once

#include "common/dect/master/call/dectmaster_call_if.h"
#include "common/os/part_timer.h"

#include <list>

namespace tarv_os {

struct master_context;

class paging {
public:
    explicit paging(master_context& master);

    void start(dectmaster_call_if& call, dectmaster_ep* endpoint, const sig_event_setup& setup,
               const std::vector<event>& facilities);
    void call_ended(const dectmaster_call_if& call); // it waits no more

private:
    struct waiting {
        dectmaster_call_if* call;
        std::string ipei; // empty for a call without endpoint
    };
    void next_turn();

    master_context& master_;
    std::list<waiting> waiting_;
    part_timer timer_;
};

} // namespace tarv_os

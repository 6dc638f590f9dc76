// Takes or refuses the calls that the PBX offers to handsets.
#pragma once

#include "common/dect/master/handsets/dectmaster_ep.h"
#include "common/voip/sig_event.h"

namespace tarv_os {

class dectmaster_call;

class incoming_calls {
public:
    explicit incoming_calls(master_context& master) : master_(master) {}
    void offer(dectmaster_ep& at, serial* listener, sig_event_setup& setup);

private:
    // Finds the handset that a call on a trunk is for. Null if no handset has the called number.
    dectmaster_ep* called_over_trunk(const sig_event_setup& setup) const;
    void adapt_caller(sig_event_setup& setup) const;
    void choose_ring(sig_event_setup& setup) const;
    void ring_handset(dectmaster_call& call, dectmaster_ep& endpoint, const sig_event_setup& setup);

    master_context& master_;
};

} // namespace tarv_os

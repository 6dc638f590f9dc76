// Takes or refuses the calls that the PBX offers to handsets.
#pragma once

#include "common/dect/master/handsets/dectmaster_ep.h"
#include "common/voip/sig_event.h"

namespace tarv_os {

class incoming_calls {
public:
    explicit incoming_calls(master_context& master) : master_(master) {}
    void offer(dectmaster_ep& at, serial* listener, sig_event_setup& setup);

private:
    master_context& master_;
};

} // namespace tarv_os

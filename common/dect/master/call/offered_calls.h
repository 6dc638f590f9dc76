// Decides on the calls that radios offer for their handsets: a handover, a call to the PBX, or one
// that the master serves itself.
#pragma once

#include "common/voip/sig_event.h"

namespace tarv_os {

struct master_context;

class offered_calls {
public:
    explicit offered_calls(master_context& master) : master_(master) {}
    // From the radios' listener, which gets exactly one SIG_ACCEPT.
    void offer(serial* listener, sig_event_setup& setup);

private:
    master_context& master_;
};

} // namespace tarv_os

// The calls that the gatekeeper has admitted and whose SETUP has not come yet.
#pragma once

#include "common/os/event.h"
#include "common/os/kernel.h"
#include "common/protocol/h323/h225/ras_message.h"

#include <deque>
#include <set>

namespace tarv_os {

// Clients are known by their numbers, so one that is gone needs no forgetting.
class admission_ring {
public:
    bool add(const ras::call_names& call, context_t client); // false: too many within a second
    context_t take(const guid& call_id);                     // 0 when nobody was admitted for it

private:
    struct slot {
        guid call_id;
        uint16_t reference;
        context_t client; // 0 when no SETUP is awaited
        uint32_t time;
    };
    std::deque<slot> slots_; // the oldest first

    // Calls whose SETUP has come. Who has overheard the request could send it again, and his own
    // SETUP.
    std::set<guid> begun_;
    std::deque<guid> order_of_begun_;
};

} // namespace tarv_os

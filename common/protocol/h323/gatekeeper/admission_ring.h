// The calls that the gatekeeper has admitted and whose SETUP has not come yet.
#pragma once

#include "common/os/event.h"
#include "common/os/kernel.h"
#include "common/protocol/h323/h225/ras_message.h"

#include <deque>
#include <functional>
#include <set>

namespace tarv_os {

// Clients are known by their numbers, so one that is gone needs no forgetting.
class admission_ring {
public:
    bool add(const ras::call_names& call, context_t client); // false: too many within a second
    // The first that was admitted for it and may have sent the SETUP; 0 without one.
    context_t take(const guid& call_id, const std::function<bool(context_t client)>& may_be);

private:
    // A call may have several branches, each with a reference of its own.
    using branch = std::pair<guid, uint16_t>;
    struct slot {
        branch call;
        context_t client; // 0 when no SETUP is awaited
        uint32_t time;
    };
    std::deque<slot> slots_; // the oldest first

    // Those whose SETUP has come, as long as there is room. Who has overheard the request could
    // send it again, and then the SETUP.
    void note_begun(const branch& call);
    std::set<branch> begun_;
    std::deque<branch> order_of_begun_;
};

} // namespace tarv_os

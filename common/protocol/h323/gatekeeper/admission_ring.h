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
    // A call may have several branches, each with a reference of its own. It may also come back
    // through another endpoint, which draws its own references.
    struct branch {
        context_t client;
        guid call_id;
        uint16_t reference;
        auto operator<=>(const branch&) const = default;
    };
    struct slot {
        branch call;
        bool awaits_setup;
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

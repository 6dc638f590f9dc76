// Calls that the gatekeeper has admitted, and whose SETUP hasn't arrived yet.
#pragma once

#include "common/os/event.h"
#include "common/os/kernel.h"
#include "common/protocol/h323/h225/ras_message.h"

#include <deque>
#include <functional>
#include <set>

namespace tarv_os {

// Clients are stored by number, so a deleted one needs no clean-up here.
class admission_ring {
public:
    bool add(const ras::call_names& call, context_t client); // false: too many within a second
    // The first client that was admitted for the call and may have sent the SETUP; 0 if there is
    // none. `again`: the call has had a SETUP before.
    context_t take(const guid& call_id,
                   const std::function<bool(context_t client, bool again)>& may_be);

private:
    // A call may have several branches, each with its own reference. It may also come back through
    // another endpoint, which assigns its own references.
    struct branch {
        context_t client;
        guid call_id;
        uint16_t reference;
        auto operator<=>(const branch&) const = default;
    };
    struct slot {
        branch call;
        bool awaits_setup;
        bool again;
        uint32_t time;
    };
    std::deque<slot> slots_; // the oldest first

    // Recent calls whose SETUP has arrived. An eavesdropper could repeat the admission request, and
    // then the SETUP, so a second one counts only from the client's own host.
    void remember_started(const branch& call);
    std::set<branch> started_;
    std::deque<branch> order_of_started_;
};

} // namespace tarv_os

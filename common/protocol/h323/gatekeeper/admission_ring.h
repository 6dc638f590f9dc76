// Calls that the gatekeeper has admitted, and whose SETUP hasn't arrived yet.
#pragma once

#include "common/os/event.h"
#include "common/os/kernel.h"
#include "common/protocol/h323/h225/ras_message.h"

#include <deque>
#include <functional>

namespace tarv_os {

// Clients are stored by number, so deleting a client needs no clean-up here.
class admission_ring {
public:
    // `replayed`: the same signed request has been received before. Returns false if there were too
    // many requests within a second.
    bool add(const ras::call_names& call, context_t client, bool replayed);
    // The first client that was admitted for the call and may have sent the SETUP; 0 if there is
    // none.
    context_t take(const guid& call_id,
                   const std::function<bool(context_t client, bool replayed)>& may_be);

private:
    // A call may have several branches, each with its own reference. The call may also come back
    // through another endpoint, which assigns its own references.
    struct branch {
        context_t client;
        guid call_id;
        uint16_t reference;
        bool operator==(const branch&) const = default;
    };
    struct slot {
        branch call;
        bool awaits_setup;
        bool replayed;
        uint32_t time;
    };
    std::deque<slot> slots_; // the oldest slot is first
};

} // namespace tarv_os

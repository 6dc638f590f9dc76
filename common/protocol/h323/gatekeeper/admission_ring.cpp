#include "common/protocol/h323/gatekeeper/admission_ring.h"

#include <algorithm>
#include <utility>

namespace tarv_os {

// The other party of a call knows the call identifier, too. While an admission awaits its SETUP,
// that party could place a call in the client's name. So an admission to answer a call awaits no
// SETUP, and the admission for a repeated request replaces the first. An admission to answer
// replaces none: the client's own call may have come back, perhaps with the same reference.
bool admission_ring::add(const ras::call_names& call, context_t client, bool replayed) {
    constexpr size_t capacity = 32;
    const branch asked{client, call.call_id, call.reference};
    const uint32_t now = kernel::get_timestamp();
    if (slots_.size() == capacity) {
        if (now - slots_.front().time < timestamps_per_second)
            return false;
        slots_.pop_front();
    }
    for (slot& each : slots_)
        if (!call.answered && each.call == asked && std::exchange(each.awaits_setup, false))
            replayed = each.replayed; // the endpoint repeats its request if our confirm was lost
    slots_.push_back({asked, !call.answered, replayed, now});
    return true;
}

context_t admission_ring::take(const guid& call_id,
                               const std::function<bool(context_t client, bool replayed)>& may_be) {
    const auto place = std::ranges::find_if(slots_, [&](const slot& each) {
        return each.awaits_setup && each.call.call_id == call_id &&
               may_be(each.call.client, each.replayed);
    });
    if (place == slots_.end())
        return 0;
    const context_t client = place->call.client;
    place->awaits_setup = false;
    while (!slots_.empty() && !slots_.front().awaits_setup)
        slots_.pop_front();
    return client;
}

} // namespace tarv_os

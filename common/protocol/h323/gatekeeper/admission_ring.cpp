#include "common/protocol/h323/gatekeeper/admission_ring.h"

#include <algorithm>

namespace tarv_os {

// A SETUP with the call identifier may be attributed to the client, and the other end of the call
// knows the identifier, too. So no slot may wait for a SETUP that the client will never send:
// neither after an admission to answer, nor a second one after a repeated request.
bool admission_ring::add(const ras::call_names& call, context_t client) {
    constexpr size_t capacity = 32;
    constexpr uint32_t one_second = 8000;
    const branch asked{client, call.call_id, call.reference};
    const uint32_t now = kernel::get_timestamp();
    if (slots_.size() == capacity) {
        if (now - slots_.front().time < one_second)
            return false;
        slots_.pop_front();
    }
    for (slot& each : slots_)
        if (each.call == asked)
            each.awaits_setup = false;
    slots_.push_back({asked, !call.answered, started_.contains(asked), now});
    return true;
}

context_t admission_ring::take(const guid& call_id,
                               const std::function<bool(context_t client, bool again)>& may_be) {
    const auto place = std::ranges::find_if(slots_, [&](const slot& each) {
        return each.awaits_setup && each.call.call_id == call_id &&
               may_be(each.call.client, each.again);
    });
    if (place == slots_.end())
        return 0;
    const context_t client = place->call.client;
    remember_started(place->call);
    place->awaits_setup = false;
    while (!slots_.empty() && !slots_.front().awaits_setup)
        slots_.pop_front();
    return client;
}

void admission_ring::remember_started(const branch& call) {
    constexpr size_t capacity = 10000;
    if (!started_.insert(call).second)
        return;
    order_of_started_.push_back(call);
    if (order_of_started_.size() > capacity) {
        started_.erase(order_of_started_.front());
        order_of_started_.pop_front();
    }
}

} // namespace tarv_os

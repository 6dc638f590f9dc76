#include "common/protocol/h323/gatekeeper/admission_ring.h"

#include <algorithm>

namespace tarv_os {

// Whoever shows the call identifier in a SETUP is taken for the client, and the other end of a call
// knows it too. So no slot may wait for a SETUP that its client will never send: not that of an
// answer, nor a second one for a repeated request.
bool admission_ring::add(const ras::call_names& call, context_t client) {
    constexpr size_t capacity = 32;
    constexpr uint32_t one_second = 8000;
    const uint32_t now = kernel::get_timestamp();
    if (begun_.contains(call.call_id))
        return true;
    if (slots_.size() == capacity) {
        if (now - slots_.front().time < one_second)
            return false;
        slots_.pop_front();
    }
    for (slot& each : slots_)
        if (each.client == client && each.call_id == call.call_id &&
            each.reference == call.reference)
            each.client = 0;
    slots_.push_back({call.call_id, call.reference, call.answered ? 0 : client, now});
    return true;
}

context_t admission_ring::take(const guid& call_id) {
    constexpr size_t most_begun = 10000;
    const auto place = std::ranges::find_if(
        slots_, [&](const slot& each) { return each.client && each.call_id == call_id; });
    const context_t client = place == slots_.end() ? 0 : std::exchange(place->client, 0);
    if (client && call_id != guid{} && begun_.insert(call_id).second)
        order_of_begun_.push_back(call_id);
    if (order_of_begun_.size() > most_begun) {
        begun_.erase(order_of_begun_.front());
        order_of_begun_.pop_front();
    }
    while (!slots_.empty() && !slots_.front().client)
        slots_.pop_front();
    return client;
}

} // namespace tarv_os

#include "common/protocol/h323/gatekeeper/admission_ring.h"

#include <algorithm>

namespace tarv_os {

bool admission_ring::add(const guid& call_id, context_t client) {
    constexpr size_t capacity = 32;
    constexpr uint32_t one_second = 8000;
    const uint32_t now = kernel::get_timestamp();
    if (slots_.size() == capacity) {
        if (now - slots_.front().time < one_second)
            return false;
        slots_.pop_front();
    }
    slots_.push_back({call_id, client, now});
    return true;
}

context_t admission_ring::take(const guid& call_id) {
    const auto place = std::ranges::find_if(
        slots_, [&](const slot& each) { return each.client && each.call_id == call_id; });
    const context_t client = place == slots_.end() ? 0 : std::exchange(place->client, 0);
    while (!slots_.empty() && !slots_.front().client)
        slots_.pop_front();
    return client;
}

} // namespace tarv_os

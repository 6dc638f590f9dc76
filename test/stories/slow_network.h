// The time that messages need between the devices of a story.
#pragma once

#include "test/stories/story.h"
#include "test/unit/rig/memory/memory_network.h"

namespace tarv_os {

// Messages need up to 20 ms in an office, and up to 100 ms to one of the devices, at home or in a
// branch. So they may cross. Call this when all phones have registered.
inline void makes_slow(memory_network& network, chance& choice,
                       const std::vector<ip_addr>& devices) {
    const ip_addr distant = choice.one_of(devices);
    const auto more = static_cast<uint32_t>(choice.below(5));
    tell(lib_string("messages need 20 ms, and %u ms from and to %a", 20 * (1 + more), distant));
    network.delay = [=](const ip_addr& from, const ip_addr& to) {
        return from == distant || to == distant ? 1 + more : 1;
    };
}

} // namespace tarv_os

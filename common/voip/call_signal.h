// The information element Signal (Q.931, section 4.5.28): which tone a party hears, or how its
// phone rings.
#pragma once

#include <cstdint>

namespace tarv_os {

// From `hold` to `special_dial`, the values are this system's own.
namespace call_signal {
enum : uint8_t {
    dial = 0x00,
    ringback = 0x01,
    congestion = 0x03,
    busy = 0x04,
    confirm = 0x05,
    call_waiting = 0x07,
    hold = 0x09, // the other party holds the call
    system1 = 0x0a,
    system2 = 0x0b,
    reorder = 0x0c, // the request was refused
    special_dial = 0x0d,
    off = 0x3f,
    ring_internal = 0x40,
    ring_external = 0x41,
    ring_recall = 0x42,
    ring_special = 0x44,
};
}

} // namespace tarv_os

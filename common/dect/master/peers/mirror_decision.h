// Decides which of two mirrors is active, from the states that they report to each other.
#pragma once

#include "common/dect/protocol/mirror_message.h"

#include <string_view>

namespace tarv_os {

struct mirror_side {
    mirror_state state = mirror_state::inactive;
    uint32_t active_since = 0; // in seconds since 1970; 0: never activated
    std::string_view serial_number;
};

enum class mirror_step : uint8_t { none, try_to_activate, deactivate };
mirror_step decide(const mirror_side& own, const mirror_side& other);

} // namespace tarv_os

// The element "master-mirror", by which two mirrored masters agree which of them is active.
#pragma once

#include "common/lib/ip_addr.h"
#include "common/lib/packet.h"

#include <optional>

namespace tarv_os {

enum class mirror_command : uint8_t { info, user_data_start, user_data_complete };
enum class mirror_state : uint8_t { inactive, active };

struct mirror_message {
    mirror_command command{};
    text device_name;
    text version;
    std::optional<ip_addr> connected;  // address at which the sender has reached the receiver
    std::optional<mirror_state> state; // none: not in the message
    std::optional<uint32_t> active_ts; // time of the activation in seconds since 1970, or 0
    text serial_number;
};

} // namespace tarv_os

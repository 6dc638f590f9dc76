// The element "master-mirror", by which two masters that mirror each other agree on who is active.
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
    std::optional<ip_addr> connected;  // where the sender has found the receiver
    std::optional<mirror_state> state; // none: the message doesn't tell it
    std::optional<uint32_t> active_ts; // since when it is active, in seconds since 1970; or 0
    text serial_number;
};

} // namespace tarv_os

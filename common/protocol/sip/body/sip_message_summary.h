// The body "application/simple-message-summary" (RFC 3842).
#pragma once

#include "common/lib/str.h"

namespace tarv_os {

struct message_summary {
    bool waiting = false;
    std::optional<uint32_t> new_messages;
};

// Reads at most 512 bytes of the body. Returns none if they don't say whether messages are waiting.
std::optional<message_summary> message_summary_decode(str::view body);
std::string message_summary_encode(uint32_t new_messages, str::view account);

} // namespace tarv_os

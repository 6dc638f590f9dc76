// The frames of a websocket (RFC 6455, section 5) as a server reads and writes them. Payloads have
// at most 65535 bytes.
#pragma once

#include "common/lib/packet.h"

namespace tarv_os {

enum class ws_opcode : uint8_t { continuation = 0, text = 1, close = 8, ping = 9, pong = 10 };

struct ws_frame {
    static constexpr int max_control_payload = 125;
    static constexpr int max_payload = 65535;

    ws_opcode opcode = ws_opcode::text;
    packet payload;
    bool fin = true;

    enum class result : uint8_t { incomplete, complete, broken };
    result read(packet& input); // takes a frame from the input once it is complete
    packet write() const;       // null if the payload is too long
};

} // namespace tarv_os

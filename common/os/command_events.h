// Events of a command stream: a command interpreter that is started, fed and read.
#pragma once

#include "common/lib/format.h"
#include "common/lib/packet.h"
#include "common/os/event.h"

namespace tarv_os {

struct cmd_event_start {
    static constexpr event_type type{0xb01, "CMD_START"};
    packet data;       // the command
    uint8_t flags = 0; // for the command interpreter
};

struct cmd_event_read {
    static constexpr event_type type{0xb02, "CMD_READ"};
    uint32_t max = 0; // the most bytes that the reader accepts
    void trace(trace_text& out) const { out.print("CMD_READ(%i)", max); }
};

struct cmd_event_read_result {
    static constexpr event_type type{0xb03, "CMD_READ_RESULT"};
    packet data;
    bool complete = false; // no more data follows
};

struct cmd_event_write {
    static constexpr event_type type{0xb04, "CMD_WRITE"};
    packet data;
    bool complete = false;
    uint32_t total = 0; // bytes of the whole input
    void trace(trace_text& out) const { out.print("CMD_WRITE(complete=%i)", complete); }
};

struct cmd_event_write_result {
    static constexpr event_type type{0xb05, "CMD_WRITE_RESULT"};
    packet data;
};

struct cmd_event_close {
    static constexpr event_type type{0xb06, "CMD_CLOSE"};
};

struct cmd_event_close_result {
    static constexpr event_type type{0xb07, "CMD_CLOSE_RESULT"};
};

} // namespace tarv_os

// Events that modules send to the system's log.
#pragma once

#include "common/lib/format.h"
#include "common/lib/packet.h"
#include "common/os/event.h"

namespace tarv_os {

enum class log_kind : uint32_t { line = 0, call_record = 1, soap = 2 };

struct log_event_packet {
    static constexpr event_type type{0xc01, "LOG_PACKET"};
    packet data;
    log_kind kind = log_kind::line;
};

// A log line "SOURCE NUMBER TEXT" of at most 999 characters, which the debug output shows too. The
// number is taken modulo 65536.
log_event_packet log_event_packet_vprintf(const char* source, uint32_t number, const char* format,
                                          format_values values);
template <class... Values>
log_event_packet log_event_packet_printf(const char* source, uint32_t number,
                                         format_for<Values...> format, const Values&... values) {
    return log_event_packet_vprintf(source, number, format.text, pack_values(values...));
}

// Makes the same log line as log_event_packet_vprintf(), but without debug output.
log_event_packet log_event_packet_va(const char* source, uint32_t number, const char* format,
                                     format_values values);

// A log line of any length. The debug output shows only its beginning.
log_event_packet log_event_packet_prefix(const char* source, uint32_t number, packet line);

// An alarm, which lasts until it is cleared with the same code and source.
struct log_event_alarm {
    static constexpr event_type type{0xc02, "LOG_ALARM"};
    uint32_t code = 0;
    text message;
    text source;
    uint32_t number = 0;
    packet details;   // XML
    text style_sheet; // to display the details
    void trace(trace_text& out) const { out.print("LOG_ALARM 0x%x", code); }
};

struct log_event_clear_alarm {
    static constexpr event_type type{0xc03, "LOG_ALARM_CLEAR"};
    uint32_t code = 0;
    text source;
    void trace(trace_text& out) const { out.print("LOG_ALARM_CLEAR 0x%x", code); }
};

struct log_event_error {
    static constexpr event_type type{0xc04, "LOG_ERROR"};
    uint32_t code = 0;
    text message;
    text source;
    uint32_t number = 0;
    packet details;   // XML
    text style_sheet; // to display the details
    void trace(trace_text& out) const { out.print("LOG_ERROR 0x%x", code); }
};

} // namespace tarv_os

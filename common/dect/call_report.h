// Writes the steps and faults of a DECT call to the log.
#pragma once

#include "common/lib/document/xml_body.h"
#include "common/os/log_events.h"

#include <functional>

namespace tarv_os {

struct call_report {
    serial& from;
    serial_ref log;     // log module; null: nothing is written
    std::string source; // each log line begins with this text and the call's number
    uint32_t number = 0;
    bool with_lines = false;

    template <class... Values>
    void line(format_for<Values...> format, const Values&... values) const {
        if (with_lines && log.get())
            from.send(log, log_event_packet_printf(source.c_str(), number, format, values...));
    }

    // Puts the fault's details into an element "master" or "radio" (`side`), which identifies the
    // call. `describe` adds what that side knows about the call.
    void fault(log_event_error fault, const char* side,
               const std::function<void(xml_body_node)>& describe) const;
};

std::string call_duration(uint32_t seconds); // "1d 2h 3min 4s", without parts that are 0

} // namespace tarv_os

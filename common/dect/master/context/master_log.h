// Reports of the master: alarms and call records to the log module, traces to the debug output.
#pragma once

#include "common/os/log_events.h"
#include "common/os/trace_switch.h"

#include <optional>

namespace tarv_os {

// Bits of the trace mask, set by the letters of the option "trace-mask".
enum class master_trace : uint32_t {
    handovers = 0x10,
    subscriptions = 0x20,
    requests = 0x40,
    radio_info = 0x80,
    calls = 0x100,
    events = 0x200,
    locations = 0x400,
    logging = 0x800,
    trunks = 0x1000,
    status_inquiries = 0x2000,
    radio_signaling = 0x4000,
    broadcasts = 0x8000,
};

class master_log {
public:
    explicit master_log(serial& self) : self_(self) {}

    void connect(); // to the module "LOG0"
    bool connected() const { return log_.get(); }
    const serial_ref& receiver() const { return log_; } // receives faults and lines; may be gone
    void send(event e);                                 // drops the event if there is no log module
    uint32_t set_mask(bool on, std::string_view letters); // returns the new mask

    trace_switch trace(master_trace what) const {
        return trace_switch(mask_ & static_cast<uint32_t>(what));
    }

private:
    serial& self_;
    serial_ref log_;
    uint32_t mask_ = 1;
};

// An alarm, reported once when it is raised and once when it is cleared. Without a log module,
// nothing is reported.
class master_alarm {
public:
    explicit master_alarm(uint32_t code) : code_(code) {}

    void raise(master_log& log, text message, text source);
    void clear(master_log& log);
    bool raised() const { return source_.has_value(); }

private:
    uint32_t code_;
    std::optional<text> source_; // set while the alarm is raised
};

} // namespace tarv_os

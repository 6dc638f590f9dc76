// Counts the master's calls, and finds the busiest hour.
#pragma once

#include "common/lib/document/xml.h"
#include "common/os/callback_timer.h"

#include <array>

namespace tarv_os {

struct call_counters {
    uint32_t calls_in = 0;
    uint32_t calls_in_response = 0; // calls that have reached a handset
    uint32_t calls_out = 0;
    uint32_t handovers = 0;
    uint32_t handovers_cancel = 0;
    uint32_t abnormal_disc = 0;
};

// The master's calls increment the inherited counters directly.
class master_statistics : public call_counters {
public:
    master_statistics(serial& self, uint32_t uptime);

    void count_attempt() { ++attempts_[slot_]; } // call once for each incoming or outgoing call
    void reset();
    void write_xml(xml_io& xml, xml_io::index parent) const;

private:
    void five_minutes_over();

    uint32_t busy_hour_attempts_ = 0;
    uint32_t busy_hour_date_ = 0;
    std::array<uint32_t, 12> attempts_{}; // calls of the last hour, in slots of five minutes
    size_t slot_ = 0;
    uint32_t reset_at_ = 0;
    callback_timer timer_;
};

} // namespace tarv_os

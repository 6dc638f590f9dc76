#include "common/dect/master/context/master_statistics.h"

#include "common/os/kernel.h"

#include <numeric>

namespace tarv_os {

constexpr uint32_t slot_ticks = 15000;

master_statistics::master_statistics(serial& self, uint32_t uptime)
    : reset_at_(uptime), timer_(
                             self, [this] { five_minutes_over(); }, slot_ticks) {}

void master_statistics::reset() {
    static_cast<call_counters&>(*this) = {};
    busy_hour_attempts_ = 0;
    busy_hour_date_ = 0;
    attempts_ = {};
    slot_ = 0;
    reset_at_ = kernel::get_uptime();
}

void master_statistics::five_minutes_over() {
    const uint32_t sum = std::accumulate(attempts_.begin(), attempts_.end(), 0u);
    slot_ = (slot_ + 1) % attempts_.size();
    attempts_[slot_] = 0;
    if (sum && sum >= busy_hour_attempts_) {
        busy_hour_attempts_ = sum;
        busy_hour_date_ = static_cast<uint32_t>(kernel::get_local_date64());
    }
    timer_.start(slot_ticks);
}

void master_statistics::write_xml(xml_io& xml, xml_io::index parent) const {
    const struct {
        const char* text;
        const char* name;
        uint32_t value;
    } rows[] = {
        {"Calls In", "calls-in", calls_in},
        {"Calls In Delivered", "calls-in-response", calls_in_response},
        {"Calls Out", "calls-out", calls_out},
        {"Handover", "handovers", handovers},
        {"Handover Canceled", "handovers-cancel", handovers_cancel},
        {"Abnormal Call Release", "abnormal-disc", abnormal_disc},
        {"Busy Hour Call Attempts", "bhca-attempts", busy_hour_attempts_},
    };
    const xml_io::index stats = xml.add_tag(parent, "master-stats");
    xml.add_attrib_int(stats, "time", static_cast<int32_t>(kernel::get_uptime() - reset_at_));
    xml.add_attrib_unsigned(stats, "bhca-time", busy_hour_date_);
    for (const auto& row : rows) {
        const xml_io::index count = xml.add_tag(stats, "count");
        xml.add_attrib(count, "text", row.text);
        xml.add_attrib(count, "name", row.name);
        xml.add_attrib_int(count, "value", static_cast<int32_t>(row.value));
    }
}

} // namespace tarv_os

// The times at which a boolean object is true by itself.
#pragma once

#include <cstdint>
#include <ctime>
#include <string>

namespace tarv_os {

class record_io;

// A part that is 0 stands for any.
struct time_map_date {
    uint16_t day = 0;
    uint16_t month = 0;
    uint16_t year = 0;
};

// Both ends of its hours and of its dates count.
struct time_map_entry {
    static constexpr char element_name[] = "time-map";
    static constexpr uint16_t whole_day = 24 * 60;

    uint16_t days = 0;  // Monday is bit 0; none stands for all
    uint16_t start = 0; // minutes of the day; across midnight when it lies behind the end
    uint16_t end = whole_day;
    time_map_date first;
    time_map_date last;

    bool matches(const std::tm& local) const;

    bool layout(record_io& io);
};

std::string time_map_days_text(uint16_t days); // "56" for the weekend

} // namespace tarv_os

// The times at which a boolean object is automatically true.
#pragma once

#include <cstdint>
#include <ctime>
#include <string>

namespace tarv_os {

class record_io;

// A part that is 0 matches everything.
struct time_map_date {
    uint16_t day = 0;
    uint16_t month = 0;
    uint16_t year = 0;
};

// Start and end are inclusive, both for hours and for dates.
struct time_map_entry {
    static constexpr char element_name[] = "time-map";
    static constexpr uint16_t whole_day = 24 * 60;

    uint16_t days = 0;  // Monday is bit 0; 0 means all days
    uint16_t start = 0; // minutes of the day; spans midnight if it is after `end`
    uint16_t end = whole_day;
    time_map_date first;
    time_map_date last;

    bool matches(const std::tm& local) const;

    bool layout(record_io& io);
};

std::string time_map_days_text(uint16_t days); // digits of the days, such as "56" for the weekend

} // namespace tarv_os

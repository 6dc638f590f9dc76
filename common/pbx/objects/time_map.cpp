#include "common/pbx/objects/time_map.h"

#include "common/lib/document/record_io.h"

#include <compare>

namespace tarv_os {

namespace {

// Compares years, then months, then days. Parts that aren't given are equal.
std::strong_ordering compare_with_date(const std::tm& local, const time_map_date& date) {
    const std::pair<int, int> parts[] = {{local.tm_year + 1900, date.year},
                                         {local.tm_mon + 1, date.month},
                                         {local.tm_mday, date.day}};
    for (const auto& [now, given] : parts)
        if (given && now != given)
            return now <=> given;
    return std::strong_ordering::equal;
}

} // namespace

bool time_map_entry::matches(const std::tm& local) const {
    const int weekday = (local.tm_wday + 6) % 7;
    const int minute = local.tm_hour * 60 + local.tm_min;
    const bool in_hours =
        start < end ? minute >= start && minute <= end : minute >= start || minute <= end;
    return (!days || (weekday >= 0 && days >> weekday & 1)) && in_hours &&
           compare_with_date(local, first) >= 0 && compare_with_date(local, last) <= 0;
}

static uint16_t days_of_text(std::string_view digits) {
    uint16_t days = 0;
    for (const char day : digits)
        if (day >= '0' && day < '0' + 16)
            days |= 1 << (day - '0');
    return days;
}

// Numbers are decimal, because people also type them with a leading zero, as in 08:30.
bool time_map_entry::layout(record_io& io) {
    const auto time = [&](const char* hour, const char* minute, uint16_t& of_day) {
        int32_t hours = of_day / 60, minutes = of_day % 60;
        io.count(hour, hours);
        io.count(minute, minutes);
        const int64_t sum = int64_t{hours} * 60 + minutes;
        of_day = static_cast<uint16_t>(sum > whole_day ? 0 : sum);
    };
    io.converted("days", days, time_map_days_text, days_of_text);
    time("start-h", "start-m", start);
    time("end-h", "end-m", end);
    if (!end)
        end = whole_day;
    return io.count_unless_default("start-day", first.day) &&
           io.count_unless_default("start-month", first.month) &&
           io.count_unless_default("start-year", first.year) &&
           io.count_unless_default("end-day", last.day) &&
           io.count_unless_default("end-month", last.month) &&
           io.count_unless_default("end-year", last.year);
}

std::string time_map_days_text(uint16_t days) {
    std::string digits;
    for (int day = 0; day < 7; ++day)
        if (days >> day & 1)
            digits += static_cast<char>('0' + day);
    return digits;
}

} // namespace tarv_os

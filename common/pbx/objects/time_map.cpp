#include "common/pbx/objects/time_map.h"

#include "common/lib/str.h"

#include <compare>

namespace tarv_os {

namespace {

constexpr struct {
    const char* name;
    time_map_date time_map_entry::*date;
    uint16_t time_map_date::*part;
} time_map_date_attributes[] = {
    {"start-day", &time_map_entry::first, &time_map_date::day},
    {"start-month", &time_map_entry::first, &time_map_date::month},
    {"start-year", &time_map_entry::first, &time_map_date::year},
    {"end-day", &time_map_entry::last, &time_map_date::day},
    {"end-month", &time_map_entry::last, &time_map_date::month},
    {"end-year", &time_map_entry::last, &time_map_date::year},
};

// The first part that is given and differs decides.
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

void time_map_entry::read_xml(const xml_io& xml, xml_io::index element) {
    const auto minutes = [&](const char* hour, const char* minute) { // 0 for no time of the day
        const int64_t sum =
            int64_t{xml.get_attrib_int(element, hour)} * 60 + xml.get_attrib_int(element, minute);
        return static_cast<uint16_t>(sum < 0 || sum > whole_day ? 0 : sum);
    };
    days = 0;
    for (const char day : str::view(xml.get_attrib(element, "days")))
        if (day >= '0' && day < '0' + 16)
            days |= 1 << (day - '0');
    start = minutes("start-h", "start-m");
    end = minutes("end-h", "end-m");
    if (!end)
        end = whole_day;
    for (const auto& [name, date, part] : time_map_date_attributes)
        this->*date.*part = static_cast<uint16_t>(xml.get_attrib_int(element, name));
}

void time_map_entry::write_xml(xml_io& xml, xml_io::index element) const {
    xml.add_attrib(element, "days", time_map_days_text(days));
    xml.add_attrib_unsigned(element, "start-h", start / 60);
    xml.add_attrib_unsigned(element, "start-m", start % 60);
    xml.add_attrib_unsigned(element, "end-h", end / 60);
    xml.add_attrib_unsigned(element, "end-m", end % 60);
    for (const auto& [name, date, part] : time_map_date_attributes)
        if (const uint16_t value = this->*date.*part)
            xml.add_attrib_unsigned(element, name, value);
}

std::string time_map_days_text(uint16_t days) {
    std::string digits;
    for (int day = 0; day < 7; ++day)
        if (days >> day & 1)
            digits += static_cast<char>('0' + day);
    return digits;
}

} // namespace tarv_os

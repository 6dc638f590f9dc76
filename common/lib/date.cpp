#include "common/lib/date.h"

#include "common/lib/format.h"

#include <span>
#include <tuple>

namespace tarv_os {

static auto fields(const std::tm& t) {
    return std::tuple(t.tm_year, t.tm_mon, t.tm_mday, t.tm_hour, t.tm_min, t.tm_sec);
}

int64_t lib_timegm(const std::tm& utc) {
    std::tm existing = utc; // timegm() turns 31 February into a date in March
    const int64_t seconds = timegm(&existing);
    return utc.tm_year >= 0 && fields(existing) == fields(utc) ? seconds : 0;
}

std::tm lib_gmtime(int64_t seconds) {
    const time_t date = seconds;
    std::tm utc{};
    gmtime_r(&date, &utc);
    return utc;
}

static const char* date_name(std::span<const char* const> names, int index) {
    return static_cast<size_t>(index) < names.size() ? names[index] : "";
}

std::string date_text(const std::tm& utc) {
    return lib_string("%s, %02u %s %u %02u:%02u:%02u GMT", date_name(date_weekdays, utc.tm_wday),
                      utc.tm_mday, date_name(date_months, utc.tm_mon), utc.tm_year + 1900,
                      utc.tm_hour, utc.tm_min, utc.tm_sec);
}

} // namespace tarv_os

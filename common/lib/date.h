// Broken-down time.
#pragma once

#include <cstdint>
#include <ctime>
#include <string>

namespace tarv_os {

// Converts UTC to seconds since 1970. 0 if the date doesn't exist or is before 1900.
int64_t lib_timegm(const std::tm& utc);
std::tm lib_gmtime(int64_t seconds);

inline constexpr const char* date_weekdays[] = {"Sun", "Mon", "Tue", "Wed", "Thu", "Fri", "Sat"};
inline constexpr const char* date_months[] = {"Jan", "Feb", "Mar", "Apr", "May", "Jun",
                                              "Jul", "Aug", "Sep", "Oct", "Nov", "Dec"};

// Returns a date as HTTP and SIP write it (RFC 1123): "Sun, 06 Nov 1994 08:49:37 GMT".
std::string date_text(const std::tm& utc);
inline std::string date_text(int64_t seconds) {
    return date_text(lib_gmtime(seconds));
}

} // namespace tarv_os

// Broken-down time.
#pragma once

#include <cstdint>
#include <ctime>

namespace tarv_os {

// Seconds since 1970 of a time in UTC; 0 for a date that doesn't exist or lies before 1900.
int64_t lib_timegm(const std::tm& utc);

} // namespace tarv_os

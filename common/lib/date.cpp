#include "common/lib/date.h"

#include <tuple>

namespace tarv_os {

static auto fields(const std::tm& t) {
    return std::tuple(t.tm_year, t.tm_mon, t.tm_mday, t.tm_hour, t.tm_min, t.tm_sec);
}

int64_t lib_timegm(const std::tm& utc) {
    std::tm existing = utc; // the C library moves 31 February into March
    const int64_t seconds = timegm(&existing);
    return utc.tm_year >= 0 && fields(existing) == fields(utc) ? seconds : 0;
}

} // namespace tarv_os

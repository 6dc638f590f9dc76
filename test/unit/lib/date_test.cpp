#include "common/lib/date.h"

#include <gtest/gtest.h>

using namespace tarv_os;

TEST(date, lib_timegm) {
    const struct {
        int year, month, day, hour, minute, second;
        int64_t seconds;
    } cases[] = {
        {1970, 1, 1, 0, 0, 0, 0},          {2000, 2, 29, 23, 59, 59, 951868799},
        {2040, 1, 1, 0, 0, 0, 2208988800}, {1969, 12, 31, 23, 59, 59, -1},
        {2001, 2, 29, 0, 0, 0, 0}, // this day and the following ones don't exist
        {2001, 13, 1, 0, 0, 0, 0},         {1899, 12, 31, 0, 0, 0, 0},
    };
    for (const auto& c : cases) {
        const std::tm utc{.tm_sec = c.second,
                          .tm_min = c.minute,
                          .tm_hour = c.hour,
                          .tm_mday = c.day,
                          .tm_mon = c.month - 1,
                          .tm_year = c.year - 1900};
        EXPECT_EQ(lib_timegm(utc), c.seconds) << c.year;
    }
}

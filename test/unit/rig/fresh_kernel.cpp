// Resets the time, the time zone and the kernel's counters before each test, so that earlier tests
// of the process and the machine's time zone have no influence.
#include "test/os/kernel.h"

#include <gtest/gtest.h>

#include <cstdlib>
#include <ctime>

namespace tarv_os {

namespace {

struct fresh_kernel : testing::EmptyTestEventListener {
    void OnTestStart(const testing::TestInfo&) override {
        script_kernel& kernel = the_kernel();
        kernel.timers.reset();
        kernel.date = 0;
        kernel.requests = 0;
        setenv("TZ", "UTC", 1);
        tzset();
    }
};

} // namespace

[[maybe_unused]] static const bool listens =
    (testing::UnitTest::GetInstance()->listeners().Append(new fresh_kernel), true);

} // namespace tarv_os

#include "common/dect/master/context/master_statistics.h"

#include "test/unit/rig/stack_rig.h"

#include <gtest/gtest.h>

namespace tarv_os {

namespace {

struct timed_serial : serial {
    timed_serial() : serial("COUNTER") {}
    void serial_timeout(context_t timer) override { callback_timer::expire(timer); }
};

int busy_hour(const master_statistics& statistics) {
    xml_io xml;
    statistics.write_xml(xml, xml_io::none);
    const std::string text = xml.encode().str();
    const size_t at = text.find("name=\"bhca-attempts\" value=\"");
    return at == text.npos ? -1 : std::atoi(text.c_str() + at + 28);
}

} // namespace

// Five attempts in each five-minute slot. The hour has twelve slots; when a new one begins, the
// oldest is dropped.
TEST(master_statistics, the_busy_hour_is_the_one_with_the_most_attempts) {
    stack_kernel kernel;
    running_time time;
    timed_serial self;
    master_statistics statistics(self, 1);
    for (int slot = 1; slot <= 13; ++slot) {
        for (int i = 0; i < 5; ++i)
            statistics.count_attempt();
        run_for(15000);
        EXPECT_EQ(busy_hour(statistics), std::min(slot, 12) * 5);
    }
    for (int slot = 0; slot < 12; ++slot)
        run_for(15000);
    EXPECT_EQ(busy_hour(statistics), 60);
    statistics.reset();
    EXPECT_EQ(busy_hour(statistics), 0);
}

} // namespace tarv_os

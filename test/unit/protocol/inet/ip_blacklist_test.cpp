#include "common/protocol/inet/ip_blacklist.h"

#include <gtest/gtest.h>

using namespace tarv_os;

TEST(ip_blacklist, keeps_an_address_for_its_lifetime_after_the_last_addition) {
    const ip_addr renewed = ip_addr::v4(192, 0, 2, 1);
    ip_addr other = renewed;
    other.bytes[0] = 0x20;
    ip_blacklist list(20);
    list.add(renewed, 100);
    EXPECT_FALSE(list.find(other));
    list.add(other, 100);
    list.add(renewed, 110);

    const struct {
        uint32_t now;
        bool has_renewed, has_other;
    } moments[] = {{110, true, true},  {119, true, true},   {120, true, false},
                   {129, true, false}, {130, false, false}, {131, false, false}};
    for (const auto& [now, has_renewed, has_other] : moments) {
        list.expire(now);
        EXPECT_EQ(list.find(renewed), has_renewed) << now;
        EXPECT_EQ(list.find(other), has_other) << now;
    }
}

TEST(ip_blacklist, starts_again_when_the_uptime_restarts) {
    const ip_addr before = ip_addr::v4(192, 0, 2, 1), after = ip_addr::v4(192, 0, 2, 2);
    ip_blacklist list(20);
    list.add(before, 600);
    list.add(after, 5);
    list.expire(24);
    EXPECT_FALSE(list.find(before));
    EXPECT_TRUE(list.find(after));
}

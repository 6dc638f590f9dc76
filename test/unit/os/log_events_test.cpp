#include "common/os/log_events.h"

#include <gtest/gtest.h>

using namespace tarv_os;

TEST(log_packet, starts_with_its_source_and_the_low_bits_of_the_number) {
    EXPECT_EQ(log_event_packet_printf("CALL", 70000, "%s=%u", "legs", 2).data.str(),
              "CALL 4464 legs=2");
    EXPECT_EQ(log_event_packet_prefix("CDR", 1, packet("text")).data.str(), "CDR 1 text");
}

TEST(log_packet, cuts_off_a_long_line) {
    const std::string fits(991, 'x');
    EXPECT_EQ(log_event_packet_printf("LOG0", 10, "%s", fits).data.str(), "LOG0 10 " + fits);
    EXPECT_EQ(log_event_packet_printf("LOG0", 10, "%s", fits + "yz").data.str(), "LOG0 10 " + fits);
}

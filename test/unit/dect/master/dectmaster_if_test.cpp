// Services of the DECT master that only other modules of the device use.
#include "test/unit/expect_has.h"
#include "test/unit/rig/dect/dect_master_rig.h"

#include <gtest/gtest.h>

namespace tarv_os {

namespace {

struct status_line final : dectmaster_call_monitor {
    const char* wanted = nullptr;
    std::string notifications;

    bool claims(dectmaster_ep&, const text& status, uint32_t a, uint32_t b) override {
        notifications += lib_string("%s %u %u ", status, a, b);
        return status == wanted;
    }
};

} // namespace

TEST(dectmaster_if, the_first_monitor_that_claims_a_status_line_gets_it) {
    dect_master_rig rig;
    rig.add_handset("anna", "10", "000010000011");
    dectmaster_ep& anna = *rig.master().find_ep_by_number("10");
    status_line first{}, second{};
    first.wanted = "parked";
    rig.master().add_call_monitor(first);
    rig.master().add_call_monitor(second);
    EXPECT_TRUE(rig.master().call_monitor_claims(anna, "parked", 1, 2));
    EXPECT_FALSE(rig.master().call_monitor_claims(anna, "busy", 3, 4));
    EXPECT_EQ(first.notifications, "parked 1 2 busy 3 4 ");
    EXPECT_EQ(second.notifications, "busy 3 4 ");
}

TEST(dectmaster_if, radios_are_notified_when_the_device_becomes_a_mobility_master) {
    dect_master_rig rig;
    const dect_test_radio radio = rig.add_radio("hall-1");
    std::ignore = radio.received();
    rig.master().set_dev_mm_support(1);
    serial_queue_run();
    EXPECT_HAS(radio.received(), " dev-mm-support=\"1\"");
    rig.master().set_dev_mm_support(1);
    serial_queue_run();
    EXPECT_EQ(radio.received(), "");
}

} // namespace tarv_os

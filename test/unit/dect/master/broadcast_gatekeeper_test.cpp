#include "test/unit/rig/dect/dect_master_rig.h"

#include <gtest/gtest.h>

namespace tarv_os {

namespace {

constexpr char gatekeeper[] = "DECT+"; // the second of the master's gatekeepers with that name
constexpr ip_addr own_device = ip_addr::v4(127, 0, 0, 1);

ip_addr place(uint8_t n) {
    return ip_addr::v4(192, 0, 2, n);
}

struct broadcast_rig : dect_master_rig {
    using dect_master_rig::dect_master_rig;

    dect_test_radio add(const std::string& name, const ip_addr& from) {
        return register_at(gatekeeper, "RADIO-BC:" + name, {.addr = from, .authenticated = 1});
    }
    void fill() {
        for (uint8_t n = 1; n <= 10; ++n)
            add(lib_string("r-%u:x", n), place(n));
    }
    // Returns the address to which a refused radio is redirected.
    template <class Reject>
    ip_addr sent_to() {
        return radios().gatekeeper_of(gatekeeper).last<Reject>().addr;
    }
    std::string discover(const std::string& alias, const ip_addr& from) {
        event_recorder<>& at = radios().gatekeeper_of(gatekeeper);
        packet aliases;
        alias_list_put_h323(aliases, alias);
        std::ignore = at.received();
        at.send_bound(ras_event_discovery{.addr = from, .alias = aliases});
        serial_queue_run();
        return at.received();
    }
};

} // namespace

TEST(broadcast_gatekeeper, serves_ten_radios_and_redirects_others_to_them) {
    broadcast_rig rig;
    const std::string empty = rig.command("bc-regs");
    EXPECT_EQ(empty.substr(0, 27), "<bc-regs src=\"DECTMASTER-BC") << empty;
    EXPECT_EQ(empty.substr(empty.find("\" ")), "\" count=\"0\"/>\r\n");

    rig.fill();
    EXPECT_EQ(rig.add("r-11", place(11)).reference, 0u);
    EXPECT_EQ(rig.sent_to<ras_event_registration_reject>(), place(10)) << "the last of equals";
    EXPECT_EQ(rig.discover("RADIO-BC:r-12", place(12)), "RAS_DISCOVERY_CONFIRM");
    EXPECT_EQ(rig.discover("radio-bc:r-0", own_device), "RAS_DISCOVERY_REJECT");
    EXPECT_EQ(rig.sent_to<ras_event_discovery_reject>(), place(1)) << "the first of equals";
    EXPECT_NE(rig.command("bc-regs").find("count=\"12\">\r\n<reg name=\"r-1\" ip=\"192.0.2.1\" "
                                          "count=\"1\" out-calls=\"0\"/>\r\n"),
              std::string::npos)
        << rig.command("bc-regs");
}

TEST(broadcast_gatekeeper, knows_the_number_of_radios_below_each_radio) {
    broadcast_rig rig;
    const dect_test_radio radio = rig.add("r-1", place(1));
    fake_signaling& signaling = rig.radios().signaling_of("DECTMASTER-SIG-RADIO-BC");
    signaling.send_bound(ras_event_tarvelonics_data{
        .reference = radio.reference, .data = write_dect_message(broadcast_count{5})});
    serial_queue_run();
    EXPECT_NE(rig.command("bc-regs").find("count=\"6\""), std::string::npos);
    radio.leave();
    EXPECT_NE(rig.command("bc-regs").find("count=\"0\""), std::string::npos);
}

TEST(broadcast_gatekeeper, a_radio_that_registers_again_keeps_its_place) {
    broadcast_rig rig;
    rig.fill();
    const context_t last =
        rig.radios().gatekeeper_of(gatekeeper).last<ras_event_registration_confirm>().reference;
    const dect_test_radio again =
        rig.register_at(gatekeeper, "RADIO-BC:r-10:x",
                        {.addr = place(10), .verify = true, .authenticated = 1, .refreshed = last});
    EXPECT_EQ(again.reference, last);
}

TEST(broadcast_gatekeeper, refuses_unauthenticated_radios) {
    broadcast_rig rig;
    EXPECT_EQ(rig.register_at(gatekeeper, "RADIO-BC:r-1", {}).reference, 0u);
    EXPECT_EQ(rig.register_at(gatekeeper, "RADIO:r-1", {.authenticated = 1}).reference, 0u);
    EXPECT_EQ(rig.discover("RADIO:r-1", place(1)), "RAS_DISCOVERY_REJECT");
}

TEST(broadcast_gatekeeper, refuses_all_radios_while_another_master_is_active) {
    broadcast_rig standby("/mode STANDBY");
    EXPECT_EQ(standby.add("r-1", place(1)).reference, 0u);
    EXPECT_EQ(standby.discover("RADIO-BC:r-1", place(1)), "RAS_DISCOVERY_REJECT");
}

} // namespace tarv_os

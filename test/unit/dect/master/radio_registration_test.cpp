#include "common/dect/master/radios/radio_table.h"
#include "common/voip/voip_options.h"
#include "test/unit/expect_has.h"
#include "test/unit/rig/dect/dect_master_rig.h"

#include <gtest/gtest.h>

namespace tarv_os {

namespace {

constexpr char config[] = "<master cmd=\"info\" id=\"0\" region-code=\"\" dev-mm-support=\"0\"/>\n";

// The radios as the administration shows them, without their counters.
std::string shown_radios(dect_master_rig& rig) {
    std::string page = rig.command("xml-radios");
    std::string all;
    for (size_t at = 0; (at = page.find("<radio ", at)) != page.npos; ++at) {
        const size_t end = page.find('>', at);
        all += page.substr(at + 7, end - at - 7 - (page[end - 1] == '/')) + "\n";
    }
    return all;
}

const std::string& system_of(dect_master_rig& rig) {
    static std::string name;
    return name = rig.users().system_name();
}

packet two_aliases(const std::string& first, const std::string& id) {
    packet aliases;
    alias_list_put_h323(aliases, first);
    alias_list_put_e164(aliases, id);
    return aliases;
}

} // namespace

TEST(radio_gatekeeper, is_found_only_by_radios_and_standbys) {
    dect_master_rig rig;
    event_recorder<>& gatekeeper = rig.radios().gatekeeper_of(system_of(rig));
    for (const auto& [alias, confirmed] :
         {std::pair{"radio:ZB11-01", true}, std::pair{"MASTER-standby:box", true},
          std::pair{"MASTER:box", false}, std::pair{"", false}}) {
        packet aliases;
        if (*alias)
            alias_list_put_h323(aliases, alias);
        gatekeeper.forget();
        gatekeeper.send_bound(ras_event_discovery{
            .context = 5, .addr = ip_addr::v4(192, 0, 2, 20), .port = 1717, .alias = aliases});
        serial_queue_run();
        EXPECT_EQ(gatekeeper.received(),
                  confirmed ? "RAS_DISCOVERY_CONFIRM" : "RAS_DISCOVERY_REJECT")
            << alias;
    }
}

TEST(radio_gatekeeper, a_radio_registers_leaves_and_returns_with_a_new_name) {
    dect_master_rig rig;
    const dect_test_radio lobby =
        rig.register_at(system_of(rig), "",
                        {.addr = ip_addr::v4(192, 0, 2, 20),
                         .port = 1717,
                         .alias = two_aliases("RADIO:lobby-1234", "3"),
                         .product = octets(byte_view(std::string_view("ZB11:Lobby"))),
                         .authenticated = 1});
    EXPECT_NE(lobby.reference, 0u);
    EXPECT_EQ(lobby.received(), config);
    EXPECT_EQ(rig.vars.value("DECT/RADIOS", "lobby-1234"), "3,ZB11:Lobby");
    lobby.send(radio_status{.info = "on air", .ldap = "Up", .busy = true});
    EXPECT_EQ(
        shown_radios(rig),
        "name=\"lobby-1234\" id=\"3\" static=\"true\" product=\"Lobby\" addr=\"192.0.2.20\" "
        "uptime=\"0\" info=\"on air\" version=\"\" ldap=\"Up\" busy=\"true\" region-code=\"\"\n");

    EXPECT_EQ(rig.add_radio("hall-1234").reason, 40) << "the same device";
    lobby.leave();
    EXPECT_EQ(shown_radios(rig),
              "name=\"lobby-1234\" id=\"3\" static=\"true\" product=\"Lobby\" region-code=\"\"\n");

    const dect_test_radio hall = rig.add_radio("hall-1234");
    EXPECT_EQ(rig.vars.value("DECT/RADIOS", "lobby-1234"), "(none)");
    EXPECT_EQ(rig.vars.value("DECT/RADIOS", "hall-1234"), "3,");
    hall.leave();
    EXPECT_NE(rig.add_radio("HALL-1234", ":9").reference, 0u) << "letters don't count";
}

// A radio that brings its own id is removed when it leaves.
TEST(radio_gatekeeper, removes_dynamic_radios_that_leave) {
    dect_master_rig rig("/mode ACTIVE /pari-active");
    const dect_test_radio radio = rig.add_radio("van-1", ":77,x");
    EXPECT_EQ(shown_radios(rig).substr(0, 32), "name=\"van-1\" id=\"77\" dyn=\"true\" ");
    radio.leave();
    EXPECT_EQ(shown_radios(rig), "");
    EXPECT_EQ(rig.vars.value("DECT/RADIOS", "van-1"), "(none)");
}

TEST(radio_gatekeeper, a_refused_radio_leaves_no_trace) {
    dect_master_rig rig("/mode ACTIVE", dect_master_rig::stacks::played, "1 TEST IP4 AIRSYNC");
    EXPECT_EQ(rig.add_radio("hall-1234").reason, 43);
    EXPECT_EQ(shown_radios(rig), "");
    EXPECT_EQ(rig.vars.value("DECT/RADIOS", "hall-1234"), "(none)");
}

// The identity of an unconfigured radio is unproven, so it may only wait for its configuration.
TEST(radio_gatekeeper, an_unconfigured_radio_gets_its_configuration_and_nothing_else) {
    dect_master_rig rig;
    rig.add_handset("anna", "10", "000010000011");
    const dect_test_radio known = rig.add_radio("ZB11-01");
    std::ignore = known.received();
    const dect_test_radio unconfigured =
        rig.register_at("RADIOS-UNINIT", "RADIO:ZB11-02",
                        {.product = octets(byte_view(std::string_view("ZB11:\1Hall"))),
                         .version = octets("\1x", 2)});
    EXPECT_NE(unconfigured.reference, 0u);
    const std::string shown = shown_radios(rig);
    EXPECT_TRUE(str::contains(shown, "product=\"Hall\"") && str::contains(shown, "version=\"x\""))
        << shown;
    unconfigured.send(users_request{.all = true, .sys_config = true});
    unconfigured.send(radio_request{.ipei = "000010000011", .ck_request = true});
    unconfigured.send(handset_added_ack{.ipei = "000010000011", .display = "x"});
    unconfigured.send(
        handset_location{.step = location_step::registration, .ipei = "000010000011"});
    EXPECT_EQ(unconfigured.received() + known.received(), "");

    event_recorder<>& gatekeeper = rig.radios().gatekeeper_of("RADIOS-UNINIT");
    gatekeeper.forget();
    rig.command("xml-radios /add ZB11-02 /save OK /radio-id 4");
    const auto& given = gatekeeper.last<ras_event_tarvelonics_data>();
    EXPECT_EQ(given.reference, unconfigured.reference);
    EXPECT_NE(given.data.str().find("<config master-ip=\""), std::string::npos);
    EXPECT_NE(given.data.str().find(" radio-id=\"4\""), std::string::npos);

    unconfigured.leave();
    EXPECT_EQ(shown_radios(rig).find("ZB11-02"), std::string::npos);
}

// An unauthenticated device can't block a radio by registering under its name or serial number.
TEST(radio_gatekeeper, an_unauthenticated_device_gives_way_to_a_radio) {
    dect_master_rig rig;
    rig.add_radio("lobby-1").leave();
    for (const char* taken : {"hall-1", "roof-2"})
        EXPECT_NE(rig.register_at("RADIOS-UNINIT", std::string("RADIO:") + taken).reference, 0u);
    EXPECT_NE(rig.add_radio("lobby-1").reference, 0u);
    EXPECT_NE(rig.add_radio("roof-2").reference, 0u);
    EXPECT_EQ(shown_radios(rig).find("name=\"roof-2\" uninit"), std::string::npos);
}

// Unconfigured devices must not displace a radio that knows the password, and one host with many
// names must not displace other hosts.
TEST(radio_gatekeeper, limits_the_devices_that_wait_for_a_configuration) {
    for (const bool one_host : {false, true}) {
        dect_master_rig rig;
        const auto unconfigured = [&](unsigned number, unsigned host) {
            const auto low = [&](int bits) { return static_cast<uint8_t>(host >> bits); };
            return rig.register_at("RADIOS-UNINIT", lib_string("RADIO:ZB11-%u", number),
                                   {.addr = ip_addr::v4(10, 0, low(8), low(0)), .port = 1719});
        };
        rig.add_radio("hall-a");
        const dect_test_radio first = unconfigured(1, 1);
        for (unsigned number = 2; number < 2100; ++number)
            ASSERT_NE(unconfigured(number, one_host ? 2 : number).reference, 0u) << number;
        EXPECT_EQ(unconfigured(2100, 2100).reason, one_host ? 0 : 52);
        EXPECT_EQ(str::contains(shown_radios(rig), "ZB11-2\""), !one_host);
        EXPECT_HAS(shown_radios(rig), "ZB11-1\"");
        EXPECT_NE(rig.add_radio("roof-b").reference, 0u);
        first.leave();
        EXPECT_EQ(unconfigured(2101, 2101).reason, one_host ? 0 : 52);
    }
}

TEST(radio_gatekeeper, refuses_unconfigured_radios_when_it_has_no_place) {
    const struct {
        const char *options, *alias;
        uint16_t reason;
    } rows[] = {{"/mode DEPLOY", "x", 46},
                {"/mode ACTIVE", "radio:ZB11-02", 0},
                {"/mode ACTIVE", "RADIO:ZB11-01", 47}};
    for (const auto& [options, alias, reason] : rows) {
        dect_master_rig rig(options);
        rig.add_radio("ZB11-01");
        const dect_test_radio made = rig.register_at("RADIOS-UNINIT", alias);
        EXPECT_EQ(made.reference, 0u) << alias;
        EXPECT_EQ(made.reason, reason) << alias;
    }
}

TEST(radio_gatekeeper, forwards_messages) {
    dect_master_rig rig("/mode ACTIVE /pari-active");
    const dect_test_radio a = rig.add_radio("ZB11-01"), b = rig.add_radio("ZB11-02"),
                          c = rig.add_radio("ZB11-03");
    for (const dect_test_radio* radio : {&a, &b, &c})
        std::ignore = radio->received();
    a.send(handset_added_ack{.ipei = "000010000011", .display = "Anna"});
    EXPECT_EQ(a.received(), "");
    EXPECT_EQ(b.received(), "<add_ack ipei=\"000010000011\" dsp=\"Anna\"/>\n");
    EXPECT_EQ(c.received(), "<add_ack ipei=\"000010000011\" dsp=\"Anna\"/>\n");

    rig.airsync().forget();
    a.say_text("<airsync x=\"1\"/>");
    EXPECT_EQ(rig.airsync().last<sig_event_airsync_data>().data.str(), "<airsync x=\"1\"/>");
    EXPECT_EQ(rig.airsync().last<sig_event_airsync_data>().name, "ZB11-01");
    rig.airsync().send_bound(
        sig_event_airsync_data{.data = packet("<airsync y=\"2\"/>"), .name = "ZB11-02"});
    serial_queue_run();
    EXPECT_EQ(a.received() + c.received(), "");
    EXPECT_EQ(b.received(), "<airsync y=\"2\"/>\n");
}

TEST(radio_supervision, reports_a_missing_radio_once) {
    dect_master_rig rig;
    const dect_test_radio radio = rig.add_radio("ZB11-01");
    rig.add_radio("STANDBY").leave();
    run_for(15000);
    EXPECT_EQ(rig.alarms(), "");
    radio.leave();
    run_for(8999);
    EXPECT_EQ(rig.alarms(), "");
    run_for(1);
    EXPECT_EQ(rig.alarms(), "+30204 DECT: ZB11-01\n");
    rig.add_radio("ZB11-02");
    EXPECT_EQ(rig.alarms(), "");
    rig.add_radio("ZB11-01");
    EXPECT_EQ(rig.alarms(), "-30204 DECT: ZB11-01\n");
}

TEST(radio_supervision, the_alarm_ends_when_an_administrator_deletes_the_missing_radio) {
    dect_master_rig rig;
    const dect_test_radio radio = rig.add_radio("ZB11-01");
    run_for(15000);
    radio.leave();
    run_for(9000);
    EXPECT_EQ(rig.alarms(), "+30204 DECT: ZB11-01\n");
    rig.command("xml-radios /del ZB11-01");
    EXPECT_EQ(rig.alarms(), "-30204 DECT: ZB11-01\n");
}

} // namespace tarv_os

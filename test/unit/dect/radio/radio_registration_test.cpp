// The masters of a radio: the configured one, additional ones, and those that a master refers to.
#include "test/unit/expect_has.h"
#include "test/unit/rig/dect/dect_radio_rig.h"

#include <gtest/gtest.h>

namespace tarv_os {

static const ip_addr second = ip_addr::v4(192, 0, 2, 2), third = ip_addr::v4(192, 0, 2, 3);

static dect_message referral_to(const ip_addr& master, const char* ipei, const char* name = "TWO") {
    return referral_message{
        .handsets = {{.ipei = ipei, .ar_request = true, .name = name, .addr = master}}};
}

TEST(dect_radio_masters, a_master_found_by_referral_is_asked_for_its_handset_and_left_when_unused) {
    dect_radio_rig rig;
    rig.master().come_up();
    const dect_test_master primary = rig.master();
    primary.send(users_message(users_sys_config{packet("<dect sys-id='1'/>")}));
    rig.send_from_air(sig_event_dect_req{.ipei = std::string("000010000011"), .ar_request = 1});
    primary.send(referral_to(second, "000010000011"));
    primary.send(referral_to(third, "000010000012", "THREE"));
    EXPECT_EQ(rig.stack().count("DECTRADIO-SIG-MASTER"), 3u);
    EXPECT_EQ(rig.master().signaling.config.port, 1730);

    const auto& signalings = rig.stack().signalings;
    const auto named = std::ranges::find_if(
        signalings, [](const auto& each) { return each->config.gk_id == "TWO"; });
    const dect_test_master there{**named};
    EXPECT_EQ(there.signaling.config.port, 1728);
    EXPECT_EQ(there.received(), "");
    there.come_up({.addr = second});
    EXPECT_EQ(there.received(),
              "<radio cmd=\"request\" ipei=\"000010000011\" ar-request=\"true\"/>\n"
              "<radio><sync master=\"true\"/><info region-code=\"\"/></radio>\n");

    // The master announces a handset and then deletes it, so the radio no longer needs this master.
    there.send(users_message(
        users_handsets{.command = users_command::response,
                       .handsets = {{.ipei = "000010000011", .subscription = octets("\1", 1)}}}));
    there.send(users_message(
        users_handsets{.command = users_command::remove, .handsets = {{.ipei = "000010000011"}}}));
    EXPECT_EQ(rig.stack().count("DECTRADIO-SIG-MASTER"), 2u);
    primary.send(referral_to(second, "000010000011"));
    EXPECT_EQ(rig.master().signaling.config.port, 1728);
}

TEST(dect_radio_masters, a_known_master_is_not_added_again) {
    dect_radio_rig rig("/master 192.0.2.1 /alt-master 192.0.2.9");
    rig.master().come_up();
    const dect_test_master primary = rig.master();
    const struct {
        ip_addr addr, alternate;
        size_t registrations;
    } rows[] = {
        {ip_addr::v4(192, 0, 2, 1), {}, 1},
        {ip_addr::v4(192, 0, 2, 9), {}, 1},
        {third, ip_addr::v4(192, 0, 2, 1), 1},
        {{}, {}, 1},
        {second, {}, 2},
        {second, third, 2},
        {third, second, 2},
        {third, {}, 3},
    };
    for (const auto& row : rows) {
        primary.send(referral_message{
            .masters = {{.id = "2", .name = "TWO", .addr = row.addr, .alternate = row.alternate}}});
        EXPECT_EQ(rig.stack().count("DECTRADIO-SIG-MASTER"), row.registrations);
    }
}

TEST(dect_radio_masters, a_handset_selects_a_master_by_its_id) {
    using outcome = radio_masters::choice::outcome;
    dect_radio_rig rig;
    const dect_test_master primary = rig.master();
    primary.come_up();
    primary.send(radio_info{.id = "1"});
    rig.add_handset({.ipei = "000010000011"});
    primary.send(referral_message{.masters = {{.id = "2", .name = "TWO", .addr = second}}});
    const dect_test_master other = rig.master();
    const auto choose = [&](const char* id, const char* ipei = "000010000011") {
        std::ignore = primary.received();
        const outcome result = rig.radio().masters.select_master(id, ipei).result;
        serial_queue_run();
        return result;
    };
    EXPECT_EQ(choose("1"), outcome::use);
    EXPECT_EQ(choose("1", "000010000012"), outcome::unusable);
    EXPECT_EQ(choose("2"), outcome::ask_again);
    EXPECT_EQ(primary.received(), "<radio cmd=\"request\" id=\"2\"/>\n");
    other.come_up({.addr = second, .standby = true});
    other.send(radio_info{.id = "2"});
    EXPECT_EQ(choose("2"), outcome::unusable);
    other.come_up({.addr = second});
    std::ignore = other.received();
    EXPECT_EQ(choose("2"), outcome::ask_again); // the handset moves to that master
    EXPECT_EQ(primary.received(), "<users cmd=\"subscription\" ipei=\"000010000011\"/>\n");
    EXPECT_EQ(other.received(), "<users cmd=\"subscription\" ipei=\"000010000011\" login=\"true\" "
                                "subs=\"010203\"/>\n<lu ipei=\"000010000011\"/>\n");
    EXPECT_EQ(choose("2"), outcome::use);

    // The handset leaves its master, and wants to return while the registration there is ending.
    std::ignore = primary.received();
    radio_masters& masters = rig.radio().masters;
    EXPECT_EQ(masters.select_master("1", "000010000011").result, outcome::ask_again);
    EXPECT_EQ(masters.select_master("2", "000010000011").result, outcome::ask_again);
    serial_queue_run();
    EXPECT_HAS(primary.received(), "<radio cmd=\"request\" id=\"2\"/>");
    EXPECT_EQ(rig.stack().count("DECTRADIO-SIG-MASTER"), 1u);
}

// If a deleted handset could select a master, the radio would keep its registration there forever.
TEST(dect_radio_masters, a_deleted_handset_still_known_to_the_air_side_selects_no_master) {
    dect_radio_rig rig;
    const dect_test_master primary = rig.master();
    primary.come_up();
    primary.send(users_message(users_sys_config{packet("<dect sys-id='1'/>")}));
    rig.add_handset({.ipei = "000010000011"});
    primary.send(referral_message{.masters = {{.id = "2", .name = "TWO", .addr = second}}});
    rig.master().come_up({.addr = second});
    rig.master().send(radio_info{.id = "2"});
    primary.send(users_message(
        users_handsets{.command = users_command::remove, .handsets = {{.ipei = "000010000011"}}}));
    EXPECT_EQ(rig.radio().masters.select_master("2", "000010000011").result,
              radio_masters::choice::outcome::unusable);
}

TEST(dect_radio_masters, a_radio_with_its_own_handsets_waits_for_all_lists) {
    dect_radio_rig rig("/master 192.0.2.1 /add 192.0.2.2,,TWO,secret", "0");
    const dect_test_master extra = rig.master();
    const dect_test_master primary{*rig.stack().signalings[0]};
    const auto complete = [](const dect_test_master& master) {
        master.send(users_message(
            users_handsets{.command = users_command::overwrite, .first = true, .last = true}));
    };
    primary.come_up();
    extra.come_up({.addr = second});
    EXPECT_EQ(extra.received(), "<users cmd=\"request\" all=\"true\"/>\n");
    complete(primary);
    EXPECT_EQ(rig.command("dect-state"), "<dect-state state=\"Down\"/>");
    complete(extra);
    EXPECT_EQ(rig.command("dect-state"), "<dect-state state=\"Up\"/>");
    EXPECT_HAS(rig.air().received(), "SIG_DECT_MASTER_UP");

    primary.send(radio_info{.id = "1"});
    extra.send(radio_info{.id = "1"});
    EXPECT_HAS(rig.command("xml-info"), " master-id-error=\"true\"");
    extra.go_down();
    EXPECT_HAS(rig.air().received(), "SIG_DECT_ANY_MASTER_DOWN");
    EXPECT_EQ(rig.command("dect-state"), "<dect-state state=\"Down\"/>");
    extra.come_up({.addr = second});
    std::ignore = rig.air().received();
    complete(extra);
    EXPECT_HAS(rig.air().received(), "SIG_DECT_CONFIG_RADIO");
}

TEST(dect_radio_masters, unreachable_masters_do_not_share_an_id) {
    dect_radio_rig rig("/master 192.0.2.1 /add 192.0.2.2,,TWO,secret:192.0.2.3,,THREE,secret", "0");
    const dect_test_master primary{*rig.stack().signalings[0]};
    primary.come_up();
    primary.send(radio_info{.id = "1"});
    EXPECT_LACKS(rig.command("xml-info"), "master-id-error");
}

// A master refers to another one for a handset. If that master doesn't accept the handset, the
// radio must not wait for its list of handsets.
TEST(dect_radio_masters, a_radio_with_its_own_handsets_forgets_masters_that_have_left) {
    dect_radio_rig rig(dect_radio_rig::one_master, "0");
    const dect_test_master primary = rig.master();
    primary.come_up();
    primary.send(referral_to(second, "000010000011"));
    rig.master().come_up({.addr = second});
    primary.send(users_message(
        users_handsets{.command = users_command::overwrite, .first = true, .last = true}));
    EXPECT_EQ(rig.command("dect-state"), "<dect-state state=\"Down\"/>");
    rig.master().send(handset_reject{{"000010000011"}});
    EXPECT_EQ(rig.stack().count("DECTRADIO-SIG-MASTER"), 1u);
    EXPECT_EQ(rig.command("dect-state"), "<dect-state state=\"Up\"/>");
}

TEST(dect_radio_masters, losing_a_master_takes_the_radio_off_the_air_after_two_minutes) {
    dect_radio_rig rig;
    rig.master().come_up();
    rig.master().send(users_message(users_sys_config{packet("<dect sys-id='1'/>")}));
    rig.add_handset({.ipei = "000010000011"});
    std::ignore = rig.events_to_air();
    rig.master().go_down();
    EXPECT_EQ(rig.events_to_air(), "SIG_DECT_MASTER_DOWN\nSIG_DECT_AUX_MASTER_DOWN(ref=0x1)\n");
    run_for(5999);
    rig.master().come_up();
    EXPECT_EQ(rig.events_to_air(), "SIG_DECT_MASTER_UP\nSIG_DECT_AUX_MASTER_UP(ref=0x1)\n");
    rig.master().go_down();
    std::ignore = rig.events_to_air();
    run_for(6000);
    EXPECT_EQ(rig.events_to_air(), "SIG_DECT_DEACTIVATE_RADIO\n");
    for (int losses = 2; losses <= 101; ++losses) {
        rig.master().go_down();
        EXPECT_EQ(str::contains(rig.events_to_air(), "SIG_DECT_LOCATION_CANCEL, err=1\n"),
                  losses == 100);
    }
}

// With the option "/pari-active" each master assigns a number to the radio.
TEST(dect_radio_masters, the_primary_master_assigns_the_number_of_the_radio) {
    dect_radio_rig rig("/master 192.0.2.1 /add 192.0.2.2,,TWO,secret");
    const dect_test_master extra = rig.master(), primary{*rig.stack().signalings[0]};
    packet by_primary, by_extra;
    alias_list_put_h323(by_primary, "5");
    alias_list_put_h323(by_extra, "17");
    primary.come_up({.addr = ip_addr::v4(192, 0, 2, 1), .alias = by_primary});
    extra.come_up({.addr = second, .alias = by_extra});
    EXPECT_HAS(rig.command("xml-info"), " rfpi=\"5\"");
}

TEST(dect_radio_masters, a_new_system_password_is_used_when_the_registration_is_lost) {
    dect_radio_rig rig;
    const dect_test_master master = rig.master();
    master.come_up();
    std::ignore = master.signaling.received();
    rig.vars.create_text("PBX0", "PWD", -1, "new");
    serial_queue_run();
    EXPECT_EQ(master.signaling.received(), "");
    master.go_down();
    EXPECT_EQ(master.signaling.received(), "RAS_UPDATE_KEY");

    // A radio with a password of its own keeps it.
    rig.vars.create_text("RADIO", "MASTERPWD", -1, "its own");
    modman::cmd_cmdline("DECT dectradio SECOND H323 1 - - USERS CMD0 8 4 /master 192.0.2.1");
    serial_queue_run();
    const dect_test_master of_second = rig.master();
    of_second.come_up();
    std::ignore = of_second.signaling.received();
    rig.vars.create_text("PBX0", "PWD", -1, "newer");
    serial_queue_run();
    of_second.go_down();
    EXPECT_EQ(of_second.signaling.received(), "");
}

TEST(dect_radio_masters, losing_an_additional_master_does_not_count_as_losing_the_primary_one) {
    dect_radio_rig rig("/master 192.0.2.1 /add 192.0.2.2,,TWO,secret");
    const dect_test_master extra = rig.master(), primary{*rig.stack().signalings[0]};
    primary.come_up();
    std::ignore = rig.events_to_air();
    extra.go_down();
    EXPECT_EQ(rig.events_to_air(), "");
    primary.go_down();
    EXPECT_EQ(rig.events_to_air(), "SIG_DECT_MASTER_DOWN\n");
}

TEST(dect_radio_masters, a_radio_without_a_master_finds_one_and_follows_it) {
    dect_radio_rig rig("");
    const dect_test_master search = rig.master("DECTRADIO-DISCOVER");
    EXPECT_EQ(search.signaling.config.gk_id, "RADIOS-UNINIT");
    for (uint8_t host = 1; host <= 31; ++host)
        for (const bool again : {false, true})
            search.signaling.send_bound(ras_event_discovery_confirm{
                .context = again, .addr = ip_addr::v4(192, 0, 2, host)});
    serial_queue_run();
    EXPECT_EQ(rig.stack().count("DECTRADIO-UNINIT-MASTER"), 30u);

    const dect_test_master found = rig.master("DECTRADIO-UNINIT-MASTER");
    found.go_down(35);
    found.go_down(1);
    EXPECT_HAS(rig.command("xml-info"),
               "state=\"Down\" reason-code=\"0x23\" reason=\"Firmware versions are "
               "not compatible.\"");
    found.come_up();
    rig.vars.create_text("DHCP0", "CFG-MODE", -1, "automatic");
    found.send(radio_setup{.master = ip_addr::v4(192, 0, 2, 1),
                           .name = "DECT A",
                           .password = "a secret of many letters",
                           .device_name = "Kitchen /x",
                           .sync_master = "3",
                           .sync_region = "2",
                           .variables = {{"X", "Y", "z"}}});
    EXPECT_EQ(rig.vars.value("RADIO", "MASTERPWD"), std::string("a secret of man\0", 16));
    EXPECT_EQ(rig.vars.value("X", "Y"), "z");
    const std::vector<std::string> lines{
        "rem DECT RADIO /disable /master-name /master /alt-master /radio-id /sync-master "
        "/alt-sync-master",
        "add DECT RADIO /master-name DECT+A /master 192.0.2.1 /sync-master 3",
        "rem CMD0 /name",
        "add CMD0 /name Kitchen+%2Fx",
        "rem HTTP0 /home",
        "add RFPINIT0 /sync-region 2",
        "rem DHCP0 /mode",
        "add DHCP0 /mode client",
        "write",
        "reset"};
    EXPECT_EQ(rig.commands().commands, lines);
}

} // namespace tarv_os

// The relay's options page, its interfaces as an SNMP agent sees them, and the alarms of its ports.
#include "common/os/log_events.h"
#include "common/os/mib.h"
#include "test/unit/expect_has.h"
#include "test/unit/relay/services_rig.h"

#include <gtest/gtest.h>

namespace tarv_os {
namespace {

TEST(relay_admin, the_options_page_stores_options_and_feature_codes) {
    const relay_surroundings given;
    const auto port = start_module<fake_signaling>("test_fake_signaling", "TEL1");
    const started_relay relay({"relayfty FTY", "interface TEL1 - - -"}, {});
    event_recorder<> browser;
    browser.partner = modman::find_serial("R0");
    browser.send(module_event_cmd{.data = packet(" form /save OK /log on /cdr-mode billing "
                                                 "/cfu *1*$%23 /cfu0 %2321%23 /-dnd on /cw .")});
    std::string lines;
    for (const event& e : std::exchange(browser.events, {})) {
        lines += e.as<module_event_config>()->data.str() + ';';
        browser.send(module_event_config_result{});
    }
    EXPECT_EQ(lines, "rem R0 /log /cdr-mode /cfu0 /cw;"
                     "add R0 /cdr-mode billing /cfu *1*$# /dnd . /dnd0 . /log;write;activate;");
    const std::string page = browser.last<module_event_cmd_result>().data.str();
    EXPECT_HAS(page, R"(<fty cfu="*21*$#")");
}

// A row is an interface, or an alias of an interface.
TEST(relay_admin, an_snmp_agent_reads_the_interfaces_and_their_phones) {
    const relay_surroundings given;
    const auto agent = start_module<event_recorder<>>("test_recording_log", "SNMP0");
    const auto port = start_module<isdn_port>("test_isdn_port", "BRI1");
    const started_relay relay({"gateway GW1 - /type ep /alias 20:anna,21", "interface BRI1 - - -"},
                              {});
    relay.stack().admit("20", {.addr = ip_addr::v4(192, 0, 2, 20)});
    agent->partner = modman::find_serial("R0");
    oid name = agent->last<mib_event_register>().prefix;
    std::string columns[10];
    for (;;) {
        agent->send(mib_event_getnext{.name = name});
        const auto& next = agent->last<mib_event_getnext_result>();
        if (next.err != mib_error::none)
            break;
        name = next.name;
        agent->send(mib_event_get{.name = name});
        const mib_var found =
            mib_var::from_packet(packet(agent->last<mib_event_get_result>().value));
        std::string& column = columns[name.decode().at(11)];
        if (const auto* number = std::get_if<uint32_t>(&found.value))
            column += lib_string("%i ", *number);
        else if (const auto* text = std::get_if<octets>(&found.value))
            column += lib_string("%s ", byte_view(*text).characters());
        else if (const auto* addr = std::get_if<ip_addr>(&found.value))
            column += lib_string("%a ", *addr);
    }
    const char* const expected[] = {
        "",         "GW1 GW1 GW1 - ", "2 2 0 1 ",         ":: 192.0.2.20 :: :: ",
        "0 1 0 0 ", "- 20 21 - ",     "GW1 anna - BRI1 ", "- - - - ",
        "1 1 1 2 ", "-1 1 2 -1 "};
    for (size_t i = 0; i < std::size(expected); ++i)
        EXPECT_EQ(columns[i], expected[i]) << i;
}

TEST(relay_admin, a_port_whose_line_is_down_raises_one_alarm) {
    const relay_surroundings given;
    const auto port = start_module<isdn_port>("test_isdn_port", "BRI1");
    started_relay relay({"interface BRI1 - - -"}, {});
    auto& log = dynamic_cast<event_recorder<>&>(*modman::find_serial("R0-LOG"));
    const auto report = [&](uint16_t state) {
        port->listener().send(sig_event_link_info{.state = state, .flag = true});
        return relay.command("regs") + log.received();
    };
    EXPECT_EQ(report(1), "IF - Up - BRI1\r\n");
    EXPECT_EQ(report(0), "IF - Down - BRI1\r\nLOG_ALARM");
    EXPECT_EQ(log.last<log_event_alarm>().source, "RELAY/BRI1");
    EXPECT_EQ(report(0), "IF - Down - BRI1\r\n");
    EXPECT_EQ(report(1), "IF - Up - BRI1\r\nLOG_ALARM_CLEAR");
}

TEST(relay_admin, the_alarm_for_a_lost_registration_ends_when_the_trunk_registers_again) {
    relay_rig rig({"gateway GW1 - /type gk-ep /addr 192.0.2.1 /alias 20"});
    rig.stack().reuses_signalings = true;
    auto& log = dynamic_cast<event_recorder<>&>(*modman::find_serial("R0-LOG"));
    rig.line("GW1").send_bound(ras_event_registration_down{});
    serial_queue_run();
    EXPECT_EQ(log.received(), "LOG_ALARM");
    rig.update({"gateway GW1 - /type gk-ep /addr 192.0.2.1 /alias 20 /name Town"});
    serial_queue_run(); // deletes the old interface
    EXPECT_EQ(log.received(), "") << "the trunk is still unregistered";
    rig.line("GW1").come_up({});
    EXPECT_EQ(log.received(), "LOG_ALARM_CLEAR");
}

} // namespace
} // namespace tarv_os

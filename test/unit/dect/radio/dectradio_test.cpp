#include "test/unit/expect_has.h"
#include "test/unit/rig/dect/dect_radio_rig.h"

#include <gtest/gtest.h>

namespace tarv_os {

TEST(dectradio, registers_at_its_master_and_notifies_the_air_side) {
    dect_radio_rig rig("/master 192.0.2.1 /master-name BUILDING");
    const signaling_config& config = rig.master().signaling.config;
    EXPECT_EQ(config.gk_id, "BUILDING");
    EXPECT_EQ(config.port, 1718);
    rig.master().come_up();
    EXPECT_EQ(rig.air().received(), "SIG_DECT_MASTER_UP SIG_DECT_ACTIVATE_RADIO");
    constexpr char status[] = "<radio><sync master=\"true\"/><stats calls-in=\"0\" "
                              "calls-out=\"0\" ho=\"0\" ho-failed=\"0\"/></radio>\n";
    EXPECT_EQ(rig.master().received(),
              status + std::string("<users cmd=\"request\" sys-config=\"true\"/>\n"
                                   "<radio cmd=\"request\" startup-config=\"true\"/>\n"));
    run_for(60 * 50 - 1);
    EXPECT_EQ(rig.master().received(), "");
    run_for(60 * 50);
    EXPECT_EQ(rig.master().received(), status);
}

TEST(dectradio, reports_its_state_to_its_masters) {
    dect_radio_rig rig("/master 192.0.2.1 /sync-master 3 /log", "0");
    rig.master().come_up();
    std::ignore = rig.master().received();
    rig.send_from_air(sig_event_link_info{.state = 5});
    rig.send_from_air(sig_event_link_info{.state = 7});
    std::ignore = rig.master().received();
    rig.vars.create_text("DECT", "VERSION", -1, "12");
    serial_queue_run();
    std::ignore = rig.master().received();
    rig.send_from_air(sig_event_link_info{.state = 9, .info = "warm"});
    EXPECT_EQ(rig.master().received(),
              "<radio busy=\"true\" info=\"warm\" dect-version=\"12\"><sync prim=\"3\" alt=\"0\" "
              "state=\"1\"/><stats calls-in=\"0\" calls-out=\"0\" ho=\"0\" ho-failed=\"0\"/>"
              "</radio>\n");
    EXPECT_EQ(rig.logged(),
              "DECT RADIO 0 Sync-Gained\nDECT RADIO 0 Radio-Busy\nDECT RADIO 0 warm\n");
}

TEST(dectradio, needs_a_restart_for_options_read_at_the_start) {
    const std::string start = "/master 192.0.2.1 /add 192.0.2.2,,TWO,a%3Ab:2001:db8::1,,THREE";
    const struct {
        std::string options;
        bool applied;
    } rows[] = {
        {start + " /log /trace", true},
        {start + " /output-power reduced", false},
        {start + " /radio-id 4", false},
        {"/master 192.0.2.1 /add 2001:db8::1,,THREE:192.0.2.2,,TWO,a%3Ab", true},
        {"/master 192.0.2.1 /add 192.0.2.2,,TWO,a%3Ab", false},
        {"/master 192.0.2.1", false},
    };
    for (const auto& row : rows) {
        dect_radio_rig rig(start);
        EXPECT_EQ(rig.stack().count("DECTRADIO-SIG-MASTER"), 3u);
        EXPECT_EQ(rig.update(row.options), row.applied) << row.options;
    }
}

TEST(dectradio, its_form_keeps_hidden_passwords_and_changes_others) {
    dect_radio_rig rig("/master 192.0.2.1 /add 192.0.2.2,,TWO,a%3Ab");
    rig.command("form /master-pwd ******** /add.name TWO /add.pwd ******** /add.ip 192.0.2.2 /add "
                "/add.name /add "
                "/add.name A%2C1 /add.pwd %2Fx /add.ip 2001:db8::1 /add.alt-ip 192.0.2.3 /add");
    EXPECT_EQ(rig.stored[1], "add DECT RADIO /add 192.0.2.2,,TWO,a%3Ab:2001:db8::1,192.0.2.3,"
                             "A%2C1,%2Fx");
    EXPECT_EQ(rig.vars.value("RADIO", "MASTERPWD"), "(none)");
    rig.stored.clear();
    rig.command("form /add.name TWO /add.pwd ******** /add.ip 192.0.2.4 /add "
                "/add.name NEW /add.pwd ******** /add.ip 192.0.2.2 /add");
    EXPECT_EQ(rig.stored[1], "add DECT RADIO /add 192.0.2.4,,TWO,a%3Ab:192.0.2.2,,NEW,a%3Ab");
    const std::string answer = rig.command("form /master-pwd a%20secret");
    EXPECT_EQ(rig.vars.value("RADIO", "MASTERPWD").c_str(), std::string("a secret"));
    EXPECT_HAS(answer, "master-pwd=\"********\"");
    EXPECT_HAS(answer, "reset=\"true\"");
    EXPECT_HAS(answer, "<add name=\"TWO\" pwd=\"********\" ip=\"192.0.2.2\"");
    EXPECT_FALSE(rig.update("/master 192.0.2.1 /add 192.0.2.2,,TWO,a%3Ab"));
    rig.command("form /master-pwd");
    EXPECT_EQ(rig.vars.value("RADIO", "MASTERPWD"), "(none)");
}

TEST(dectradio, shows_its_connection) {
    const auto shown = [](dect_radio_rig& rig) {
        const std::string form = rig.command("xml-info");
        const size_t at = form.find(" sync=") + 1;
        return form.substr(at, form.find('>', at) - at);
    };
    {
        dect_radio_rig rig("/disable /master 192.0.2.1");
        EXPECT_EQ(shown(rig), "sync=\"down\" status=\"Radio is disabled.\"");
    }
    {
        dect_radio_rig rig("");
        EXPECT_EQ(shown(rig),
                  "sync=\"down\" status=\"Radio is not configured and in discovery mode.\"");
    }
    dect_radio_rig rig;
    rig.master().go_down(40);
    EXPECT_EQ(shown(rig), "sync=\"down\" status=\"No connection to the Master.\" "
                          "reason-code=\"0x28\" reason=\"Duplicate registration.\"");
    rig.master().come_up();
    EXPECT_EQ(shown(rig), "sync=\"down\" reg=\"192.0.2.1\" bc-reg=\"::\"");
}

TEST(dectradio, notifies_the_air_side_when_all_streams_are_in_use) {
    dect_radio_rig rig("/master 192.0.2.1 /max-rtp-streams 2");
    const auto counter = [&] { return rig.command("call-counter"); };
    stream_in_use first(rig.radio().streams);
    {
        stream_in_use second(rig.radio().streams), third(rig.radio().streams);
        rig.radio().streams.check_limit();
        EXPECT_EQ(counter(), "<call-counter type=\"srtp\" current=\"3\" max=\"2\"/>");
        EXPECT_EQ(rig.events_to_air(), "SIG_DECT_BUSY(1)\n");
    }
    EXPECT_EQ(counter(), "<call-counter type=\"srtp\" current=\"1\" max=\"2\"/>");
    EXPECT_EQ(rig.events_to_air(), "SIG_DECT_BUSY(0)\n");
}

TEST(dectradio, traces_the_parts_selected_by_letters) {
    const struct {
        const char* options;
        uint32_t mask;
        bool events;
    } rows[] = {{"", 1, false},
                {"/trace", 0x1ac3, true},
                {"/trace /trace-mask gq", 0x113, false},
                {"/trace /trace-mask a", 0xffff, true},
                {"/trace-mask a", 1, false}};
    dect_radio_rig rig;
    for (const auto& row : rows) {
        rig.update(std::string(dect_radio_rig::one_master) + " " + row.options);
        EXPECT_EQ(rig.radio().trace_mask, row.mask);
        EXPECT_EQ(rig.radio().self.trace, row.events);
    }
}

} // namespace tarv_os

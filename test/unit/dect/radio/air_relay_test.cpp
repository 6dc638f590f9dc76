// Messages that a radio passes between its air side and its masters.
#include "test/unit/rig/dect/dect_radio_rig.h"

#include <gtest/gtest.h>

namespace tarv_os {

static const std::string relayed_handset = "000010000011", unknown_handset = "000010000099";

// A registered radio that knows one handset, with the reference 1.
struct dect_relay_rig : dect_radio_rig {
    explicit dect_relay_rig(const std::string& argument = "1")
        : dect_radio_rig(one_master, argument) {
        master().come_up();
        master().send(users_message(users_sys_config{packet("<dect sys-id='1'/>")}));
        add_handset({.ipei = relayed_handset,
                     .display = "Anna",
                     .e164 = "11",
                     .fc = "cfu=12,mwi=3:2:1:77"});
        std::ignore = master().received();
        std::ignore = events_to_air();
    }
};

TEST(dect_air_relay, passes_handset_events_to_their_master) {
    dect_relay_rig rig;
    const context_t ref = rig.handset(relayed_handset).reference;
    const octets key("\1\2", 2), subscription("\1\2\3\4", 4);
    const struct {
        event from_air;
        const char* to_master;
    } rows[] = {
        {sig_event_dect_add_ack{ref, "Anna"}, "<add_ack ipei=\"000010000011\" dsp=\"Anna\"/>\n"},
        {sig_event_dect_location_update{ref, 4, 6, 20, 2, 1, 3},
         "<lu ipei=\"000010000011\" lang=\"3\"/>\n"},
        {sig_event_dect_location_complete{ref, 255, 1, std::string("P1"), std::string("2.0")},
         "<lp ipei=\"000010000011\" lang=\"3\" char-coding=\"1\" product-id=\"P1\" "
         "sw-version=\"2.0\"/>\n"},
        {sig_event_dect_mwi_ack{ref, 3}, "<mwi ipei=\"000010000011\" ack=\"3\"/>\n"},
        {sig_event_dect_cipher_key{ref, true},
         "<ck ipei=\"000010000011\" test-request=\"true\"/>\n"},
        {sig_event_dect_cipher_key_cancel{ref, std::string("0001")},
         "<cc ipei=\"000010000011\" cki=\"0001\"/>\n"},
        {sig_event_dect_subscription{.ipei = relayed_handset,
                                     .subscription = byte_view(subscription)},
         "<users cmd=\"subscription\" ipei=\"000010000011\" subs=\"01020304\"/>\n"
         "<lp ipei=\"000010000011\" lang=\"3\" char-coding=\"1\" product-id=\"P1\" "
         "sw-version=\"2.0\"/>\n"},
        {sig_event_airsync_data{.data = packet("<airsync a=\"1\"/>")}, "<airsync a=\"1\"/>\n"},
        {ras_event_tarvelonics_data{.data = packet("anything")}, "anything\n"},
        {sig_event_dect_mwi_ack{ref + 1, 3}, ""},
        {sig_event_dect_location_cancel{ref + 1}, ""},
        {sig_event_dect_location_cancel{ref}, "<lc ipei=\"000010000011\"/>\n"},
        {sig_event_dect_mwi_ack{ref, 3}, ""}, // the handset has left this radio
    };
    for (const auto& row : rows) {
        rig.send_from_air(row.from_air.clone());
        EXPECT_EQ(rig.master().received(), row.to_master);
    }
    EXPECT_EQ(rig.events_to_air(), "");
}

TEST(dect_air_relay, shows_texts_only_on_suitable_displays) {
    dect_relay_rig rig;
    const struct {
        uint8_t capability, control_codes, escapes, lines;
    } rows[] = {{4, 2, 1, 6}, {3, 2, 1, 0},   {255, 2, 1, 0},
                {4, 1, 1, 0}, {4, 255, 1, 0}, {4, 2, 2, 0}};
    for (const auto& row : rows) {
        rig.send_from_air(sig_event_dect_location_update{.ref = 1,
                                                         .dsp_cap = row.capability,
                                                         .no_of_lines = 6,
                                                         .char_per_line = 20,
                                                         .cntl_codes = row.control_codes,
                                                         .esc = row.escapes});
        EXPECT_EQ(rig.handset(relayed_handset).display().lines, row.lines);
    }
}

TEST(dect_air_relay, passes_the_masters_messages_to_the_air_side) {
    dect_relay_rig rig;
    const struct {
        dect_message from_master;
        const char* to_air;
        const char* to_master = "";
    } rows[] = {
        {location_cancel{.ipei = relayed_handset}, "SIG_DECT_LOCATION_CANCEL, err=0\n"},
        {location_cancel{.ipei = relayed_handset, .error = "duplicate"},
         "SIG_DECT_LOCATION_CANCEL, err=1\n"},
        {location_cancel{.ipei = unknown_handset}, "",
         "<lc_cfm ipei=\"000010000099\" error=\"unknown-endpoint\"/>\n"},
        {handset_added_ack{.ipei = relayed_handset, .display = "Anna"},
         "SIG_DECT_ADD_ACK(dsp=\"Anna\")\n"},
        {cki_answer{.ipei = relayed_handset, .index = "0001"},
         "SIG_DECT_CIPHER_KEY_ACK(ref=0x1,ipei=000010000011,err=0,cki=\"0001\")\n"},
        {cki_answer{.ipei = relayed_handset, .error = "no_index"},
         "SIG_DECT_CIPHER_KEY_ACK(ref=0x1,ipei=000010000011,err=3,cki=\"\")\n"},
        {handset_reject{.ipeis = {unknown_handset}}, "SIG_DECT_REQ_REJECT(ipei=000010000099)\n"},
        {idle_display_message{.ipei = relayed_handset, .shown = "Hi"},
         "SIG_DECT_IDLE_DISPLAY_UPDATE\n"},
        {airsync_message{packet("<airsync/>")}, "SIG_AIRSYNC_DATA\n"},
        {location_answer{.ipei = unknown_handset}, ""},
    };
    for (const auto& row : rows) {
        rig.master().send(row.from_master);
        EXPECT_EQ(rig.events_to_air(), row.to_air);
        EXPECT_EQ(rig.master().received(), row.to_master);
    }
}

TEST(dect_air_relay, answers_a_location_update_and_shows_waiting_messages_later) {
    const struct {
        bool roaming;
        const char *error, *features;
        uint32_t status;
        const char* later = "";
    } rows[] = {
        {false, nullptr, "cfu=12,mwi=3:2:1:77", 0, "SIG_DECT_MWI seq(3) ack(2) num(1)\n"},
        {true, nullptr, "mwi=3:2:0", 1, "SIG_DECT_MWI seq(3) ack(2) num(0)\n"},
        {false, "something_new", "mwi=3:3:0", 0},
        {false, "unknown_endpoint", "mwi=3:2:1:77", 2},
        {false, "one_pending", "mwi=3:2:1:77", 3},
        {false, nullptr, "mwi=3:2", 0},
    };
    for (const auto& row : rows) {
        dect_relay_rig rig;
        rig.add_handset({.ipei = relayed_handset, .fc = row.features});
        std::ignore = rig.events_to_air();
        rig.master().send(
            location_answer{.ipei = relayed_handset, .roaming = row.roaming, .error = row.error});
        EXPECT_EQ(rig.air().last<sig_event_dect_location_update_ack>().status, row.status);
        std::ignore = rig.events_to_air();
        run_for(249);
        EXPECT_EQ(rig.events_to_air(), "");
        run_for(1);
        EXPECT_EQ(rig.events_to_air(), row.later);
    }
}

// The radio itself or the master answers a handset that asks for access.
TEST(dect_air_relay, a_handset_asks_for_access) {
    constexpr char added[] = "SIG_DECT_ADD(ref=0x1,ipei=000010000011,dsp=\"\",pin=,subs_len=3,"
                             "cki=\"\",ciph_len=0,mcid=\"(NULL)\",e164=,dev mm support=0)\n";
    constexpr char refused[] = "SIG_DECT_REQ_REJECT(ipei=000010000011)\n";
    constexpr char asked[] = "<radio cmd=\"request\" ipei=\"000010000011\" ar-request=\"true\"/>\n";
    const struct {
        const char* argument;
        bool known, subscribed, master_up, ar_request;
        const char* to_air = "";
        const char* to_master = "";
    } rows[] = {
        {"1", true, true, true, false, added},      {"1", true, false, true, false, refused},
        {"1", true, true, false, true, refused},    {"1", true, true, true, true, "", asked},
        {"1", false, false, true, true, "", asked}, {"0", true, true, true, true, added},
        {"0", true, true, false, true, refused},    {"0", false, false, true, true, "", asked},
    };
    for (const auto& row : rows) {
        dect_radio_rig rig(dect_radio_rig::one_master, row.argument);
        rig.master().come_up({.addr = ip_addr::v4(192, 0, 2, 1), .standby = !row.master_up});
        rig.master().send(users_message(users_sys_config{packet("<dect sys-id='1'/>")}));
        if (row.known)
            rig.master().send(users_message(users_handsets{
                .command = users_command::add,
                .handsets = {{.ipei = relayed_handset,
                              .subscription = row.subscribed ? octets("\1\2\3", 3) : octets()}}}));
        std::ignore = rig.events_to_air();
        std::ignore = rig.master().received();
        rig.send_from_air(
            sig_event_dect_req{.ipei = relayed_handset, .ar_request = row.ar_request});
        EXPECT_EQ(rig.events_to_air(), row.to_air);
        EXPECT_EQ(rig.master().received(), row.to_master);
    }
}

TEST(dect_air_relay, the_clock_of_the_handsets_follows_that_of_the_device) {
    dect_relay_rig rig;
    const auto half_a_minute_later = [&](int64_t seconds) {
        kernel::set_date(kernel::get_date() + seconds);
        run_for(1500);
        return rig.events_to_air();
    };
    EXPECT_EQ(half_a_minute_later(1'000'000), "");
    EXPECT_EQ(half_a_minute_later(200), "");
    EXPECT_EQ(half_a_minute_later(211), "SIG_DECT_TIME_UPDATE\n");
    EXPECT_EQ(half_a_minute_later(-150), "");
    EXPECT_EQ(half_a_minute_later(-151), "SIG_DECT_TIME_UPDATE\n");
}

} // namespace tarv_os

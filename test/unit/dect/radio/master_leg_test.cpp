#include "test/unit/dect/radio/master_leg_rig.h"
#include "test/unit/expect_has.h"
#include "test/unit/rig/ldap_rig.h"
#include "test/unit/rig/played_directory.h"

namespace tarv_os {

static size_t live_legs() {
    size_t live = 0;
    for (const char* name : {"dectradio_mastercall", "dectradio_confcall"})
        live += mem_init(name, 0).live();
    return live;
}

TEST(dect_master_leg, either_side_clears_in_each_state) {
    constexpr auto out = call_direction::from_handset, in = call_direction::to_handset;
    const struct {
        const char* state;
        call_direction direction;
        const char* steps;
    } rows[] = {{"Init", out, ""},
                {"Dialing", out, "<ack"},
                {"Proceeding", out, "<proc"},
                {"Alerting", out, "<proc <alert"},
                {"Connected", out, "<conn"},
                {"Hold", out, "<conn >hold"},
                {"Postponed", in, ""},
                {"Paging", in, ">ack"},
                {"Paging", in, ">proc"},
                {"Ringing", in, ">alert"},
                {"Waiting", in, ">wait"},
                {"Connected", in, ">alert >conn"}};
    const struct {
        const char* steps;
        const char* reported;
    } clearings[] = {{"<rel", "SIG_REL"},
                     {"<disc >rel", "SIG_DISC SIG_REL"},
                     {">rel", "SIG_REL"},
                     {">disc", "SIG_REL"}};
    for (const auto& row : rows)
        for (const auto& clearing : clearings) {
            SCOPED_TRACE(lib_string("%s %s", row.state, clearing.steps));
            master_leg_rig rig;
            auto& leg = rig.add_leg(row.direction);
            play(leg, row.steps);
            EXPECT_HAS(leg.xml(), lib_string("state=\"%s\"", row.state));
            std::ignore = leg.to_call.received();
            play(leg, clearing.steps);
            EXPECT_EQ(leg.to_call.received(), clearing.reported);
            EXPECT_TRUE(leg.master->closed());
            EXPECT_EQ(live_legs(), 0u);
            EXPECT_EQ(rig.registration.uses, 0);
        }
}

TEST(dect_master_leg, a_leg_with_a_closed_channel_refuses_media) {
    master_leg_rig rig;
    auto& leg = rig.add_leg(call_direction::from_handset);
    leg.master->send_from_channel(ph_event_deactivate{});
    std::ignore = leg.to_call.received();
    leg->media().send_channel_event(channel_event_media_initialized{});
    EXPECT_EQ(leg.to_call.received(), "CHANNEL_MEDIA_REJECT");
}

TEST(dect_master_leg, a_leg_that_disconnects_gets_only_the_release) {
    master_leg_rig rig;
    auto& leg = rig.add_leg(call_direction::from_handset);
    leg.master->slow = true;
    play(leg, ">disc <alert <disc");
    EXPECT_EQ(leg.to_call.received(), "");
    leg.master->finish_release();
    EXPECT_EQ(leg.to_call.received(), "SIG_REL");
}

TEST(dect_master_leg, an_answer_that_crosses_the_release_is_too_late) {
    master_leg_rig rig;
    auto& leg = rig.add_leg(call_direction::to_handset);
    play(leg, ">alert <disc");
    std::ignore = leg.master->received();
    play(leg, ">conn");
    EXPECT_EQ(leg->state(), master_leg_state::disc_in);
    EXPECT_EQ(leg.master->received(), "");
}

TEST(dect_master_leg, a_postponed_setup_is_delivered_once_on_request) {
    master_leg_rig rig;
    auto& leg = rig.add_leg(call_direction::to_handset, radio_master_leg::keep::yes);
    EXPECT_EQ(leg.to_call.received(), "");
    EXPECT_EQ(leg->remote().number.digits(), "30");
    leg->replay_kept();
    leg->replay_kept();
    EXPECT_EQ(leg.to_call.received(), "SIG_SETUP");
}

TEST(dect_master_leg, a_call_that_waits_for_half_a_minute_is_rejected_as_busy) {
    master_leg_rig rig;
    auto& leg = rig.add_leg(call_direction::to_handset);
    play(leg, ">wait");
    EXPECT_EQ(leg.master->received(), "SIG_ALERT(FTY_CALL_WAITING)");
    rig.time.pass(1500);
    serial_queue_run();
    EXPECT_EQ(leg.master->cause(), cause_user_busy);
}

TEST(dect_master_leg, media_follow_the_holds_of_both_sides) {
    using remote = leg_hold::remote;
    const struct {
        remote by_remote;
        const char* media;
        const char* held_here_too;
    } rows[] = {{remote::none, "CHANNEL_MEDIA_SENDRECV", "CHANNEL_MEDIA_SENDONLY"},
                {remote::notified, "CHANNEL_MEDIA_RECVONLY", "CHANNEL_MEDIA_INACTIVE"},
                {remote::held, "CHANNEL_MEDIA_INACTIVE", "CHANNEL_MEDIA_INACTIVE"}};
    for (const auto& row : rows) {
        leg_hold hold;
        hold.set_remote(row.by_remote);
        EXPECT_STREQ(hold.media().type()->name, row.media);
        EXPECT_EQ(hold.set_local(true), row.media != std::string(row.held_here_too));
        EXPECT_STREQ(hold.media().type()->name, row.held_here_too);
        EXPECT_FALSE(hold.set_local(true));
    }
}

// The PBX may not report separately that the hold has ended.
TEST(dect_master_leg, a_new_party_is_not_on_hold) {
    for (const auto& [steps, media] : {std::pair{"<notify <party", "CHANNEL_MEDIA_SENDRECV"},
                                       {"<hold <party", "CHANNEL_MEDIA_SENDRECV"},
                                       {"<party", ""}}) {
        master_leg_rig rig;
        auto& leg = rig.add_leg(call_direction::from_handset);
        play(leg, "<conn");
        leg.master->media().events.clear();
        play(leg, steps);
        const auto& reported = leg.master->media().events;
        EXPECT_STREQ(reported.empty() ? "" : reported.back().type()->name, media) << steps;
        EXPECT_FALSE(leg->media().is_held()) << steps;
    }
}

// The user connects the first call with the second call.
TEST(dect_master_leg, a_transfer_can_end_in_all_ways) {
    const struct {
        const char* second; // steps that bring the second call into its state
        const char* steps;  // each with the number of its leg
        const char* first_master;
        const char* result;
    } rows[] = {
        {"<conn", "1<id 0<done", "SIG_FACILITY(FTY_CT_INITIATE)", "transfer(0,1)=0"},
        {"<ack", "1<alert 1<id 0<fail", "SIG_FACILITY(FTY_CT_INITIATE)", "transfer(0,1)=5"},
        {"<alert", "1<rel", "", "transfer(0,1)=1"},
        {"<alert", "0<rel", "", "transfer(0,1)=1"},
        {"<ack", "later", "", "transfer(0,1)=1"},
        {"<alert", "later 1<id", "", "transfer(0,1)=1"},
    };
    for (const auto& row : rows) {
        SCOPED_TRACE(row.steps);
        master_leg_rig rig;
        auto& first = rig.add_leg(call_direction::from_handset);
        auto& second = rig.add_leg(call_direction::from_handset);
        play(first, "<conn");
        play(second, row.second);
        std::ignore = first.master->received();
        EXPECT_TRUE(first->transfer().transfer_to(*second.leg));
        EXPECT_FALSE(first->transfer().transfer_to(*second.leg));
        EXPECT_FALSE(first->transfer().deflect(fty_event_ct_initiate{}));
        play(rig, row.steps);
        EXPECT_EQ(first.master->received(), row.first_master);
        EXPECT_EQ(rig.news(), row.result);
    }
}

// The master requests a transfer of the first call, so the radio places a second call to the
// target.
TEST(dect_master_leg, a_transfer_for_the_master_can_end_in_all_ways) {
    using step = transfer_step;
    const struct {
        step asked;
        const char* steps;
        const char* first_master;
        const char* result;
    } rows[] = {
        {step::asked_to_transfer, "1<proc 1<alert 1<conn", "SIG_REL(FTY_CT_INITIATE_RESULT)",
         "joined(1,0)=done"},
        {step::asked_to_reroute, "1<conn", "SIG_REL(FTY_DIVERSION_CALLREROUTE_RESULT)",
         "joined(1,0)=done"},
        {step::asked_to_transfer, "1<rel", "SIG_FACILITY(FTY_CT_INITIATE_RESULT)",
         "joined(1,0)=failed"},
        {step::asked_to_reroute, "later", "SIG_FACILITY(FTY_DIVERSION_CALLREROUTE_RESULT)",
         "joined(1,0)=failed"},
        {step::asked_to_transfer, "1<alert 1<disc", "SIG_FACILITY(FTY_CT_INITIATE_RESULT)",
         "joined(1,0)=done joined(1,0)=failed"},
        {step::asked_to_transfer, "0<rel 1<conn", "", "joined(1,none)=done"},
    };
    for (const auto& row : rows) {
        SCOPED_TRACE(row.steps);
        master_leg_rig rig;
        auto& first = rig.add_leg(call_direction::from_handset);
        auto& second = rig.add_leg(call_direction::from_handset);
        play(first, "<conn");
        std::ignore = first.master->received();
        if (row.asked == step::asked_to_transfer)
            first->transfer().expect_initiate(*second.leg);
        else
            first->transfer().expect_reroute(*second.leg);
        second->transfer().complete_for(*first.leg);
        play(rig, row.steps);
        EXPECT_EQ(first.master->received(), row.first_master);
        EXPECT_EQ(rig.news(), row.result);
    }
}

TEST(dect_master_leg, a_ringing_call_is_diverted_and_a_connected_one_transferred) {
    const struct {
        bool rings;
        const char* answer;
        const char* result;
    } rows[] = {{true, "<done", "transfer(0,none)=0"},
                {true, "<stays", "transfer(0,none)=3"},
                {false, "<done", "transfer(0,none)=0"}};
    for (const auto& [rings, answer, result] : rows) {
        master_leg_rig rig;
        auto& leg = rig.add_leg(call_direction::to_handset);
        play(leg, rings ? ">alert" : ">alert >conn");
        EXPECT_TRUE(
            leg->transfer().deflect(fty_event_ct_initiate{.rerouting = party_number(0x80, "44")}));
        serial_queue_run();
        EXPECT_EQ(rings ? leg.master->last<fty_event_diversion_callreroute>().called.number
                        : leg.master->last<fty_event_ct_initiate>().rerouting,
                  party_number(0x80, "44"));
        play(leg, answer);
        EXPECT_EQ(rig.news(), result);
    }
}

TEST(dect_master_leg, a_held_party_joins_a_conference_and_leaves_it) {
    const struct {
        const char* steps; // steps on the held leg; "unit" means that the conference unit hangs up
        const char* reported;
        const char* result;
    } rows[] = {
        {"unit", "", "conference(0) ended"}, {"<rel", "SIG_REL", ""}, {">rel", "SIG_REL", ""}};
    for (const auto& row : rows) {
        SCOPED_TRACE(row.steps);
        master_leg_rig rig;
        auto& leg = rig.add_leg(call_direction::from_handset);
        play(leg, "<conn >hold");
        rig.registration.master.take_call();
        leg->open_conference_leg(party_number(0x80, "900"));
        const fake_call_ptr unit = rig.registration.master.take_call();
        ASSERT_TRUE(unit);
        EXPECT_EQ(unit->setup().cgpn.digits(), "000010000011");
        EXPECT_TRUE(leg.master->paused());

        std::ignore = leg.master->received();
        unit->send(sig_event_channels{.media = app_media(channels_command::select, 4002)});
        EXPECT_EQ(first_port_of(leg.master->last<sig_event_channels>().media), 4002);
        unit->answer();
        EXPECT_FALSE(leg.master->paused());
        EXPECT_HAS(leg.xml(), "<conference-call dir=\"&lt;&gt;\" e164=\"900\"");

        std::ignore = leg.to_call.received();
        if (row.steps == std::string("unit"))
            unit->hang_up();
        else
            play(leg, row.steps);
        EXPECT_TRUE(unit->closed());
        EXPECT_EQ(leg.to_call.received(), row.reported);
        EXPECT_EQ(rig.news(), row.result);
        EXPECT_EQ(live_legs(), leg.leg ? 1u : 0u);
    }
}

// The name may be found in the device's own directory, which is queried like any other.
TEST(dect_master_leg, a_caller_gets_the_name_found_in_the_directory) {
    const struct {
        const char* number;
        const char* name;
        const char* steps = ">alert";
        bool withheld = false;
        uint8_t type = party_number::unknown;
    } rows[] = {{"30", "", ">alert", true},
                {"30", "Anna Berg"},
                {"00711555", "Ben Tal"}, // separators in the directory don't matter
                {"049711555", "Ben Tal", ">alert", false, party_number::international},
                {"007115550", "Tal Ltd"}, // the pattern for 5550 also finds 555-10
                {"31", ""},
                {"*", ""},
                {"3*", ""},
                {"31)(cn=*", ""},
                {"\\2a", ""},
                {"30", "Anna Berg", ">wait"}};
    for (const auto& row : rows) {
        SCOPED_TRACE(row.number);
        master_leg_rig rig;
        const started_directory directory("LDAPDIR0");
        {
            directory_user writer(directory, "PBX0");
            writer.put("anna", {{"givenName", "Anna"}, {"sn", "Berg"}, {"e164", "30"}});
            writer.put("ben",
                       {{"givenName", "Ben"}, {"sn", "Tal"}, {"telephoneNumber", "+49 (711) 555"}});
            writer.put("carl", {{"sn", "Carl"}, {"telephoneNumber", "+49 711 555-10"}});
            writer.put("tal", {{"sn", "Tal Ltd"}, {"telephoneNumber", "+49 (0)711 555-0"}});
        }
        rig.registration.profile = {
            .directory = {.user = "cn=PBX0",
                          .base = "cn=PBX0",
                          .name_attributes = "givenName,sn",
                          .number_attributes = "e164,telephoneNumber"},
            .numbers = {.cc = "49", .ac = "711", .ntp = "0", .itp = "00", .col = "0", .cor = "0"}};
        party_number caller(row.type, row.number);
        if (row.withheld)
            caller.set_restricted(true);
        auto& leg = rig.add_leg(rig.registration, {.cgpn = caller});
        play(leg, row.steps);
        EXPECT_STREQ(leg->remote().dn.c_str(), row.name);
        EXPECT_EQ(leg.to_call.received(),
                  *row.name ? "SIG_SETUP SIG_FACILITY(FTY_NAME_IDENTIFICATION)" : "SIG_SETUP");
        play(leg, "<rel");
        EXPECT_EQ(mem_init("quickdb_ldap", 0).live(), 0u);
    }
}

TEST(dect_master_leg, a_caller_gets_a_name_that_comes_without_numbers) {
    master_leg_rig rig;
    const auto directory = played_directory::start("LDAPDIR0");
    rig.registration.profile = {
        .directory = {.base = "o", .name_attributes = "sn", .number_attributes = "tel"}};
    auto& leg = rig.add_leg(call_direction::to_handset);
    play(leg, ">alert");
    event_recorder<ldap_conn>& connection = directory->connection;
    connection.send_bound(ldap_event_bind_complete{});
    serial_queue_run();
    connection.send_bound(
        ldap_event_search_result{.entries = {{"cn=a", {{"sn", "Berg"}}}},
                                 .context = connection.last<ldap_event_search>().context});
    serial_queue_run();
    EXPECT_STREQ(leg->remote().dn.c_str(), "Berg");
}

} // namespace tarv_os

// Park and pickup, and wake-up calls.
#include "common/pbx/routing/automatic/wakeup_clock.h"
#include "common/pbx/routing/pickup.h"
#include "common/pbx/routing/transfer.h"
#include "test/unit/pbx/calls/office.h"

using namespace tarv_os;

namespace {

bool picks_up(pbx_user& user, const pickup_selector& selector) {
    struct requester final : pbx_pickup_req_info {
        void pickup_result(bool given) override { ok = given; }
        std::optional<bool> ok;
    } info;
    const auto request = std::make_unique<pbx_pickup_req>(user, info, selector);
    serial_queue_run();
    return info.ok.value();
}

} // namespace

TEST(pbx_pickup, picks_up_only_calls_that_the_user_may_see) {
    const char *member = "<grp name='sales'/>", *active = "<grp name='sales' mode='active'/>";
    const struct {
        const char *bobs, *carols;
        bool may;
    } cases[] = {
        {"<user/>", "<user/>", false},
        {member, active, true},
        {member, "<grp name='support' mode='active'/>", false},
        {"<allow name='carol' dialog='true' ids='true'/>", "<user/>", true},
        {"<allow name='carol' act='true'/>", "<user/>", false},
    };
    for (const auto& [bobs, carols, may] : cases) {
        for (const bool by_phone : {false, true}) {
            SCOPED_TRACE(lib_string("%s %s %u", bobs, carols, by_phone));
            office rig;
            rig.put_user("bob", "20", {bobs});
            rig.put_user("carol", "30", {carols});
            const auto [anna, bob] = rig.ring(rig.anna, "20", rig.bob);
            if (by_phone) {
                const fake_call_ptr carol = rig.carol.dial(pbx_phone::setup_to(
                    "20", facility_list(fty_event_cp_pick_direct{rig.leg_of("bob").ids().call})));
                EXPECT_EQ(carol->received(), may ? "SIG_CONN" : "SIG_REL");
                EXPECT_EQ(anna->reconnected_with(*carol), may);
            } else {
                EXPECT_EQ(picks_up(rig.user("carol"), {.at = sig_party::from_text("20")}), may);
                if (const fake_call_ptr carol = rig.carol.call())
                    carol->answer();
            }
            EXPECT_EQ(bob->cause(), may ? cause_answered_elsewhere : -1);
            EXPECT_EQ(anna->received(), may ? "SIG_CONN" : "");
        }
    }
}

TEST(pbx_pickup, a_phone_that_takes_over_a_call_gets_no_name_of_a_withheld_caller) {
    office rig;
    rig.put_user("bob", "20", {"<allow name='carol' dialog='true' ids='true'/>"});
    rig.anna.dial("20", "R");
    rig.bob.call()->alert();
    const fake_call_ptr carol = rig.carol.dial(pbx_phone::setup_to(
        "20", facility_list(fty_event_cp_pick_direct{rig.leg_of("bob").ids().call})));
    EXPECT_TRUE(carol->last<sig_event_conn>().cn.is_restricted());
    EXPECT_FALSE(carol->last<sig_event_conn>().cn_name);
}

// A SIP phone may send its own ringing tone in a 183, and no 180.
TEST(pbx_pickup, phone_that_sends_its_own_ringing_tone_rings) {
    for (const bool outside_line : {false, true}) {
        office rig;
        const pbx_phone line = rig.add_gateway();
        rig.put_user("bob", "20",
                     {"<user cfnr='5'/>", "<cd type='cfnr'><ep e164='30'/></cd>",
                      "<allow name='carol' dialog='true' ids='true'/>",
                      outside_line ? "<fork e164='0171'/>" : "<user/>"});
        if (outside_line)
            rig.stack().unregister(rig.bob.reference);
        const fake_call_ptr anna = rig.anna.dial("20");
        const fake_call_ptr called = (outside_line ? line : rig.bob).call();
        ASSERT_TRUE(called);
        called->send(sig_event_progress{.in_band_info = true});
        EXPECT_EQ(anna->received(), "SIG_PROGRESS");
        if (!outside_line) {
            EXPECT_TRUE(rig.leg_of("bob").state().is_ringing());
            EXPECT_TRUE(find_pickup(rig.user("carol"), {.at = sig_party::from_text("20")}));
        }
        rig.wait(4);
        called->send(sig_event_progress{.in_band_info = true});
        EXPECT_FALSE(rig.carol.call());
        rig.wait(1);
        EXPECT_TRUE(rig.carol.call());
    }
}

// Bob's phone names its user when it rings or soon after, and Carol's never does.
TEST(pbx_pickup, the_caller_sees_the_name_of_the_party_that_answers) {
    for (const auto& [picks_up, named_later] :
         {std::pair(false, false), {true, false}, {true, true}}) {
        office rig;
        rig.put_user("bob", "20",
                     {"<user cfnr='5'/>", "<cd type='cfnr'><ep e164='30'/></cd>",
                      "<allow name='carol' dialog='true' ids='true'/>"});
        const fake_call_ptr anna = rig.anna.dial("20"), bob = rig.bob.call();
        const packet_list name = event_to_packet(facility_list(fty_event_name_identification{}));
        bob->send(sig_event_alert{.facilities = named_later ? packet_list() : name});
        if (named_later)
            bob->send(sig_event_facility{.facilities = name});
        EXPECT_EQ(anna->last<fty_event_name_identification>().name.view(), "bob");
        if (picks_up) {
            rig.carol.dial(pbx_phone::setup_to(
                "20", facility_list(fty_event_cp_pick_direct{rig.leg_of("bob").ids().call})));
            rig.wait(5);
            EXPECT_FALSE(rig.carol.call()); // Bob's no-reply rule no longer applies
        } else {
            rig.wait(5);
            rig.carol.call()->answer();
        }
        EXPECT_EQ(anna->last<fty_event_name_identification>().name.view(), "carol");
    }

    office rig; // the caller already knows the name if another phone of the same user answers
    const pbx_phone twin = rig.register_phone("bob");
    const fake_call_ptr anna = rig.anna.dial("20");
    rig.bob.call()->send(sig_event_alert{
        .facilities = event_to_packet(facility_list(fty_event_name_identification{}))});
    twin.call()->answer();
    EXPECT_EQ(anna->received(), "SIG_ALERT(FTY_NAME_IDENTIFICATION) SIG_CONN");

    rig.put_user("bob", "20", {"<fork e164='30'/>"});
    const fake_call_ptr again = rig.anna.dial("20");
    rig.bob.call()->send(sig_event_alert{
        .facilities = event_to_packet(facility_list(fty_event_name_identification{}))});
    rig.carol.call()->send(sig_event_conn{.cn = party_number::from_text("R30")});
    EXPECT_EQ(again->received(), "SIG_ALERT(FTY_NAME_IDENTIFICATION) SIG_CONN");
}

TEST(pbx_pickup, a_parked_caller_keeps_waiting_when_the_phone_is_turned_away) {
    office rig;
    const auto [anna, bob] = rig.connect(rig.anna, "20", rig.bob);
    bob->send_facility(fty_event_cp_park{});
    rig.put_entry("bob", {{"h323", "robert"}, {"e164", "20"}});
    EXPECT_FALSE(rig.bob.dial("10"));
    EXPECT_FALSE(anna->is_over());
}

TEST(pbx_pickup, without_a_choice_takes_the_oldest_ringing_call_of_the_group) {
    office rig;
    const pbx_phone dave = rig.add_phone("dave", "40", {"<grp name='sales'/>"});
    rig.put_user("bob", "20", {"<grp name='sales'/>"});
    rig.put_user("carol", "30",
                 {"<grp name='sales' mode='active'/>", "<cd type='cfu'><ep e164='10'/></cd>"});
    rig.connect(rig.anna, "20", rig.bob);
    EXPECT_FALSE(picks_up(rig.user("carol"), {}));

    const conversation older = rig.ring(rig.anna, "40", dave),
                       newer = rig.ring(rig.anna, "20", rig.bob);
    EXPECT_TRUE(picks_up(rig.user("carol"), {}));
    EXPECT_TRUE(older.called->closed() && !newer.called->is_over());
    EXPECT_EQ(first_port_of(rig.carol.call()->setup().media), 4000);
}

TEST(pbx_pickup, a_caller_declined_by_the_picking_phones_rings_at_the_first_phone_again) {
    constexpr const char* in_sales = "<grp name='sales' mode='active'/>";
    for (const bool is_called_back : {false, true}) { // after a transfer that has failed
        office rig;
        const pbx_phone dave = rig.add_phone("dave", "40", {in_sales});
        rig.put_user("bob", "20", {in_sales});
        rig.put_user("carol", "30", {in_sales});
        const auto [anna, bob] = is_called_back ? rig.connect(rig.anna, "20", rig.bob)
                                                : rig.ring(rig.anna, "20", rig.bob);
        if (is_called_back) {
            bob->transfer_to("30");
            bob->hang_up();
            rig.carol.call()->hang_up(cause_user_busy);
            rig.bob.call()->alert();
        }
        EXPECT_TRUE(picks_up(rig.user("carol"), {}));
        rig.carol.call()->alert();
        EXPECT_TRUE(picks_up(rig.user("dave"), {}));
        dave.call()->hang_up(cause_user_busy);
        const fake_call_ptr again = rig.bob.call();
        ASSERT_TRUE(again) << is_called_back;
        again->alert();
        again->hang_up(cause_user_busy);
        EXPECT_EQ(anna->cause(), cause_user_busy);
    }
}

TEST(pbx_pickup, a_caller_not_answered_by_the_picking_phone_follows_its_no_answer_rule) {
    office rig;
    const pbx_phone voicemail = rig.add_phone("voicemail", "80");
    rig.put_user("bob", "20", {"<grp name='sales'/>", "<cd type='cfnr'><ep e164='80'/></cd>"});
    rig.put_user("carol", "30", {"<grp name='sales' mode='active'/>"});
    const auto [anna, bob] = rig.ring(rig.anna, "20", rig.bob);
    EXPECT_TRUE(picks_up(rig.user("carol"), {}));
    const fake_call_ptr carol = rig.carol.call();
    carol->alert();
    rig.wait(60);
    const fake_call_ptr diverted = voicemail.call();
    ASSERT_TRUE(carol->is_over() && diverted);
    diverted->hang_up(cause_user_busy);
    EXPECT_EQ(anna->cause(), cause_user_busy); // the call doesn't return to Bob's phone
}

TEST(pbx_park, a_call_waits_with_music_at_its_position_until_retrieved) {
    office rig;
    const auto [anna, bob] = rig.connect(rig.anna, "20", rig.bob);
    const uint32_t parked = park(rig.leg_of("bob"), rig.user("carol"), 3)->id();
    const fake_call_ptr music = rig.tones().take_call();
    music->answer();
    EXPECT_TRUE(bob->closed() && anna->reconnected_with(*music));
    EXPECT_EQ(rig.user("carol").calls().busy(), 0u);
    EXPECT_FALSE(redirect(rig.leg_of("carol"), rig.user("anna"), sig_party::from_text("20")));

    EXPECT_FALSE(picks_up(rig.user("carol"), {.position = 2}));
    EXPECT_FALSE(picks_up(rig.user("bob"), {.at = sig_party::from_text("30"), .position = 3}));
    EXPECT_TRUE(picks_up(rig.user("carol"), {.position = 3}));
    EXPECT_EQ(rig.leg_of("carol").parties().replaced_leg, parked);
    const fake_call_ptr carol = rig.carol.call();
    EXPECT_FALSE(music->is_over());
    carol->answer();
    EXPECT_TRUE(music->closed() && anna->reconnected_with(*carol));
}

TEST(pbx_park, a_user_who_withholds_the_number_stays_unnamed) {
    office rig;
    rig.anna.dial("20", "R");
    const fake_call_ptr bob = rig.bob.call();
    bob->answer();
    park(rig.leg_of("anna"), rig.user("anna"), 3);
    // Lamps show this party.
    EXPECT_TRUE(rig.leg_of("bob").parties().remote.number.is_restricted());
    EXPECT_TRUE(picks_up(rig.user("anna"), {.position = 3}));
    rig.anna.call()->answer();
    EXPECT_EQ(bob->last<fty_event_ct_complete>().redirection, fty_party());
}

TEST(pbx_park, a_call_stays_parked_when_the_retrieving_phone_declines) {
    office rig;
    const auto [anna, bob] = rig.connect(rig.anna, "20", rig.bob);
    park(rig.leg_of("bob"), rig.user("carol"), 3);
    const fake_call_ptr music = rig.tones().take_call();
    music->answer();
    for (const bool answers : {false, true}) {
        EXPECT_TRUE(picks_up(rig.user("carol"), {.position = 3}));
        EXPECT_FALSE(picks_up(rig.user("carol"), {.position = 3})); // only one pickup at a time
        const fake_call_ptr carol = rig.carol.call();
        answers ? carol->answer() : carol->hang_up(cause_user_busy);
        EXPECT_TRUE(anna->reconnected_with(answers ? *carol : *music));
    }
    EXPECT_TRUE(music->closed());
}

TEST(pbx_park, another_user_can_retrieve_a_call_that_rings_unanswered) {
    office rig;
    rig.put_user("bob", "20", {"<grp name='sales' mode='active'/>"});
    rig.put_user("carol", "30", {"<grp name='sales'/>"});
    const auto [anna, bob] = rig.connect(rig.anna, "20", rig.bob);
    park(rig.leg_of("bob"), rig.user("carol"), 3);
    EXPECT_TRUE(picks_up(rig.user("carol"), {.position = 3}));
    const fake_call_ptr unanswered = rig.carol.call();
    EXPECT_TRUE(picks_up(rig.user("bob"), {.position = 3}));
    EXPECT_TRUE(unanswered->is_over());
    const fake_call_ptr taken = rig.bob.call();
    taken->answer();
    EXPECT_TRUE(anna->reconnected_with(*taken));
}

TEST(pbx_park, the_holding_party_gets_its_music_back) {
    office rig;
    const auto [anna, bob] = rig.connect(rig.anna, "20", rig.bob);
    park(rig.leg_of("bob"), rig.user("bob"), 3);
    rig.tones().take_call()->answer();
    rig.leg_of("anna").hold_request();
    while (rig.tones().take_call()) {
    }
    rig.leg_of("anna").retrieve_request();
    const fake_call_ptr music = rig.tones().take_call();
    ASSERT_TRUE(music);
    music->answer();
    EXPECT_TRUE(anna->reconnected_with(*music));
}

TEST(pbx_park, a_phone_gets_the_requested_position_or_the_lowest_free_one) {
    office rig;
    std::string results;
    for (const int32_t position : {1, any_position, any_position, 1}) {
        const auto [anna, bob] = rig.connect(rig.anna, "20", rig.bob);
        bob->send_facility(fty_event_cp_park{.park_position = static_cast<uint32_t>(position)});
        const auto& result = bob->last<fty_event_cp_park_result>();
        results += result.error ? "refused" : lib_string("%u ", result.park_position);
        EXPECT_EQ(bob->closed(), !result.error);
        EXPECT_FALSE(anna->is_over());
    }
    EXPECT_EQ(results, "1 0 2 refused");
}

static void set_clock(int hour, int minute, int second, int year = 2020, int day = 1) {
    const std::tm now{.tm_sec = second,
                      .tm_min = minute,
                      .tm_hour = hour,
                      .tm_mday = day,
                      .tm_year = year - 1900,
                      .tm_isdst = -1};
    kernel::set_date(kernel::local_to_date(now));
}

TEST(pbx_wakeup, calls_the_user_on_time_and_connects_the_target) {
    office rig;
    const pbx_phone second_phone = rig.register_phone("bob");
    set_clock(6, 59, 55);
    rig.put_user("bob", "20", {"<wakeup h='7' num='30'/>", "<cd type='cfu'><ep e164='10'/></cd>"});
    rig.wait(10);
    EXPECT_FALSE(rig.bob.call());
    set_clock(7, 0, 10); // the clock is checked a little late
    rig.wait(10);
    const fake_call_ptr bob = rig.bob.call();
    ASSERT_TRUE(bob);
    EXPECT_FALSE(rig.carol.call());
    bob->answer();
    EXPECT_EQ(second_phone.call()->cause(), cause_answered_elsewhere); // not a missed call
    const fake_call_ptr carol = rig.carol.call();
    carol->answer();
    EXPECT_TRUE(bob->reconnected_with(*carol));
    EXPECT_TRUE(rig.user("bob").record().wakeups.empty());
}

TEST(pbx_wakeup, a_daily_call_comes_every_day_on_which_its_condition_holds) {
    office rig;
    rig.put_user("bob", "20",
                 {"<wakeup h='7' bool='workday' mult='true'/>", "<wakeup h='8' mult='true'/>"});
    for (const int day : {1, 2})
        for (const int hour : {7, 8, 20}) {
            set_clock(hour, 0, 0, 2020, day);
            rig.wait(10);
            EXPECT_EQ(rig.bob.call() != nullptr, hour == 8) << hour << ":00 on day " << day;
        }
}

TEST(pbx_wakeup, only_calls_due_now_are_placed_when_a_device_learns_its_date) {
    for (const int hour_in_1970 : {0, 6}) {
        office rig;
        set_clock(hour_in_1970, 20, 0, 1970);
        rig.put_user("bob", "20", {"<wakeup h='6' m='30'/>", "<wakeup h='7'/>"});
        rig.wait(10);
        set_clock(7, 0, 5);
        rig.wait(10);
        EXPECT_TRUE(rig.bob.call());
        EXPECT_FALSE(rig.bob.call());
    }
}

// Both PBXs have the orders, but the user wants only one call for each.
TEST(pbx_wakeup, a_standby_calls_only_while_the_active_pbx_is_down) {
    office rig("/mode standby /standby 192.0.2.2");
    fake_signaling& active_pbx = *rig.stack().signalings.back();
    active_pbx.come_up({.addr = ip_addr::v4(192, 0, 2, 2)});
    rig.put_user("bob", "20", {"<wakeup h='7'/>", "<wakeup h='8'/>"});
    set_clock(7, 0, 5);
    rig.wait(10);
    EXPECT_FALSE(rig.bob.call());
    EXPECT_EQ(rig.user("bob").record().wakeups.size(), 2u);

    active_pbx.send_bound(ras_event_registration_down{});
    set_clock(8, 0, 5);
    rig.wait(10);
    EXPECT_TRUE(rig.bob.call());
}

// If the offer didn't wait, two SIP phones would hear each other only after six seconds.
TEST(pbx_wakeup, the_offer_of_the_phone_waits_for_the_target) {
    office rig;
    rig.put_user("bob", "20", {"<wakeup h='7' num='30'/>"});
    EXPECT_TRUE(rig.pbx().wakeups().run_wakeup(rig.user("bob"), "7"));
    const fake_call_ptr bob = rig.bob.call();
    bob->answer();
    bob->received();
    bob->send(sig_event_channels{app_media(channels_command::proposal)});
    EXPECT_EQ(bob->received(), "");
    const fake_call_ptr carol = rig.carol.call();
    carol->answer();
    EXPECT_TRUE(bob->reconnected_with(*carol));
}

TEST(pbx_wakeup, retries_as_often_as_configured) {
    office rig;
    set_clock(12, 0, 0);
    rig.put_user("bob", "20", {"<wakeup h='7' m='30' retry='2'/>"});
    EXPECT_FALSE(rig.pbx().wakeups().run_wakeup(rig.user("bob"), "7:31"));
    EXPECT_TRUE(rig.pbx().wakeups().run_wakeup(rig.user("bob"), "07:30:00"));
    rig.bob.call()->hang_up(cause_user_busy);
    for (int round = 0; round < 2; ++round) {
        rig.wait(10);
        const fake_call_ptr again = rig.bob.call();
        ASSERT_TRUE(again);
        rig.wait(60);
        EXPECT_TRUE(again->closed());
    }
    rig.wait(10);
    EXPECT_FALSE(rig.bob.call());
}

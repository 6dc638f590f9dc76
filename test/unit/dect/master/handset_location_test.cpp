#include "common/dect/master/handsets/dectmaster_ep.h"
#include "test/os/identity.h"
#include "test/unit/dect/master/dect_call_rig.h"
#include "test/unit/expect_has.h"

#include <gtest/gtest.h>

namespace tarv_os {

namespace {

constexpr char roaming_handset[] = "000010000011";
// A master of a system in which handsets roam between several masters.
constexpr char member[] = "1 TEST IP4 AIRSYNC";

// Anna's handset and three radios, whose messages from registration have been discarded.
struct roaming_rig : dect_master_rig {
    explicit roaming_rig(const std::string& words = member)
        : dect_master_rig("/mode ACTIVE /pari-active", stacks::played, words) {
        add_handset("anna", "10", roaming_handset);
        for (const dect_test_radio* radio : {&hall, &attic, &yard})
            std::ignore = radio->received();
        pbx_side().forget();
    }

    fake_signaling& pbx_side() const { return pbx().signaling_of("MASTER_EP-SIG"); }
    dectmaster_ep& endpoint() const { return *master().find_ep_by_number("10"); }
    // Returns the radios where the handset is, such as "hall yard".
    std::string places() {
        static constexpr const char* names[] = {"hall ", "attic ", "yard "};
        constexpr std::string_view place = "<loc name=\"ZB11-0";
        const std::string known = command("endpoints");
        std::string all;
        for (size_t at = 0; (at = known.find(place, at)) != known.npos;)
            all += names[known[at += place.size()] - '1'];
        return all;
    }

    dect_test_radio hall = add_radio("ZB11-01"), attic = add_radio("ZB11-02"),
                    yard = add_radio("ZB11-03");
};

handset_location located(location_step step) {
    return {.step = step, .ipei = roaming_handset, .language = 1, .char_coding = 2};
}

// A SIP stack towards the PBX. Records the product name under which the master last registered the
// handset.
struct announcing_stack : dect_stack {
    using dect_stack::dect_stack;
    void set_user_agent(signaling&, const char* product) override {
        announced = product ? product : "the device";
    }
    std::string announced;
};
module_of<recording_module<announcing_stack>> announcing_stack_kind("test_announcing_stack");

struct watched_endpoint final : dectmaster_ep_monitor {
    std::string notifications;
    void endpoint_changed(dectmaster_ep* replacement) override {
        notifications += replacement ? "replaced " : "gone ";
    }
    void location_changed() override { notifications += "located "; }
    void registration_up(const ras_event_registration_up&) override { notifications += "up "; }
    void registration_down(const ras_event_registration_down&) override {
        notifications += "down ";
    }
};

} // namespace

TEST(handset_locations, a_handset_is_found_and_registers_from_its_radio) {
    roaming_rig rig;
    rig.hall.send(located(location_step::update));
    EXPECT_EQ(rig.hall.received(),
              "<lu_ack ipei=\"000010000011\" lang=\"1\" char-coding=\"2\"/>\n");
    rig.hall.send(located(location_step::registration)); // as after each registration of a radio
    EXPECT_EQ(rig.pbx_side().received(), "");
    rig.hall.send(handset_location{.step = location_step::complete,
                                   .ipei = roaming_handset,
                                   .product_id = "Handy 5",
                                   .sw_version = "1.2"});
    EXPECT_EQ(rig.pbx_side().received(), "RAS_START");
    EXPECT_HAS(rig.command("endpoints"), "oem=\"Handy 5 / 1.2\"");
    EXPECT_EQ(rig.master().language_of(rig.endpoint()), 1);

    rig.hall.send(location_cancel{.ipei = roaming_handset});
    EXPECT_EQ(rig.pbx_side().received(), "RAS_STOP");
    EXPECT_EQ(rig.places(), "");
    EXPECT_EQ(rig.master().language_of(rig.endpoint()), 0) << "that of the system";
}

// After a restart of the master, a user may dial before the radio has reported all its handsets.
TEST(handset_locations, a_handset_that_has_already_called_registers_from_its_radio) {
    dect_call_rig rig;
    rig.call_pbx(rig.kitchen, "20")->hang_up();
    rig.pbx_side().forget();
    rig.kitchen.send(located(location_step::registration));
    EXPECT_EQ(rig.pbx_side().received(), "RAS_START");
}

TEST(handset_locations, some_devices_announce_the_handset_instead_of_themselves) {
    const struct {
        const char *manufacturer, *options, *announced;
    } cases[] = {{"Surmo", "/prot SIP", "Handy 5 / 1.2"},
                 {"Surmo", "/prot SIP /ipdect-user-agent", "the device"},
                 {"MANUFACTURER", "/prot SIP", ""}};
    for (const auto& [manufacturer, options, announced] : cases) {
        const char* const before = std::exchange(the_device.manufacturer, manufacturer);
        const auto sip = start_module<announcing_stack>("test_announcing_stack", "SIP");
        dect_master_rig rig(lib_string("/mode ACTIVE %s", options));
        rig.add_handset("anna", "10", roaming_handset);
        rig.add_radio("ZB11-01").send(handset_location{.step = location_step::registration,
                                                       .ipei = roaming_handset,
                                                       .product_id = "Handy 5",
                                                       .sw_version = "1.2"});
        EXPECT_EQ(sip->announced, announced) << manufacturer << options;
        the_device.manufacturer = before;
    }
}

TEST(handset_locations, a_handset_moves_when_its_old_radio_releases_it) {
    roaming_rig rig;
    rig.hall.send(located(location_step::registration));
    EXPECT_EQ(rig.pbx_side().received(), "RAS_START");
    watched_endpoint watcher;
    rig.endpoint().add(watcher);

    rig.attic.send(located(location_step::update));
    EXPECT_EQ(rig.hall.received(), "<lc ipei=\"000010000011\"/>\n");
    EXPECT_EQ(rig.attic.received(), "");
    rig.yard.send(located(location_step::update));
    EXPECT_EQ(rig.yard.received(), "<lu_ack ipei=\"000010000011\" error=\"one_pending\"/>\n");

    rig.hall.send(location_cancel_confirm{.ipei = roaming_handset});
    EXPECT_EQ(rig.attic.received(), "<lu_ack ipei=\"000010000011\" roaming=\"true\" lang=\"1\" "
                                    "char-coding=\"2\"/>\n");
    EXPECT_EQ(rig.places(), "attic ");
    EXPECT_EQ(watcher.notifications, "located ");
    EXPECT_EQ(rig.pbx_side().received(), "");
    run_for(600);
    EXPECT_EQ(rig.places(), "attic ");
}

TEST(handset_locations, move_with_their_radio) {
    static constexpr struct {
        const char* what;
        bool moves;            // the handset moves from the hall to the attic
        bool new_radio_leaves; // true: the new radio leaves; false: the old one leaves
        bool is_served; // the new radio serves the handset before the old radio has confirmed
        const char *places, *pbx;
    } rows[] = {{"its only radio leaves", false, false, false, "", "RAS_STOP"},
                {"the old one leaves before it confirms", true, false, false, "attic ", ""},
                {"the same, though the new one serves it", true, false, true, "attic ", ""},
                {"the new one leaves", true, true, false, "hall ", ""}};
    for (const auto& row : rows) {
        roaming_rig rig;
        rig.hall.send(located(location_step::registration));
        if (row.moves)
            rig.attic.send(located(location_step::update));
        if (row.is_served)
            rig.attic.send(located(location_step::registration));
        rig.pbx_side().forget();
        (row.new_radio_leaves ? rig.attic : rig.hall).leave();
        EXPECT_EQ(rig.places(), row.places) << row.what;
        EXPECT_EQ(rig.pbx_side().received(), row.pbx) << row.what;
        EXPECT_TRUE(mem_client_count_is("dectmaster_location_upd", 0)) << row.what;
    }
}

TEST(handset_locations, an_old_radio_may_stay_silent) {
    roaming_rig rig;
    rig.hall.send(located(location_step::registration));
    rig.attic.send(located(location_step::update));
    run_for(501);
    EXPECT_TRUE(mem_client_count_is("dectmaster_location_upd", 0));
    EXPECT_EQ(rig.places(), "hall attic ");

    // Both radios must release the handset before it is at the third one.
    rig.yard.send(located(location_step::update));
    rig.hall.send(location_cancel_confirm{.ipei = roaming_handset});
    rig.attic.send(location_cancel_confirm{.ipei = roaming_handset});
    EXPECT_EQ(rig.places(), "yard ");
}

TEST(handset_locations, a_radio_that_gives_up_a_handset_ends_its_registration_or_its_move) {
    enum moment : uint8_t { before_it_moves, on_its_way, late };
    static constexpr struct {
        const char* what;
        bool gives_up; // true: the radio sends "lc"; false: it sends "lc_cfm"
        moment when;   // `late`: the master has stopped waiting for the radio
        bool forwards;
        const char *places, *pbx, *new_radio;
    } rows[] = {
        {"given up", true, before_it_moves, false, "", "RAS_STOP", ""},
        {"the same by a handset that forwards its calls", true, before_it_moves, true, "", "", ""},
        {"a late confirmation", false, late, false, "attic ", "", ""},
        {"given up late", true, late, false, "attic ", "", ""},
        {"the old radio gives it up on its way", true, on_its_way, false, "attic ", "",
         "<lu_ack ipei=\"000010000011\" roaming=\"true\" lang=\"1\" char-coding=\"2\"/>\n"},
    };
    for (const auto& row : rows) {
        roaming_rig rig;
        rig.hall.send(located(location_step::registration));
        if (row.forwards)
            rig.endpoint().cf_counter_up();
        if (row.when != before_it_moves)
            rig.attic.send(located(location_step::update));
        run_for(row.when == late ? 501 : 1);
        rig.pbx_side().forget();
        std::ignore = rig.attic.received();
        if (row.gives_up)
            rig.hall.send(location_cancel{.ipei = roaming_handset});
        else
            rig.hall.send(location_cancel_confirm{.ipei = roaming_handset});
        EXPECT_EQ(rig.places(), row.places) << row.what;
        EXPECT_EQ(rig.pbx_side().received(), row.pbx) << row.what;
        EXPECT_EQ(rig.attic.received(), row.new_radio) << row.what;
    }
}

TEST(handset_locations, unknown_handsets_are_rejected) {
    roaming_rig rig;
    rig.hall.send(handset_location{.step = location_step::update, .ipei = "000010000022"});
    EXPECT_EQ(rig.hall.received(),
              "<lu_ack ipei=\"000010000022\" lang=\"0\" error=\"unknown_endpoint\"/>\n");
    rig.hall.send(handset_location{.step = location_step::registration, .ipei = "000010000022"});
    EXPECT_EQ(rig.hall.received(), "<lc ipei=\"000010000022\" error=\"unknown\"/>\n");
    rig.hall.send(handset_location{.step = location_step::complete, .ipei = "000010000022"});
    EXPECT_EQ(rig.hall.received(), "");
}

TEST(handset_locations, a_changed_user_keeps_the_location_of_the_handset) {
    roaming_rig rig;
    rig.hall.send(located(location_step::registration));
    watched_endpoint watcher;
    rig.endpoint().add(watcher);
    rig.endpoint().cf_counter_up();
    dectmaster_ep* const old = &rig.endpoint();

    rig.add_handset("anna", "11", roaming_handset);
    dectmaster_ep& now = *rig.master().find_ep_by_number("11");
    EXPECT_NE(&now, old);
    EXPECT_EQ(rig.places(), "hall ");
    EXPECT_EQ(rig.master().language_of(now), 1);
    EXPECT_EQ(now.cf_counter(), 1);
    EXPECT_EQ(rig.pbx().count("MASTER_EP-SIG"), 1u);
    EXPECT_EQ(rig.pbx_side().received(), "RAS_STOP RAS_START");
    EXPECT_EQ(watcher.notifications, "replaced ");
    EXPECT_TRUE(mem_client_count_is("dectmaster_ep", 1));

    rig.users().handsets().delete_handset(roaming_handset);
    EXPECT_EQ(watcher.notifications, "replaced gone ");
    rig.hall.leave();
}

TEST(handset_locations, only_an_unanswered_call_follows_the_handset_to_another_radio) {
    enum state : uint8_t { paged, rings, lost, answered };
    for (const state call : {paged, rings, lost, answered}) {
        dect_call_rig rig;
        rig.locate(rig.kitchen);
        const fake_call_ptr pbx = rig.call_handset();
        const fake_call_ptr kitchen = rig.ringing_at(rig.kitchen);
        ASSERT_TRUE(pbx && kitchen);
        if (call != paged)
            kitchen->alert();
        if (call == answered)
            kitchen->answer();
        rig.lobby.send(handset_location{.ipei = rig.ipei});
        rig.kitchen.send(location_cancel_confirm{.ipei = rig.ipei});
        const fake_call_ptr lobby = rig.ringing_at(rig.lobby);
        EXPECT_EQ(static_cast<bool>(lobby), call != answered);
        if (call == lost) // the old radio gives up before the new one rings
            kitchen->hang_up(cause_handset_lost);
        if (call == rings || call == lost) {
            lobby->answer();
            kitchen->hang_up(cause_no_user_responding);
            EXPECT_FALSE(pbx->is_over());
            pbx->send(sig_event_info{.display = octets("A", 1)});
            EXPECT_EQ(byte_view(lobby->last<sig_event_info>().display).characters(), "A");
        }
        pbx->hang_up();
    }
}

TEST(handset_locations, a_moving_handset_can_refuse_a_call_but_its_new_radio_cannot) {
    for (const auto& [user_refuses, cause] :
         {std::pair(true, cause_normal), {true, cause_call_rejected}, {false, cause_normal}}) {
        dect_call_rig rig;
        rig.locate(rig.kitchen);
        const fake_call_ptr pbx = rig.call_handset(), kitchen = rig.ringing_at(rig.kitchen);
        kitchen->alert();
        rig.lobby.send(handset_location{.ipei = rig.ipei});
        rig.kitchen.send(location_cancel_confirm{.ipei = rig.ipei});
        const fake_call_ptr lobby = rig.ringing_at(rig.lobby);
        ASSERT_TRUE(lobby);
        (user_refuses ? kitchen : lobby)->send(sig_event_disc{.cause = cause_ie::of(cause)});
        EXPECT_TRUE(lobby->is_over());
        EXPECT_EQ(kitchen->is_over(), user_refuses);
        EXPECT_EQ(pbx->is_over(), user_refuses);
        if (!user_refuses)
            pbx->hang_up();
        EXPECT_TRUE(kitchen->is_over());
    }
}

// ---- Displays

TEST(idle_displays, show_the_text_of_the_smallest_key) {
    roaming_rig rig;
    rig.hall.send(located(location_step::registration));
    const auto shown = [&] {
        run_for(101);
        return rig.hall.received();
    };
    shown();
    dectmaster_ep& anna = rig.endpoint();
    rig.master().set_idle_display(anna, 5, "Five");
    EXPECT_EQ(shown(), "<idle_dsp_upd pun=\"000010000011\" txt=\"Five\"/>\n");
    rig.master().set_idle_display(anna, 3, "Three");
    EXPECT_EQ(shown(), "<idle_dsp_upd pun=\"000010000011\" txt=\"Three\"/>\n");
    rig.master().set_idle_display(anna, 5, "Five");
    rig.master().set_idle_display(anna, 7, "Seven");
    EXPECT_EQ(shown(), "");
    EXPECT_TRUE(mem_client_count_is("dectmaster_idle_display_element", 3));
    rig.master().clear_idle_display(anna, 3);
    rig.master().clear_idle_display(anna, 5);
    EXPECT_EQ(shown(), "<idle_dsp_upd pun=\"000010000011\" txt=\"Seven\"/>\n");

    rig.pbx_side().send_bound(ras_event_registration_down{});
    EXPECT_EQ(shown(), "<idle_dsp_upd pun=\"000010000011\" txt=\"PBX uit dienst\"/>\n");
    rig.pbx_side().send_bound(ras_event_registration_up{});
    EXPECT_EQ(shown(), "<idle_dsp_upd pun=\"000010000011\" txt=\"Seven\"/>\n");
}

} // namespace tarv_os

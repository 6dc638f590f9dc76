// Mobility: a mobile phone that belongs to a user of the PBX.
#include "common/os/log_events.h"
#include "common/pbx/admin/listings.h"
#include "common/pbx/mobility/mobility.h"
#include "common/pbx/record/record_xml.h"
#include "common/pbx/routing/transfer.h"
#include "common/pbx/settings/pbx_settings.h"
#include "test/unit/expect_has.h"
#include "test/unit/pbx/calls/office.h"

#include <random>

using namespace tarv_os;

namespace {

// Bob's mobile has the number 0171, and is called over the trunk line. The mobility object has the
// number 8.
struct mobile_office : office {
    explicit mobile_office(const char* fork = "", const char* object = "", std::string more = {},
                           const std::string& options = {})
        : office(options) {
        put_object(object);
        put_bob(fork, std::move(more));
    }

    void put_object(const char* attributes) {
        put_user("mob", "8",
                 {lib_string("<pseudo type='mobility'><mobility %s/></pseudo>", attributes)});
    }
    void put_bob(const char* fork, std::string more = {}) {
        put_user("bob", "20",
                 {lib_string("<fork e164='0171' mobility='mob' hw='cell' %s/>", fork),
                  more.empty() ? "<user/>" : more});
    }

    fake_call_ptr call_in(const char* number = "8", const char* from = "0171") const {
        return line.dial(number, from);
    }
    // Answers the newest call to the source of tones. Returns the tone that the call requests.
    std::string tone() {
        source = nullptr;
        while (const fake_call_ptr next = tones().take_call()) {
            next->answer();
            if (!next->setup().user_user.empty())
                source = next;
        }
        const char* const names[] = {"dialling", "ringback", "busy", "off"};
        for (int i = 0; source && i < 4; ++i)
            if (source->setup().user_user == pbx().settings().tone_command(pbx_tone(i)))
                return names[i];
        return "none";
    }
    static void press(const fake_call_ptr& at, std::string_view keys) {
        for (const char key : keys)
            at->press(key);
    }

    const pbx_phone line = add_gateway();
    fake_call_ptr source;
};

struct key_log final : mobility_digits::listener {
    bool on_r_key() override { return log += "<R>", !ambiguous; }
    void on_feature(char digit) override { log += lib_string("<F%c>", digit); }
    bool on_plain_key() override { return true; }
    void on_digit(char digit) override { log += digit; }
    void on_wrong_key() override { log += "<wrong>"; }

    bool ambiguous = false;
    std::string log;
};

} // namespace

TEST(pbx_mobility, keys_are_read) {
    const struct {
        const char* r_key;
        bool ambiguous;
        uint8_t max_scramble_key;
        const char *keys, *meaning;
    } cases[] = {
        {"**", false, 0, "1**2", "1<R>2"},
        {"**", true, 0, "**23", "<R><F2>3"},
        {"*#*", false, 0, "*#5*#*", "*#5<R>"},
        {"", false, 0, "**1", "**1"},
        {"**", false, 0, "A0123B45", "45 from 123"},
        {"**", false, 0, "A0B4", "4 from withheld"},
        {"**", false, 0, "A512BD4", "4"},
        {"**", false, 0, "C", "<wrong>"},
        {"**", false, 2, "C3", "<wrong>"},
        {"**", false, 2, "C210#**7", "99#<R>7"},
        {"**", false, 2, "C1363", "239"},
        {"**", false, 2, "C012**C3", "11<R>2"},
    };
    for (const auto& each : cases) {
        key_log heard;
        heard.ambiguous = each.ambiguous;
        mobility_digits digits(heard, each.r_key, each.max_scramble_key);
        for (const char key : std::string_view(each.keys))
            digits.press(key);
        if (const party_number& from = digits.calling_number())
            heard.log += " from " + std::string(from.is_restricted() ? "withheld" : from.digits());
        EXPECT_EQ(heard.log, each.meaning) << each.keys;
    }
}

TEST(pbx_mobility, settings_survive_a_rewrite) {
    const auto stored = [](const std::string& pseudo) {
        const xml_body_reader xml(pseudo);
        EXPECT_TRUE(xml);
        const auto config = read_record<mobility_config>(xml.root().child("mobility"));
        return xml_text_of([&](xml_body_node top) { add_record(top.add("pseudo"), config); });
    };
    const std::pair<std::vector<const char*>, const char*> cases[] = {
        {{}, "r-key=\"**\""},
        {{"/tone", "a%26b", "/r-key", "*#*#", "/no-alert", "/alive-timeout", "0x20"},
         "tone=\"a&amp;b\" r-key=\"*#*\" no-alert=\"true\" alive-timeout=\"32\""},
        {{"/r-key", "/alive-timeout", "0"}, "r-key=\"\""},
    };
    for (const auto& [options, attributes] : cases) {
        text error;
        const std::string first =
            stored(pbx_pseudo_handler::find("mobility")->type_xml(options, error).str());
        EXPECT_EQ(first, lib_string("<pseudo><mobility %s/></pseudo>", attributes));
        EXPECT_EQ(stored(first), first);
    }
}

TEST(pbx_mobility, rings_dials_toggles_and_is_called_again) {
    mobile_office rig("delay='2'");
    const auto [anna, desk] = rig.ring(rig.anna, "20", rig.bob);
    EXPECT_FALSE(rig.line.call());
    rig.wait(2);
    const fake_call_ptr mobile = rig.line.call();
    ASSERT_TRUE(mobile);
    EXPECT_EQ(mobile->setup().cdpn.digits(), "0171");
    EXPECT_EQ(mobile->setup().cgpn.digits(), "10");
    EXPECT_EQ(mobile->last<fty_event_diverting_leg2>().diverting.number.digits(), "20");
    mobile->alert();
    mobile->answer();
    EXPECT_EQ(anna->last<sig_event_conn>().cn.digits(), "20");
    EXPECT_TRUE(desk->closed());
    EXPECT_TRUE(anna->reconnected_with(*mobile));
    rig.press(mobile, "*5");
    EXPECT_EQ(anna->digits(), "*5");

    std::ignore = anna->received();
    rig.press(mobile, "**");
    EXPECT_EQ(anna->received(), "SIG_FACILITY(FTY_HOLD_NOTIFY)");
    EXPECT_EQ(rig.tone(), "dialling");
    EXPECT_TRUE(mobile->reconnected_with(*rig.source));
    rig.press(mobile, "30");
    EXPECT_EQ(rig.source->last<sig_event_user_info>().user_user,
              rig.pbx().settings().tone_command(pbx_tone::stop));
    run_for(75);
    const fake_call_ptr carol = rig.carol.call();
    ASSERT_TRUE(carol);
    EXPECT_EQ(carol->setup().cgpn.digits(), "20");
    carol->alert();
    EXPECT_EQ(rig.tone(), "ringback");
    carol->answer();
    EXPECT_TRUE(carol->reconnected_with(*mobile));
    EXPECT_EQ(rig.user("bob").calls().busy(), 2u);

    rig.press(mobile, "**2");
    EXPECT_TRUE(anna->reconnected_with(*mobile));
    anna->hang_up();
    EXPECT_EQ(rig.user("bob").calls().busy(), 1u);
    EXPECT_EQ(rig.tone(), "busy");
    mobile->hang_up();
    run_for(149);
    EXPECT_FALSE(rig.line.call());
    run_for(1);
    const fake_call_ptr again = rig.line.call();
    ASSERT_TRUE(again);
    std::ignore = carol->received();
    again->alert();
    again->answer();
    EXPECT_EQ(carol->received(), "SIG_FACILITY(FTY_RETRIEVE_NOTIFY)");
    EXPECT_TRUE(carol->reconnected_with(*again));
    carol->hang_up();
    EXPECT_EQ(again->cause(), cause_normal);
    EXPECT_EQ(rig.pbx().legs().count(), 0u);
}

TEST(pbx_mobility, applications_see_it_answer_a_transferred_call_and_ring_again) {
    mobile_office rig;
    rig.put_user("dora", "40", {"<fork e164='0171' mobility='mob'/>"});
    state_log seen;
    rig.user("dora").calls().add_connector_info(seen);
    const auto [anna, carol] = rig.connect(rig.anna, "30", rig.carol);
    carol->transfer_to("40");
    const fake_call_ptr mobile = rig.line.call();
    std::ignore = seen.take();
    mobile->answer();
    EXPECT_EQ(seen.take(), "r-ct:81 x-conn:85 ");

    rig.press(mobile, "**");
    mobile->hang_up();
    run_for(150);
    std::ignore = seen.take();
    const fake_call_ptr again = rig.line.call();
    again->alert();
    EXPECT_EQ(seen.take(), "x-alert:184 ");
    again->answer();
    EXPECT_EQ(seen.take(), "update:84 r-ct:84 x-conn:85 ");
}

TEST(pbx_mobility, returns_to_a_party_that_is_being_transferred) {
    for (const bool is_called_again : {false, true}) {
        mobile_office rig;
        auto [anna, mobile] = rig.connect(rig.anna, "20", rig.line);
        rig.press(mobile, "**");
        if (is_called_again) {
            mobile->hang_up();
            run_for(150);
            mobile = rig.line.call();
        }
        anna->transfer_to("30");
        anna->hang_up();
        is_called_again ? mobile->answer() : rig.press(mobile, "**");
        const fake_call_ptr carol = rig.carol.call();
        carol->answer();
        EXPECT_TRUE(carol->reconnected_with(*mobile)) << is_called_again;
    }
}

TEST(pbx_mobility, call_is_recorded) {
    mobile_office rig;
    const auto [anna, mobile] = rig.ring(rig.anna, "20", rig.line);
    mobile->alert();
    mobile->answer();
    anna->hang_up();
    const auto& sent = rig.log().last<log_event_packet>();
    EXPECT_EQ(sent.kind, log_kind::call_record);
    const std::string record = sent.data.str();
    EXPECT_HAS(record, R"( cn="bob" e164="20" dir="to"><event msg="setup-to")");
    size_t at = 0;
    for (const char* message : {"setup-to", "alert-from", "conn-from", "rel-to"})
        at = record.find(lib_string(R"(<event msg="%s" time=")", message), at);
    EXPECT_NE(at, record.npos) << record;
}

TEST(pbx_mobility, control_characters_in_a_name_break_neither_the_record_nor_the_list_of_calls) {
    mobile_office rig;
    sig_event_setup setup = rig.line.setup_to("20");
    setup.source_email = ucs2_text(u"ev\1a");
    const fake_call_ptr eva = rig.line.dial(std::move(setup));
    packet calls;
    xml_calls(calls, rig.pbx());
    eva->hang_up();
    for (const std::string& xml : {calls.str(), rig.log().last<log_event_packet>().data.str()})
        EXPECT_HAS(xml, "h323=\"eva\"");
}

TEST(pbx_mobility, its_ringing_reports_the_presence_of_its_user_if_configured) {
    for (const auto& [option, heard] :
         {std::pair{"", "SIG_ALERT"},
          {"/alert-presence", "SIG_ALERT(FTY_PRESENCE_NOTIFY FTY_PRESENCE_NOTIFY)"}}) {
        mobile_office rig("", "", "<presence c='tel:' a='lunch' n='soon'/>", option);
        rig.stack().unregister(rig.bob.reference);
        const fake_call_ptr anna = rig.anna.dial("20");
        rig.line.call()->alert();
        EXPECT_EQ(anna->received(), heard);
        const auto told = fty_packets_to_events(anna->last<sig_event_alert>().facilities);
        if (const auto* phones = find_facility<fty_event_presence_notify>(told)) {
            EXPECT_EQ(phones->activity, presence::lunch);
            EXPECT_EQ(phones->note.view(), "soon");
        }
    }
}

// Callers aren't connected with the mobile's network yet. An H.323 phone that expects a tone from
// there would be silent.
TEST(pbx_mobility, its_network_announces_no_tone_to_the_caller) {
    mobile_office rig;
    const fake_call_ptr anna = rig.anna.dial("20");
    const char in_band_info[] = "\x82\x88";
    rig.line.call()->send(sig_event_alert{.media = app_media(channels_command::select),
                                          .in_band_info = true,
                                          .progress = packet(in_band_info)});
    const sig_event_alert& heard = anna->last<sig_event_alert>();
    EXPECT_FALSE(heard.media.channels || heard.in_band_info || heard.progress);
}

// Networks behind a SIP line often send their ringing tone in a 183, and no 180.
TEST(pbx_mobility, the_ringing_tone_of_its_network_is_an_alert_if_configured) {
    for (const auto& [object, heard] : {std::pair{"", ""}, {"no-alert='true'", "SIG_ALERT"}}) {
        mobile_office rig("", object);
        rig.stack().unregister(rig.bob.reference);
        const fake_call_ptr anna = rig.anna.dial("20");
        const fake_call_ptr mobile = rig.line.call();
        for (int i = 0; i < 2; ++i) // a repeated 183 is no second alert
            mobile->send(sig_event_progress{.in_band_info = true});
        EXPECT_EQ(anna->received(), heard);
    }
}

TEST(pbx_mobility, outcome_of_a_call_that_rings_only_at_the_mobile) {
    const char* const cfnr = "<cd type='cfnr'><ep e164='30'/></cd>";
    const char* const cfb = "<cd type='cfb'><ep e164='30'/></cd>";
    constexpr int answers = -1, rings_on = 0;
    const struct {
        const char *fork, *rule;
        uint32_t ticks;
        int then; // next action of the mobile, or the cause with which it hangs up
        const char* fate;
    } cases[] = {
        {"min='5' max='20'", "", 249, answers, "18"},
        {"min='5' max='20'", "", 999, answers, "talks"},
        {"min='5' max='20'", "", 1000, rings_on, "18"},
        {"max='20'", "", 1, answers, "talks"},
        {"max='20'", "", 1000, rings_on, "18"},
        {"min='5'", cfnr, 1, answers, "carol"},
        {"", cfnr, 800, rings_on, "carol"},
        {"", "", 1, cause_no_answer, "17"},
        {"", cfb, 1, cause_call_rejected, "carol"},
        {"", "<fork e164='30' delay='20'/>", 1, cause_call_rejected, "17"},
    };
    for (const auto& each : cases) {
        mobile_office rig(each.fork, "", each.rule);
        rig.stack().unregister(rig.bob.reference);
        const auto [anna, mobile] = rig.ring(rig.anna, "20", rig.line);
        run_for(each.ticks);
        if (each.then == answers)
            mobile->answer();
        else if (each.then != rings_on)
            mobile->hang_up(static_cast<uint8_t>(each.then));
        const std::string fate = rig.carol.call()                  ? "carol"
                                 : anna->reconnected_with(*mobile) ? "talks"
                                                                   : std::to_string(anna->cause());
        EXPECT_EQ(fate, each.fate) << each.fork << each.rule << each.ticks;
        EXPECT_EQ(mobile->closed(), fate != "talks");
    }
}

// If a craftsman's mobile has no coverage, the office rings at once.
TEST(pbx_mobility, a_delayed_fork_rings_immediately_if_the_mobile_cannot_be_reached) {
    mobile_office rig("", "", "<fork e164='30' delay='20'/>");
    rig.stack().unregister(rig.bob.reference);
    rig.anna.dial("20");
    rig.line.call()->hang_up(cause_subscriber_absent);
    EXPECT_TRUE(rig.carol.call());
}

TEST(pbx_mobility, shows_no_name_of_a_withheld_caller) {
    mobile_office rig;
    rig.put_entry("anna", {{"dn", "Anna Berg"}});
    rig.anna.dial("20", "R10");
    EXPECT_TRUE(rig.line.call()->last<fty_event_name_identification>().restricted);
}

TEST(pbx_mobility, its_withheld_number_does_not_hide_its_user) {
    mobile_office rig;
    const auto [anna, mobile] = rig.ring(rig.anna, "20", rig.line);
    mobile->send(sig_event_conn{.cn = party_number::from_text("R0171")});
    EXPECT_EQ(anna->last<sig_event_conn>().cn.digits(), "20");
    EXPECT_FALSE(anna->last<sig_event_conn>().cn.is_restricted());
}

TEST(pbx_mobility, only_declining_at_the_mobile_stops_the_desk_phone) {
    for (const uint8_t cause : {cause_call_rejected, cause_no_answer}) {
        mobile_office rig("", "no-alert='true'");
        const fake_call_ptr anna = rig.anna.dial("20"), desk = rig.bob.call();
        const fake_call_ptr mobile = rig.line.call();
        mobile->send(sig_event_call_proc{});
        mobile->send(sig_event_progress{});
        EXPECT_EQ(anna->received(), "SIG_CALL_PROC SIG_ALERT");
        mobile->hang_up(cause);
        EXPECT_EQ(desk->closed(), cause == cause_call_rejected);
        EXPECT_EQ(anna->cause(), cause == cause_call_rejected ? 17 : -1);
    }
}

TEST(pbx_mobility, a_busy_mobile_behind_a_sip_line_leaves_the_desk_phone_ringing) {
    mobile_office rig("", "no-alert='true'");
    const fake_call_ptr anna = rig.anna.dial("20"), desk = rig.bob.call(), mobile = rig.line.call();
    mobile->send(sig_event_progress{.in_band_info = true}); // an announcement
    mobile->hang_up(cause_user_busy);
    EXPECT_FALSE(desk->closed() || anna->closed());
}

TEST(pbx_mobility, a_second_call_waits_and_is_answered_or_rejected) {
    mobile_office rig;
    rig.stack().unregister(rig.bob.reference);
    const auto [anna, mobile] = rig.connect(rig.anna, "20", rig.line);
    EXPECT_EQ(rig.carol.dial("20")->cause(), 17);

    rig.put_bob("cw='true'");
    rig.register_phone("bob"); // rings until the mobile rejects the call
    fake_call_ptr carol = rig.carol.dial("20");
    EXPECT_EQ(carol->received(), "SIG_ALERT(FTY_CALL_WAITING)");
    EXPECT_EQ(rig.tone(), "busy");
    EXPECT_TRUE(anna->paused());
    run_for(20);
    EXPECT_TRUE(anna->reconnected_with(*mobile));
    rig.press(mobile, "**0");
    EXPECT_TRUE(carol->closed());

    rig.carol.dial("20")->hang_up();
    carol = rig.carol.dial("20");
    EXPECT_TRUE(rig.leg_of("carol").state().has(call_flag::waiting));
    rig.press(mobile, "**2");
    EXPECT_TRUE(carol->reconnected_with(*mobile));
    EXPECT_FALSE(rig.leg_of("carol").state().has(call_flag::waiting));
    rig.press(mobile, "**4");
    EXPECT_TRUE(carol->reconnected_with(*anna));
    EXPECT_TRUE(mobile->closed());
}

TEST(pbx_mobility, a_waiting_caller_is_diverted_unless_the_mobile_is_called_again) {
    for (const bool called_again : {false, true}) {
        mobile_office rig("cw='true'", "", "<cd type='cfnr'><ep e164='40'/></cd>");
        const pbx_phone mailbox = rig.add_phone("mailbox", "40");
        rig.stack().unregister(rig.bob.reference);
        const fake_call_ptr mobile = rig.connect(rig.anna, "20", rig.line).called;
        rig.carol.dial("20");
        if (called_again)
            mobile->hang_up();
        rig.wait(15);
        EXPECT_EQ(mailbox.call() == nullptr, called_again);
    }
}

TEST(pbx_mobility, is_called_back_when_a_transferred_party_gets_no_answer) {
    mobile_office rig;
    rig.stack().unregister(rig.bob.reference);
    const auto [anna, mobile] = rig.connect(rig.anna, "20", rig.line);
    rig.press(mobile, "**");
    rig.tone();
    rig.press(mobile, "30");
    run_for(75);
    const fake_call_ptr carol = rig.carol.call();
    carol->alert();
    rig.press(mobile, "**4");
    EXPECT_TRUE(mobile->closed());
    const fake_call_ptr meanwhile = rig.call_in();
    carol->hang_up(cause_call_rejected);
    rig.wait(2);
    EXPECT_FALSE(rig.line.call());
    meanwhile->hang_up();
    rig.wait(2);
    const fake_call_ptr again = rig.line.call();
    ASSERT_TRUE(again);
    again->answer();
    EXPECT_TRUE(anna->reconnected_with(*again));
}

TEST(pbx_mobility, a_call_waiting_behind_a_held_one_can_be_answered_or_rejected_later) {
    for (const auto& [keys, answer] : {std::pair("**2", "SIG_CONN"), {"**0", "SIG_REL"}}) {
        mobile_office rig("cw='true'");
        rig.stack().unregister(rig.bob.reference);
        const auto [anna, mobile] = rig.connect(rig.anna, "20", rig.line);
        const fake_call_ptr carol = rig.carol.dial("20");
        rig.press(mobile, "**2");
        const fake_call_ptr third = rig.line.dial("20");
        rig.press(mobile, "**2");
        carol->hang_up();
        std::ignore = third->received();
        rig.press(mobile, keys);
        EXPECT_EQ(third->received(), answer) << keys;
    }
}

TEST(pbx_mobility, with_two_parties_it_opens_a_third_line_or_ends_one) {
    mobile_office rig("cw='true'");
    rig.stack().unregister(rig.bob.reference);
    const auto [anna, mobile] = rig.connect(rig.anna, "20", rig.line);
    const fake_call_ptr carol = rig.carol.dial("20");
    rig.press(mobile, "**2**");
    rig.tone();
    run_for(150);
    EXPECT_EQ(rig.tone(), "dialling");
    rig.press(mobile, "**");
    EXPECT_TRUE(carol->reconnected_with(*mobile));
    rig.press(mobile, "**1");
    EXPECT_TRUE(carol->closed());
    EXPECT_TRUE(anna->reconnected_with(*mobile));

    anna->send(sig_event_disc{.in_band_info = true});
    EXPECT_TRUE(mobile->last<sig_event_disc>().in_band_info);
}

TEST(pbx_mobility, stays_silent_while_its_user_is_busy_at_the_desk) {
    mobile_office rig("cw='true'", "", "<user busy-out='1'/>");
    rig.connect(rig.anna, "20", rig.bob);
    EXPECT_TRUE(rig.line.call()->closed());
    EXPECT_EQ(rig.carol.dial("20")->cause(), cause_user_busy);
}

TEST(pbx_mobility, gets_early_media_of_the_dialled_party) {
    for (const bool alerts : {true, false}) {
        mobile_office rig;
        const auto [anna, mobile] = rig.connect(rig.anna, "20", rig.line);
        rig.press(mobile, "**0555");
        EXPECT_EQ(rig.tone(), "dialling");
        run_for(75);
        const fake_call_ptr outside = rig.line.call();
        const call_media media = app_media(channels_command::proposal);
        outside->send(alerts ? event(sig_event_alert{.media = media, .in_band_info = true})
                             : event(sig_event_progress{.media = media, .in_band_info = true}));
        EXPECT_TRUE(outside->reconnected_with(*mobile));
        EXPECT_TRUE(rig.source->closed());
        outside->hang_up(cause_user_busy);
        EXPECT_EQ(rig.tone(), "busy");
        rig.press(mobile, "**");
        EXPECT_TRUE(anna->reconnected_with(*mobile));
    }
}

TEST(pbx_mobility, calls_in_and_dials_as_its_user) {
    mobile_office rig("", "alive-timeout='100'", "<user filter='local'/>");
    rig.define_filter();
    EXPECT_EQ(rig.call_in("8", "0172")->cause(), 63);
    const auto through = [&](const char* number, const char* keys, uint32_t ticks) {
        const fake_call_ptr mobile = rig.call_in(number);
        EXPECT_EQ(rig.tone(), "dialling");
        EXPECT_EQ(mobile->received(), "SIG_CONN");
        rig.press(mobile, keys);
        run_for(ticks);
        return mobile;
    };
    EXPECT_TRUE(through("8", "", 100)->closed());
    EXPECT_TRUE(through("8", "C", 0)->closed());
    EXPECT_EQ(through("8", "30", 75)->cause(), 52);

    fake_call_ptr mobile = through("8", "A077B0", 75);
    const fake_call_ptr outside = rig.line.call();
    EXPECT_EQ(outside->setup().cgpn.digits(), "77");
    rig.press(mobile, "0"); // the filter also checks digits that are dialled later
    EXPECT_EQ(mobile->cause(), 52);
    EXPECT_TRUE(outside->closed());

    mobile = through("810", "", 25);
    rig.anna.call()->hang_up(cause_user_busy);
    EXPECT_EQ(rig.tone(), "busy");
    run_for(100);
    EXPECT_TRUE(mobile->closed());

    mobile = through("810", "", 25);
    const fake_call_ptr anna = rig.anna.call();
    ASSERT_TRUE(anna);
    anna->answer();
    rig.wait(10);
    EXPECT_TRUE(anna->reconnected_with(*mobile));
    EXPECT_TRUE(rig.source->closed());

    EXPECT_EQ(rig.carol.dial("8")->cause(), 63);
    const fake_call_ptr desk = rig.bob.dial("8");
    EXPECT_EQ(desk->last<sig_event_conn>().cn.digits(), "10");
    EXPECT_TRUE(mobile->closed());
    EXPECT_TRUE(anna->reconnected_with(*desk));
    EXPECT_FALSE(anna->is_over());
}

TEST(pbx_mobility, a_call_dialled_with_pauses_is_diverted_like_others) {
    mobile_office rig;
    rig.put_user("anna", "10", {"<user cfnr='5'/>", "<cd type='cfnr'><ep e164='30'/></cd>"});
    const fake_call_ptr mobile = rig.call_in();
    EXPECT_EQ(rig.tone(), "dialling");
    for (const char* key : {"1", "0"}) {
        rig.press(mobile, key);
        run_for(75);
    }
    rig.anna.call()->alert();
    rig.wait(5);
    EXPECT_TRUE(rig.carol.call());
}

TEST(pbx_mobility, a_line_reached_by_a_diversion_gets_no_barred_digits) {
    for (const bool barred : {true, false}) {
        mobile_office rig("", "", "<user filter='local'/>");
        rig.define_filter();
        rig.put_user("anna", "10", {"<cd type='cfu'><ep e164='0'/></cd>"});
        const fake_call_ptr mobile = rig.call_in("810");
        EXPECT_EQ(rig.tone(), "dialling");
        run_for(25);
        const fake_call_ptr outside = rig.line.call();
        rig.press(mobile, barred ? "0" : "5");
        EXPECT_NE(str::contains(outside->received(), "SIG_INFO"), barred);
    }
}

TEST(pbx_mobility, keys_pressed_while_its_party_is_transferred_dial_nothing) {
    mobile_office rig;
    const fake_call_ptr anna = rig.anna.dial("20"), mobile = rig.line.call();
    mobile->answer();
    anna->transfer_to("30");
    const fake_call_ptr carol = rig.carol.call();
    EXPECT_TRUE(carol->received().starts_with("SIG_SETUP"));
    anna->hang_up();
    rig.press(mobile, "5");
    EXPECT_EQ(rig.leg_of("bob").parties().remote.number.digits(), "10");
    EXPECT_EQ(carol->received(), "");
    carol->answer();
    EXPECT_TRUE(mobile->reconnected_with(*carol));
}

TEST(pbx_mobility, an_announcement_does_not_answer_as_a_mobile) {
    mobile_office rig;
    rig.put_user("night", "50", {"<pseudo type='bool'/>"});
    rig.put_user("carol", "30", {"<cd type='cfb'><ep e164='50'/></cd>"});
    const auto call_bob = [&](const char* mobile) {
        rig.put_user("bob", "20", {lib_string("<fork e164='%s' mobility='mob'/>", mobile)});
        return rig.anna.dial("20");
    };
    const auto expect_only_bob_to_answer = [&](const fake_call_ptr& out) {
        rig.tone();
        EXPECT_EQ(out->received(), "");
        rig.bob.call()->hang_up(cause_no_circuit);
        EXPECT_TRUE(out->is_over());
    };
    expect_only_bob_to_answer(call_bob("50"));

    const fake_call_ptr forwarded = call_bob("30");
    rig.carol.call()->hang_up(cause_user_busy);
    expect_only_bob_to_answer(forwarded);
}

TEST(pbx_mobility, does_not_leave_two_announcements_connected) {
    mobile_office rig;
    rig.put_user("night", "50", {"<pseudo type='bool'/>"});
    device_call(rig.user("bob"), "cell", pbx_phone::setup_to("50"));
    const fake_call_ptr mobile = rig.line.call();
    mobile->answer();
    rig.tone();
    mobile->transfer_to("50");
    rig.tone();
    EXPECT_EQ(rig.pbx().legs().count(), 0u);
}

TEST(pbx_mobility, an_application_calls_and_holds_through_it) {
    mobile_office rig;
    pbx_connector_api* leg = device_call(rig.user("bob"), "cell", pbx_phone::setup_to("10"));
    const fake_call_ptr mobile = rig.line.call();
    EXPECT_FALSE(rig.anna.call());
    mobile->answer();
    EXPECT_EQ(rig.tone(), "off");
    const fake_call_ptr anna = rig.anna.call();
    anna->answer();
    const char* const keys[] = {"/dtmf", "12"};
    device_cmd(rig.user("bob"), "cell", keys);
    leg->hold_request();
    run_for(1);
    EXPECT_EQ(anna->digits(), "12");
    EXPECT_TRUE(mobile->paused());
    leg->retrieve_request();
    run_for(1);
    EXPECT_TRUE(anna->reconnected_with(*mobile));

    device_call(rig.user("bob"), "cell", pbx_phone::setup_to("30"));
    EXPECT_TRUE(rig.carol.call());
    EXPECT_TRUE(mobile->paused());
}

// The party may have learnt of the hold from the mobile's SDP, and must learn of its end.
TEST(pbx_mobility, its_party_is_told_when_the_mobile_holds_and_retrieves) {
    mobile_office rig;
    const auto [anna, mobile] = rig.connect(rig.anna, "20", rig.line);
    mobile->send_facility(fty_event_hold_notify{});
    EXPECT_EQ(anna->received(), "SIG_FACILITY(FTY_HOLD_NOTIFY)");
    mobile->send_facility(fty_event_retrieve_notify{});
    EXPECT_EQ(anna->received(), "SIG_FACILITY(FTY_RETRIEVE_NOTIFY)");
    mobile->send_facility(fty_event_remote_hold{});
    EXPECT_EQ(anna->received(), "SIG_FACILITY(FTY_REMOTE_HOLD)");
    mobile->send_facility(fty_event_remote_retrieve{});
    EXPECT_EQ(anna->received(), "SIG_FACILITY(FTY_REMOTE_RETRIEVE)");
}

TEST(pbx_mobility, its_party_is_retrieved_when_it_leaves_a_mobile_that_holds) {
    for (const bool asks : {false, true}) {
        mobile_office rig;
        const auto [anna, mobile] = rig.connect(rig.anna, "20", rig.line);
        mobile->send_facility(asks ? event(fty_event_remote_hold{})
                                   : event(fty_event_hold_notify{}));
        redirect(rig.leg_of("anna"), rig.user("bob"), sig_party::from_text("30"));
        serial_queue_run();
        rig.carol.call()->answer();
        EXPECT_HAS(anna->received(), asks ? "FTY_REMOTE_RETRIEVE" : "FTY_RETRIEVE_NOTIFY");
    }
}

// New media during a hold, such as after the tone of a waiting call, close the mobile's audio.
TEST(pbx_mobility, is_told_when_its_party_retrieves_after_new_media) {
    mobile_office rig;
    const auto [anna, mobile] = rig.connect(rig.anna, "20", rig.line);
    const auto told_after = [&](event hold, bool new_media, event retrieval) {
        anna->send_facility(std::move(hold));
        if (new_media)
            anna->send(sig_event_channels{app_media(channels_command::select, 7000)});
        mobile->received();
        anna->send_facility(std::move(retrieval));
        return mobile->received();
    };
    EXPECT_EQ(told_after(fty_event_hold_notify{}, false, fty_event_retrieve_notify{}), "");
    EXPECT_EQ(told_after(fty_event_hold_notify{}, true, fty_event_retrieve_notify{}),
              "SIG_FACILITY(FTY_RETRIEVE_NOTIFY)");
    EXPECT_EQ(told_after(fty_event_remote_hold{}, true, fty_event_remote_retrieve{}),
              "SIG_FACILITY(FTY_REMOTE_RETRIEVE)");

    // If an application holds the call, the mobile hears music.
    rig.leg_of("anna").hold_request();
    anna->send(sig_event_channels{app_media(channels_command::select, 7000)});
    mobile->received();
    rig.leg_of("anna").retrieve_request();
    run_for(1);
    EXPECT_EQ(mobile->received(), "");
}

TEST(pbx_mobility, its_party_stays_connected_when_the_mobile_transfers_or_the_object_changes) {
    mobile_office rig;
    const auto [anna, mobile] = rig.connect(rig.anna, "20", rig.line);
    mobile->transfer_to("30");
    const fake_call_ptr carol = rig.carol.call();
    carol->answer();
    EXPECT_TRUE(anna->reconnected_with(*carol));
    EXPECT_EQ(rig.pbx().legs().count(), 2u);
    carol->hang_up();

    const conversation next = rig.connect(rig.anna, "20", rig.line);
    rig.put_object("r-key='#'");
    EXPECT_EQ(rig.pbx().legs().count(), 2u);
    EXPECT_TRUE(next.caller->reconnected_with(*next.called));
    next.called->hang_up();
    EXPECT_TRUE(next.caller->closed());

    const conversation last = rig.connect(rig.anna, "20", rig.line);
    rig.press(last.called, "#");
    rig.delete_entry("bob");
    rig.wait(5);
    EXPECT_EQ(rig.pbx().legs().count(), 0u);
}

TEST(pbx_mobility, forks_find_a_renamed_object) {
    mobile_office rig;
    user_record renamed = rig.user("mob").record();
    renamed.cn = "mobiles";
    rig.user("mob").update(std::move(renamed));
    rig.put_user("bob", "20", {"<fork e164='0171' mobility='mobiles' hw='cell'/>"});
    rig.anna.dial("20");
    EXPECT_TRUE(rig.line.call());
}

TEST(pbx_mobility, deleting_the_object_keeps_a_party_held_by_an_application) {
    mobile_office rig;
    rig.stack().unregister(rig.bob.reference);
    const auto [anna, mobile] = rig.connect(rig.anna, "20", rig.line);
    rig.leg_of("anna").hold_request();
    rig.tone();
    rig.delete_entry("mob");
    rig.tone();
    EXPECT_TRUE(anna->paused() && !mobile->is_over());
    rig.leg_of("anna").retrieve_request();
    serial_queue_run();
    EXPECT_TRUE(anna->reconnected_with(*mobile));
}

// After each round, the class `office` checks that no object is left.
TEST(pbx_mobility, leaves_no_objects_after_random_events) {
    for (unsigned seed = 0; seed < 150; ++seed) {
        SCOPED_TRACE(seed);
        std::mt19937 random(seed);
        const auto any = [&](const auto& all) { return all[random() % std::size(all)]; };
        const char* const forks[] = {"cw='true'", "cw='true' min='1' max='3'", "delay='1'"};
        const char* const keys[] = {"**", "**2", "**1", "**4", "**0", "**#", "10", "30", "20", "8"};
        mobile_office rig("cw='true'");
        std::vector<fake_call_ptr> unanswered;
        for (int step = 0; step < 80; ++step) {
            for (const pbx_phone& phone : {rig.anna, rig.bob, rig.carol, rig.line})
                while (const fake_call_ptr call = phone.call())
                    unanswered.push_back(call);
            const std::vector<fake_call_ptr> open = rig.phones().open_calls();
            for (fake_signaling* on : {&rig.phones(), &rig.tones()})
                on->full = random() % 20 == 0;
            if (!open.empty())
                any(open)->unreachable = random() % 20 == 0;
            const unsigned what = random() % 42;
            if (what < 6) {
                (what % 2 ? rig.anna : rig.carol).dial("20");
            } else if (what < 14 && !unanswered.empty()) {
                unanswered.back()->alert();
                unanswered.back()->answer();
                unanswered.pop_back();
            } else if (what < 24) {
                for (const fake_call_ptr& each : open)
                    rig.press(each, any(keys));
            } else if (what < 28 && !open.empty()) {
                any(open)->hang_up();
            } else if (what < 31) {
                rig.tone();
            } else if (what < 35) {
                run_for(random() % 200);
            } else if (what == 35) {
                random() % 2 ? rig.call_in() : rig.bob.dial("8");
            } else if (what == 36) {
                rig.put_bob(any(forks));
                device_call(rig.user("bob"), "cell", pbx_phone::setup_to("30"));
            } else if (what == 37) {
                rig.put_object(random() % 2 ? "" : "tone='carol'");
            } else if (what == 38 && step % 4 == 0) {
                rig.delete_entry(step % 8 ? "bob" : "mob");
                rig.put_object("");
                rig.put_bob(any(forks));
            } else if (what > 38) {
                for (pbx_connector_api* leg : rig.user("bob").calls().legs())
                    random() % 2 ? leg->hold_request() : leg->retrieve_request();
                serial_queue_run();
            }
        }
        rig.phones().full = rig.tones().full = false;
        for (int round = 0; round < 3; ++round) {
            for (const fake_call_ptr& each : rig.phones().open_calls())
                each->hang_up();
            rig.wait(4);
        }
    }
}

// Boolean objects of the PBX: their time maps, their configuration, and calls to them.
#include "common/lib/date.h"
#include "common/lib/document/record_io.h"
#include "common/pbx/objects/time_map.h"
#include "common/pbx/pbx_pseudo.h"
#include "common/pbx/routing/pickup.h"
#include "common/pbx/routing/transfer.h"
#include "common/pbx/users/pbx_bool.h"
#include "test/unit/expect_has.h"
#include "test/unit/pbx/calls/office.h"

using namespace tarv_os;

TEST(pbx_time_map, matches_days_hours_and_dates) {
    constexpr const char* night = "start-h='22' end-h='6'";
    constexpr const char* holidays = "start-month='12' start-day='24' end-month='12' end-day='26'";
    const std::string since_2024 = std::string(holidays) + " start-year='2024'";
    const struct {
        std::string entry;
        int year, month, day, hour, minute;
        bool matches;
    } cases[] = {
        {night, 2025, 3, 3, 23, 30, true},
        {night, 2025, 3, 3, 5, 0, true},
        {night, 2025, 3, 3, 12, 0, false},
        {"start-h='8' end-h='17'", 2025, 3, 3, 7, 59, false},
        {"start-h='8' end-h='17'", 2025, 3, 3, 8, 0, true},
        {"start-h='8' end-h='17'", 2025, 3, 3, 17, 0, true},
        {"start-h='8' end-h='17'", 2025, 3, 3, 17, 1, false},
        {"start-h='08' end-h='17'", 2025, 3, 3, 7, 59, false},
        {"start-month='09' end-month='09'", 2025, 3, 3, 12, 0, false},
        {"start-h='8' end-h='8'", 2025, 3, 3, 3, 0, true},
        {"start-h='8'", 2025, 3, 3, 23, 59, true},
        {"start-h='25' end-h='1'", 2025, 3, 3, 0, 0, true},
        {"days='56'", 2025, 3, 1, 12, 0, true}, // a Saturday
        {"days='56'", 2025, 3, 2, 12, 0, true},
        {"days='56'", 2025, 3, 3, 12, 0, false},
        {"days='5P '", 2025, 3, 3, 12, 0, false},
        {holidays, 2031, 12, 23, 12, 0, false},
        {holidays, 2031, 12, 24, 12, 0, true},
        {holidays, 2031, 12, 26, 12, 0, true},
        {holidays, 2031, 12, 27, 12, 0, false},
        {since_2024, 2023, 12, 25, 12, 0, false},
        {since_2024, 2024, 3, 3, 12, 0, false},
        {since_2024, 2025, 3, 3, 12, 0, true},
    };
    for (const auto& c : cases) {
        const xml_body_reader xml("<time-map " + c.entry + "/>");
        ASSERT_TRUE(xml);
        const auto entry = read_record<time_map_entry>(xml.root());
        std::tm now{};
        now.tm_year = c.year - 1900, now.tm_mon = c.month - 1, now.tm_mday = c.day;
        now.tm_hour = c.hour, now.tm_min = c.minute;
        EXPECT_EQ(entry.matches(lib_gmtime(lib_timegm(now))), c.matches)
            << c.entry << " on " << date_text(lib_timegm(now));
    }
}

namespace {

struct pbx_bool_object : testing::Test, office {
    void TearDown() override { delete_entry("night"); }

    void put_night(const std::string& attributes, const std::string& children = {}) {
        put_user("night", "7",
                 {"<pseudo type='bool' " + attributes + ">" + children + "</pseudo>"});
        run_for(1);
    }
    std::string stored_view() {
        xml_io xml;
        const xml_io::index pseudo = xml.add_tag(xml_io::none, "pseudo");
        xml.add_attrib(pseudo, "type", "bool");
        user("night").pseudo()->config_xml(xml, pseudo);
        return xml.encode().str();
    }
    std::string shown_state() {
        run_for(1);
        EXPECT_EQ(user("night").calls().legs().size(), 1u);
        return std::string(leg_of("night").parties().own.number.digits());
    }
    static std::string announced(const fake_call& source) {
        return source.setup().user_user.empty()
                   ? ""
                   : std::string(source.setup().user_user.begin(), source.setup().user_user.end());
    }
};

TEST_F(pbx_bool_object, keeps_its_options_through_a_rewrite) {
    std::string line = "/true-time a%26b /ext-name ann /ext-no 88 /bool-man 2 /start-day 3 /mon "
                       "/start-h 8 /end-m 30 /time-map /tue /sun /time-map /false-man /wed";
    text error;
    const std::string element = pbx_pseudo_handler::find("bool")
                                    ->type_xml(lib_tokenize(line.data(), 99).words, error)
                                    .str();
    put_user("night", "7", {element});
    const std::string view = stored_view();
    EXPECT_EQ(view, R"(<pseudo type="bool" true-time="a&amp;b" bool-man="2">)"
                    R"(<ext-announce e164="88" h323="ann"/>)"
                    R"(<time-map days="0" start-h="8" start-m="0" end-h="0" end-m="30")"
                    R"( start-day="3"/>)"
                    R"(<time-map days="16" start-h="0" start-m="0" end-h="24" end-m="0")"
                    R"( start-day="3"/></pseudo>)");
    put_user("night", "7", {view});
    EXPECT_EQ(stored_view(), view);
}

TEST_F(pbx_bool_object, is_set_by_the_digits_after_its_number) {
    const struct {
        const char *before, *time_map, *dialled, *state, *announcement;
    } cases[] = {
        {"0", "<time-map/>", "7", "01", "\3open"},
        {"0", "<time-map/>", "71", "11", "\3open"},
        {"0", "<time-map/>", "710", "10", "\3shut"},
        {"2", "<time-map/>", "70", "01", "\3open"},
        {"2", "", "711", "11", "\3open"},
        {"1", "", "70", "10", "\3shut"},
        {"2", "", "70", "11", "\3open"},
        {"0", "", "70", "11", "\3open"},
        {"0", "", "75", "00", ""},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(lib_string("%s in mode %s", c.dialled, c.before));
        put_night(lib_string("bool-man='%s' true-time='open' false-man='shut'", c.before),
                  c.time_map);
        const fake_call_ptr out = anna.dial(c.dialled), source = tones().take_call();
        ASSERT_TRUE(source);
        EXPECT_EQ(announced(*source), c.announcement);
        source->answer();
        EXPECT_HAS(out->received(), "SIG_CONN");
        EXPECT_EQ(shown_state(), c.state);
        EXPECT_EQ(bool_value(pbx().booleans(), "night"), c.state[1] == '1');
        out->hang_up();
        EXPECT_TRUE(source->is_over());
    }
}

TEST_F(pbx_bool_object, is_set_by_keys_during_the_announcement) {
    for (const auto& [keys, state] : {std::pair{"510", "10"}, {"11", "11"}, {"150", "01"}}) {
        put_night("bool-man='1'", "<ext-announce e164='20'/><time-map/>");
        // The key 5 is also tested before the announcement is answered, because some announcements
        // are audible then.
        const conversation call = (*keys == '5' ? ring : connect)(anna, "7", bob);
        for (const char key : std::string_view(keys))
            call.caller->press(key);
        EXPECT_TRUE(call.caller->is_over() && call.called->is_over()) << keys;
        EXPECT_EQ(call.called->digits(), "");
        EXPECT_EQ(shown_state(), state);
    }
}

TEST_F(pbx_bool_object, ignores_keys_of_a_caller_who_is_parked_or_transferred) {
    put_night("", "<ext-announce e164='20'/>");
    for (const bool is_parked : {false, true}) {
        const conversation announced = connect(anna, "7", bob);
        const auto press_twice = [&] {
            announced.caller->press('1'), announced.caller->press('1');
        };
        if (is_parked) {
            park(leg_of("bob"), user("carol"));
            press_twice();
            EXPECT_TRUE(pick_up(user("carol"), {}));
        } else {
            announced.called->transfer_to("30");
        }
        const fake_call_ptr at_carol = carol.call();
        ASSERT_TRUE(at_carol);
        at_carol->answer();
        press_twice();
        EXPECT_EQ(at_carol->digits(), "11");
        EXPECT_EQ(shown_state(), "00");
        at_carol->hang_up();
    }
}

TEST_F(pbx_bool_object, has_its_value_under_its_new_name) {
    put_night("bool-man='1'");
    user_record renamed = user("night").record();
    renamed.cn = "closed";
    user("night").update(std::move(renamed));
    EXPECT_TRUE(bool_value(pbx().booleans(), "closed"));
    delete_entry("closed");
}

// An announcement may be a mailbox, which needs to know whose call it gets.
TEST_F(pbx_bool_object, tells_its_announcement_who_has_diverted_the_call) {
    put_night("", "<ext-announce e164='30'/>");
    put_user("bob", "20", {"<cd type='cfu'><ep e164='7'/></cd>"});
    anna.dial("20");
    EXPECT_EQ(carol.call()->last<fty_event_diverting_leg2>().diverting.number.digits(), "20");
}

// Outside parties hear that the office is closed, and press 0 for the operator.
TEST_F(pbx_bool_object, ignores_keys_of_a_caller_who_has_called_somebody_else) {
    put_night("bool-man='1'");
    for (const char* way : {"<cd type='cfu'><ep e164='7'/></cd>", "<fork e164='7'/>"}) {
        put_user("bob", "20", {way});
        const fake_call_ptr out = anna.dial("20"), source = tones().take_call();
        ASSERT_TRUE(source);
        source->answer();
        out->press('0');
        EXPECT_EQ(source->digits(), "0");
        EXPECT_FALSE(out->is_over());
        EXPECT_EQ(shown_state(), "11");
        out->hang_up();
    }

    const conversation talk = connect(anna, "30", carol); // then an application transfers Anna
    EXPECT_TRUE(redirect(leg_of("anna"), user("carol"), sig_party::from_text("7")));
    const fake_call_ptr source = tones().take_call();
    source->answer();
    talk.caller->press('0');
    EXPECT_EQ(source->digits(), "0");
}

TEST_F(pbx_bool_object, ignores_keys_after_it_has_been_changed) {
    put_night("", "<ext-announce e164='20'/>");
    const conversation call = connect(anna, "7", bob);
    call.caller->press('1');
    put_night("bool-man='2'");
    call.caller->press('1');
    EXPECT_EQ(shown_state(), "10");
    delete_entry("night");
    EXPECT_FALSE(pbx().booleans().find("night"));
}

TEST_F(pbx_bool_object, its_announcement_cannot_be_parked_and_gets_no_music) {
    put_night("");
    anna.dial("7");
    tones().take_call()->answer();
    EXPECT_FALSE(park(leg_of("anna"), user("bob")));
    leg_of("anna").hold_request();
    serial_queue_run();
    EXPECT_EQ(tones().open_calls().size(), 1u);
}

// An announcement never gives up calling, so the phone would ring although nobody is there.
TEST_F(pbx_bool_object, its_announcement_ends_if_transferred_to_a_ringing_phone) {
    put_night("");
    const fake_call_ptr caller = anna.dial("7");
    tones().take_call()->answer();
    const conversation consultation = ring(anna, "30", carol);
    caller->transfer_to(*consultation.caller, "30");
    EXPECT_TRUE(consultation.called->closed());
}

TEST_F(pbx_bool_object, keeps_a_transferred_caller_until_its_announcement_ends) {
    put_night("");
    for (const bool by_phone : {true, false}) {
        const conversation talk = connect(anna, "20", bob);
        if (by_phone)
            talk.called->transfer_to("7");
        else
            EXPECT_TRUE(redirect(leg_of("anna"), user("bob"), sig_party::from_text("7")));
        const fake_call_ptr source = tones().take_call();
        ASSERT_TRUE(source);
        source->answer();
        EXPECT_TRUE(talk.called->closed());
        EXPECT_TRUE(talk.caller->reconnected_with(*source));
        EXPECT_TRUE(leg_of("anna").parties().remote.equal(user("night").address()));
        source->hang_up();
        EXPECT_TRUE(talk.caller->closed());
    }
}

TEST_F(pbx_bool_object, refuses_calls_without_audible_announcement) {
    put_night("", "<ext-announce e164='99'/>");
    EXPECT_EQ(anna.dial("7")->cause(), cause_unallocated_number);
    sig_event_setup silent = pbx_phone::setup_to("711");
    silent.media = {};
    EXPECT_EQ(anna.dial(std::move(silent))->cause(), cause_incompatible_destination);
    EXPECT_EQ(shown_state(), "00");
    put_night("", "<ext-announce e164='7'/>");
    EXPECT_EQ(anna.dial("7")->cause(), cause_routing_error);
}

} // namespace

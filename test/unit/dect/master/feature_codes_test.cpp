#include "common/dect/master/handsets/dectmaster_ep.h"
#include "test/unit/dect/master/dect_call_rig.h"
#include "test/unit/expect_has.h"

#include <gtest/gtest.h>

namespace tarv_os {

struct feature_rig : dect_call_rig {
    explicit feature_rig(const std::string& options = "/enable", const char* letters = "D",
                         const std::string& of_master = "")
        : dect_call_rig(of_master) {
        EXPECT_TRUE(configure(options, letters));
        locate(kitchen);
        answer_requests();
    }
    bool configure(const std::string& options, const char* letters = "D") const {
        const bool applied = modman::cmd_cmdline(
            lib_string("DECT dectfty FTY 0 * %s MASTER INTERCEPT %s", letters, options).c_str());
        serial_queue_run();
        return applied;
    }
    // Refuses the calls in which feature codes send their requests to the PBX.
    void answer_requests() const {
        while (const fake_call_ptr request = pbx_side().take_call())
            request->hang_up();
    }
    // Dials a code. Returns the signal (tone) with which the call ends, or 0 if the call continues.
    int dial(const std::string& code) const {
        const fake_call_ptr handset = call_pbx(kitchen, code, false);
        int signal = 0;
        for (const event& e : handset->events)
            if (const auto* disc = e.as<sig_event_disc>())
                signal = disc->signal.octets[0];
        handset->hang_up();
        answer_requests();
        return signal;
    }
};

TEST(dect_feature_codes, let_calls_pass) {
    feature_rig rig;
    rig.locate(rig.lobby);
    rig.answer_requests();
    const fake_call_ptr pbx = rig.call_handset();
    const fake_call_ptr kitchen = rig.ringing_at(rig.kitchen);
    const fake_call_ptr lobby = rig.ringing_at(rig.lobby);
    ASSERT_TRUE(kitchen && lobby);
    pbx->send_facility(fty_event_hold_notify{});
    lobby->alert();
    EXPECT_TRUE(kitchen->closed());
    EXPECT_HAS(lobby->received(), "SIG_FACILITY(FTY_HOLD_NOTIFY)") << "it came while both rang";
    lobby->answer();
    EXPECT_EQ(pbx->received(), "SIG_BIND SIG_CALL_PROC SIG_ALERT SIG_CONN");
    pbx->hang_up();
    EXPECT_EQ(lobby->received(), "SIG_DISC");
    lobby->hang_up();
    EXPECT_TRUE(lobby->closed());

    const fake_call_ptr handset = rig.call_pbx(rig.kitchen, "20");
    const fake_call_ptr called = rig.pbx_side().take_call();
    ASSERT_TRUE(called);
    EXPECT_EQ(called->setup().cdpn.digits(), "20");
    called->answer();
    handset->press('7');
    EXPECT_EQ(called->digits(), "7");
    handset->hang_up();
    EXPECT_TRUE(called->closed());
}

TEST(dect_feature_codes, play_the_tones_and_show_the_texts_of_a_call_manager) {
    feature_rig rig("/enable", "D", "/prot SIP");
    const fake_call_ptr handset = rig.call_pbx(rig.kitchen, "20");
    const fake_call_ptr called = rig.pbx_side().take_call();
    ASSERT_TRUE(called);
    called->answer();
    const auto tone_after = [&](const char* first, const char* second) {
        called->send_facility(fty_event_cisco_remotecc_request{
            .kind = remotecc_facility::play_tone, .text1 = first, .text2 = second});
        const auto& signal = handset->last<sig_event_info>().signal;
        return signal.empty() ? -1 : signal.octets[0];
    };
    EXPECT_EQ(tone_after("user", "DtZip"), 11);
    EXPECT_EQ(tone_after("DtReorderTone", "all"), 12);
    called->send_facility(fty_event_cisco_remotecc_request{.kind = remotecc_facility::status_line,
                                                           .text2 = "Back at 3"});
    EXPECT_EQ(byte_view(handset->last<sig_event_info>().display).characters(), "Back at 3");
    handset->hang_up();
}

TEST(dect_feature_codes, pass_on_the_cause_of_a_rejection_to_the_caller) {
    for (const uint8_t cause : {cause_user_busy, cause_destination_out_of_order}) {
        // Over SIP, the master itself forwards calls.
        feature_rig rig("/enable", "D", "/prot SIP");
        const fake_call_ptr pbx = rig.call_handset();
        const fake_call_ptr handset = rig.ringing_at(rig.kitchen);
        handset->alert();
        handset->send(sig_event_disc{.cause = cause_ie::of(cause)});
        EXPECT_TRUE(handset->closed());
        EXPECT_EQ(pbx->cause(), cause);
        EXPECT_LACKS(pbx->received(), "SIG_FACILITY") << "no forwarding is set";
    }
}

TEST(dect_feature_codes, enable_do_not_disturb) {
    feature_rig rig;
    EXPECT_EQ(rig.dial("*42#"), 5);
    EXPECT_EQ(rig.users().handsets().find(rig.ipei)->fc, "dnd-int,dnd-ext");
    run_for(101);
    const std::string shown = rig.kitchen.received();
    EXPECT_HAS(shown, "txt=\"10 ");
    EXPECT_LACKS(shown, "NULL");
    const fake_call_ptr refused = rig.call_handset();
    EXPECT_EQ(refused->cause(), cause_user_busy);
    EXPECT_FALSE(rig.ringing_at(rig.kitchen));
    EXPECT_EQ(rig.dial("#42#"), 5);
    const fake_call_ptr welcome = rig.call_handset();
    EXPECT_TRUE(rig.ringing_at(rig.kitchen));
    welcome->hang_up();
}

TEST(dect_feature_codes, change_the_code_of_a_handset) {
    feature_rig rig;
    EXPECT_EQ(rig.dial("*99**1234*1234#"), 5);
    EXPECT_EQ(rig.users().handsets().find(rig.ipei)->authentication_code, "1234");
}

// Over SIP the master itself forwards calls, even those for a handset that is switched off.
TEST(dect_feature_codes, are_also_settings_on_the_page_of_a_user) {
    feature_rig rig("/enable", "D", "/prot SIP");
    const auto page = [&] { return rig.command("show /user-cn anna", "USERS"); };
    const std::string before = page(), guid = before.substr(before.find("guid=") + 6, 32);
    const auto submit = [&](const char* fields) {
        EXPECT_EQ(rig.command(lib_string("submit-fty /guid %s %s", guid, fields), "USERS"),
                  R"(<show state="ok"/>)");
        rig.answer_requests();
    };
    submit("/cfu 30 /clir on");
    EXPECT_HAS(page(), R"(<fty local-cf="true" cfu="30" clir="true"/>)");
    std::ignore = rig.pbx_side().received();
    rig.kitchen.send(location_cancel{.ipei = rig.ipei});
    EXPECT_EQ(rig.pbx_side().received(), "");
    const fake_call_ptr forwarded = rig.call_handset();
    EXPECT_HAS(forwarded->received(), "FTY_DIVERSION_CALLREROUTE");
    forwarded->hang_up();
    submit("/cfu ");
    EXPECT_HAS(page(), R"(<fty local-cf="true"/>)");
}

TEST(dect_feature_codes, show_the_reason_for_the_users_absence) {
    feature_rig rig;
    run_for(101);
    std::ignore = rig.kitchen.received();
    rig.pbx_side().send_bound(ras_event_registration_update{.info = "absence-reason=\"Lunch\""});
    run_for(101);
    EXPECT_EQ(rig.kitchen.received(), "<idle_dsp_upd pun=\"000010000011\" txt=\"Lunch\"/>\n");
}

// The letters are in the first command line, and also apply to later ones.
TEST(dect_feature_codes, are_enabled_by_the_letters_in_the_first_line) {
    static constexpr struct {
        const char *letters, *options, *codes, *mwi;
    } rows[] = {
        {"D", "/mwi 99 /mwi-mode INTERROGATE-NOTIFY /mwi-notify 98", "cfu=\"*21*$#\"", "1:0:3:98"},
        {"A", "/mwi 99", "cfu=\"*21*$#\"", "1:0:3:99"},
        {"AL", "", "cfu=\".\"", "1:0:3:10"},
        {"L", "/cfu *1#", "cfu=\".\"", ""},
    };
    for (const auto& [letters, options, codes, mwi] : rows) {
        SCOPED_TRACE(letters);
        feature_rig rig(lib_string("/enable %s", options), letters);
        EXPECT_TRUE(rig.configure(lib_string("/enable %s", options), "ignored"));
        EXPECT_HAS(rig.command("xml-info", "FTY"), codes);
        rig.master().find_ep_by_number("10")->monitors().notify(&dectmaster_ep_monitor::mwi_set, 3);
        const std::string expected = *mwi ? lib_string("mwi=%s", mwi) : "";
        EXPECT_EQ(rig.users().handsets().find(rig.ipei)->fc.view(), expected);
        EXPECT_FALSE(rig.configure("", "")) << "switched off only by a restart";
    }
}

TEST(dect_feature_codes, log_out_a_handset) {
    feature_rig rig;
    rig.vars.create_text("LDAPREP0", "STATUS", -1, "Disabled"); // allows changes of the directory
    EXPECT_EQ(rig.dial("#11*#"), 5);
    EXPECT_TRUE(rig.users().handsets().find(rig.ipei)->is_anonymous());
}

// Answers each interception request with success, and records the request.
struct interception_service : event_recorder<> {
    using event_recorder::event_recorder;
    void serial_event(serial* sender, event& e) override {
        if (e.is<fty_event_interception_register>())
            partner = sender;
        else if (e.is<fty_event_interception_activate>())
            send(serial_ref(sender), fty_event_interception_activate_result{});
        events.push_back(std::move(e));
    }
};
static module_of<recording_module<interception_service>> service_kind("test_interception");

TEST(dect_feature_codes, ask_for_interception_and_show_it) {
    const auto service =
        start_module<recording_module<interception_service>>("test_interception", "INTERCEPT");
    feature_rig rig("/enable", "DI");
    service->forget();
    EXPECT_EQ(rig.dial("*23*1*1234#"), 5);
    const auto& asked = service->last<fty_event_interception_activate>();
    EXPECT_EQ(lib_string("%s %s %c", asked.e164, asked.info, static_cast<char>(asked.code)),
              "10 1234 1");
    EXPECT_EQ(rig.dial("*23*12#"), 12) << "no such kind";
    EXPECT_EQ(rig.dial("#23#"), 0) << "the user hangs up before the service answers";
    EXPECT_TRUE(mem_client_count_is("dectfty_call", 0));

    service->forget();
    service->send(fty_event_interception_activate{.e164 = "11"});
    EXPECT_TRUE(service->last<fty_event_interception_activate_result>().error);
    service->send(fty_event_interception_activate{.e164 = "10", .info = "recorded"});
    EXPECT_FALSE(service->last<fty_event_interception_activate_result>().error);
    const auto shown = [&] {
        run_for(101);
        return rig.kitchen.received();
    };
    EXPECT_HAS(shown(), "<idle_dsp_upd pun=\"000010000011\" txt=\"recorded\"/>");
    service->send(fty_event_interception_deactivate{.e164 = "10"});
    EXPECT_EQ(shown(), "<idle_dsp_upd pun=\"000010000011\" txt=\"\"/>\n");
}

} // namespace tarv_os

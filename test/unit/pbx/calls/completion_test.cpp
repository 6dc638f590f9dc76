// Call completion: a phone asks to be notified when a busy or absent user can be called again.
#include "common/voip/fty_event.h"
#include "test/unit/pbx/calls/office.h"

using namespace tarv_os;

namespace {

enum class keeps_call : bool { no, yes };

struct completion_office : office {
    fake_call_ptr ask(const char* target, bool no_reply = false,
                      keeps_call retain = keeps_call::yes) const {
        return ask_from(anna, target, no_reply, retain);
    }
    fake_call_ptr ask_from(const pbx_phone& phone, const char* target, bool no_reply,
                           keeps_call retain) const {
        return phone.request(target, fty_event_cc_request{no_reply, sig_party::from_text("10"),
                                                          sig_party::from_text(target), id,
                                                          retain == keeps_call::yes});
    }
    // Returns the events received, including those caused by the last change.
    static std::string received(const fake_call_ptr& request) {
        run_for(1);
        return request->received();
    }
    void expect_no_completion_left() const {
        for (const char* kind : {"pbx_cc_monitor", "pbx_mobility_cc", "pbx_connector_intern"})
            EXPECT_TRUE(mem_client_count_is(kind, 0)) << kind;
    }

    call_identifier id{1, 2, 3};
    static constexpr const char* accepted = "SIG_CONN(FTY_CC_REQUEST_RESULT)";
    static constexpr const char* possible = "SIG_FACILITY(FTY_CC_EXEC_POSSIBLE)";
};

} // namespace

TEST(pbx_completion, waits_until_a_busy_user_is_free_or_an_absent_one_has_called) {
    for (const bool no_reply : {false, true}) {
        SCOPED_TRACE(no_reply);
        completion_office rig;
        conversation bobs_call;
        if (!no_reply)
            bobs_call = rig.connect(rig.bob, "30", rig.carol);
        const fake_call_ptr request = rig.ask("20", no_reply);
        EXPECT_EQ(rig.received(request), rig.accepted);
        EXPECT_FALSE(rig.bob.call());
        if (no_reply)
            bobs_call = rig.connect(rig.bob, "30", rig.carol);
        EXPECT_EQ(rig.received(request), "");
        bobs_call.caller->hang_up();
        EXPECT_EQ(rig.received(request), rig.possible);
        const auto& news = request->last<fty_event_cc_exec_possible>();
        EXPECT_EQ(news.party_a.number.digits(), "10");
        EXPECT_EQ(news.party_b.number.digits(), "20");
        EXPECT_EQ(news.call_id, rig.id);

        // Anna herself is busy now, so notifications must wait.
        request->send_facility(fty_event_cc_suspend{rig.id});
        rig.connect(rig.bob, "30", rig.carol).caller->hang_up();
        EXPECT_EQ(rig.received(request), "");
        request->send_facility(fty_event_cc_resume{.call_id = rig.id, .short_form = true});
        EXPECT_EQ(rig.received(request), rig.possible);
        request->hang_up();
        rig.expect_no_completion_left();
    }
}

TEST(pbx_completion, watches_the_party_to_whom_the_user_forwards_calls) {
    completion_office rig;
    const pbx_phone dora = rig.add_phone("dora", "40");
    const conversation carols_call = rig.connect(rig.carol, "40", dora);
    rig.put_user("bob", "20", {"<cd type='cfu'><ep e164='30'/></cd>"});
    const fake_call_ptr request = rig.ask("20");
    EXPECT_EQ(rig.received(request), rig.accepted);
    carols_call.caller->hang_up();
    EXPECT_EQ(rig.received(request), rig.possible);
    EXPECT_EQ(request->last<fty_event_cc_exec_possible>().party_b.number.digits(), "20");
}

TEST(pbx_completion, can_be_cancelled_after_the_user_has_forwarded_calls) {
    completion_office rig;
    const conversation bobs_call = rig.connect(rig.bob, "30", rig.carol);
    rig.ask("20", false, keeps_call::no)->hang_up();
    rig.put_user("bob", "20", {"<cd type='cfu'><ep e164='30'/></cd>"});
    const call_identifier first = std::exchange(rig.id, {4});
    rig.ask("20", false, keeps_call::no)->hang_up();
    const auto cancel = [&](const call_identifier& id) {
        return rig.anna.request("20", fty_event_cc_cancel{.call_id = id, .short_form = true})
            ->cause();
    };
    EXPECT_EQ(cancel(rig.id), cause_normal);
    EXPECT_EQ(cancel(first), cause_normal);
    EXPECT_EQ(cancel(first), cause_facility_rejected);
    rig.expect_no_completion_left();
}

TEST(pbx_completion, ends_when_cancelled_or_when_the_number_is_changed_or_deleted) {
    completion_office rig;
    const conversation bobs_call = rig.connect(rig.bob, "30", rig.carol);
    const fake_call_ptr cancelled = rig.ask("20"), lost = rig.ask("20");
    cancelled->send_facility(fty_event_cc_cancel{.call_id = rig.id, .short_form = true});
    EXPECT_TRUE(cancelled->is_over());
    EXPECT_FALSE(lost->is_over());
    rig.put_user("bob", "21");
    EXPECT_TRUE(lost->is_over());
    const fake_call_ptr last = rig.ask("21");
    rig.delete_entry("bob");
    EXPECT_TRUE(last->is_over());
    rig.expect_no_completion_left();
}

TEST(pbx_completion, calls_a_phone_that_has_closed_its_request_call) {
    completion_office rig;
    const conversation bobs_call = rig.connect(rig.bob, "30", rig.carol);
    // Repeats the request, like a phone that has forgotten its first one.
    for (int again = 0; again < 2; ++again)
        rig.ask("20", false, keeps_call::no)->hang_up();
    EXPECT_TRUE(mem_client_count_is("pbx_cc_monitor", 1));
    bobs_call.caller->hang_up();
    run_for(1);
    const fake_call_ptr notification = rig.anna.call();
    ASSERT_TRUE(notification);
    EXPECT_EQ(notification->received(), "SIG_SETUP(FTY_CC_EXEC_POSSIBLE)");
    EXPECT_EQ(notification->setup().cdpn.digits(), "10");
    EXPECT_EQ(notification->setup().cgpn.digits(), "20");
    EXPECT_EQ(notification->setup().media.channel, 0);

    // Anna's phone reports that she is busy, and later that she is free.
    notification->send_facility(fty_event_cc_suspend{rig.id});
    notification->send(sig_event_conn{});
    EXPECT_TRUE(notification->is_over());
    const auto say = [&](event change) {
        return rig.anna.request("20", std::move(change))->cause();
    };
    EXPECT_EQ(say(fty_event_cc_resume{.call_id = call_identifier{9}, .short_form = true}),
              cause_facility_rejected);
    EXPECT_EQ(say(fty_event_cc_resume{.call_id = rig.id, .short_form = true}), cause_normal);
    run_for(1);
    const fake_call_ptr told_again = rig.anna.call();
    ASSERT_TRUE(told_again);
    told_again->hang_up();
    rig.expect_no_completion_left();

    rig.ask("20", true, keeps_call::no)->hang_up();
    rig.wait(3600);
    rig.expect_no_completion_left();
}

TEST(pbx_completion, calls_only_that_phone_of_the_user_which_asked) {
    completion_office rig;
    rig.put_user("anna", "10", {"<user/>", "<device hw='home'/>", "<device hw='car'/>"});
    const pbx_phone home = rig.register_phone("home"), car = rig.register_phone("car");
    const conversation bobs_call = rig.connect(rig.bob, "30", rig.carol);
    rig.ask_from(home, "20", false, keeps_call::no)->hang_up();
    bobs_call.caller->hang_up();
    run_for(1);
    EXPECT_FALSE(rig.anna.call() || car.call());
    const fake_call_ptr notification = home.call();
    ASSERT_TRUE(notification);
    notification->hang_up();
    rig.expect_no_completion_left();
}

TEST(pbx_completion, asks_the_network_of_a_mobile_and_numbers_outside_this_pbx) {
    completion_office rig;
    const pbx_phone line = rig.add_gateway();
    rig.put_user("mob", "8", {"<pseudo type='mobility'/>"});
    rig.put_user("bob", "20", {"<fork e164='0171' mobility='mob'/>"});
    const fake_call_ptr request = rig.ask("20"), asked = line.call();
    ASSERT_TRUE(asked);
    EXPECT_EQ(asked->setup().cdpn.digits(), "0171");
    EXPECT_EQ(asked->last<fty_event_cc_request>().party_a.number.digits(), "20");
    EXPECT_EQ(rig.received(request), std::string(rig.accepted) + " " + rig.possible);

    // Bob's mobile counts as busy after its network has accepted the request.
    asked->send(sig_event_conn{});
    request->send_facility(fty_event_cc_resume{.call_id = rig.id, .short_form = true});
    EXPECT_EQ(rig.received(request), "");
    asked->send_facility(fty_event_cc_exec_possible{});
    EXPECT_EQ(rig.received(request), rig.possible);
    rig.delete_entry("mob");
    EXPECT_TRUE(asked->is_over());
    request->hang_up();
    rig.expect_no_completion_left();

    const fake_call_ptr outside = rig.ask("0555"), passed = line.call();
    ASSERT_TRUE(passed);
    EXPECT_EQ(passed->last<fty_event_cc_request>().party_b.number.digits(), "0555");
    passed->send(sig_event_conn{});
    passed->send_facility(fty_event_cc_exec_possible{});
    EXPECT_EQ(outside->received(), std::string("SIG_CONN ") + rig.possible);
}

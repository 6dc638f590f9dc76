// Call diversions, and forks to further phones.
#include "common/pbx/routing/forwarding.h"
#include "common/pbx/routing/pbx_mobility_api.h"
#include "common/pbx/routing/transfer.h"
#include "common/pbx/users/pbx_bool.h"
#include "common/pbx/users/user_forks.h"
#include "test/unit/pbx/calls/office.h"

using namespace tarv_os;

namespace {

std::string rule(const char* type, const char* number, const char* more = "",
                 const char* inner = "") {
    return lib_string("<cd type='%s' %s><ep e164='%s'/>%s</cd>", type, more, number, inner);
}

enum class bob_is {
    ringing,
    silent,
    refusing,
    declining,
    out_of_reach, // a DECT handset, while it rings
    dnd,
    lost,
    talking,
    unregistered
};

// Returns the outcome of Anna's call to Bob: "carol 2" if Carol's phone rings because of diversion
// type 2, "bob" if Bob's phone rings, or else the cause of the release.
std::string outcome_of_call(const std::vector<std::string>& bobs_values, bob_is behaviour,
                            std::vector<event> facilities = {}) {
    office rig;
    rig.define_filter();
    if (behaviour == bob_is::talking)
        rig.connect(rig.bob, "10", rig.anna);
    if (behaviour == bob_is::unregistered)
        rig.stack().unregister(rig.bob.reference);
    rig.put_user("bob", "20", bobs_values);

    const fake_call_ptr out = rig.anna.dial(pbx_phone::setup_to("20", std::move(facilities)));
    const fake_call_ptr at_bob = rig.bob.call();
    if (at_bob && behaviour != bob_is::refusing && behaviour != bob_is::dnd &&
        behaviour != bob_is::lost)
        at_bob->alert();
    if (at_bob && behaviour == bob_is::refusing)
        at_bob->hang_up(cause_user_busy);
    if (at_bob && (behaviour == bob_is::declining || behaviour == bob_is::dnd))
        at_bob->hang_up(cause_call_rejected);
    if (at_bob && behaviour == bob_is::lost)
        at_bob->hang_up(cause_channel_unavailable); // as the stack does for a phone without power
    if (at_bob && behaviour == bob_is::out_of_reach)
        at_bob->hang_up(cause_handset_lost);
    rig.wait(behaviour == bob_is::silent ? 15 : 14);

    if (const fake_call_ptr at_carol = rig.carol.call()) {
        EXPECT_TRUE(!at_bob || at_bob->closed());
        const auto& diverted = at_carol->last<fty_event_diverting_leg2>();
        EXPECT_EQ(diverted.diverting.number.digits(), "20");
        at_carol->answer();
        EXPECT_EQ(out->last<sig_event_conn>().cn.digits(), "30");
        return lib_string("carol %u", diverted.reason);
    }
    return out->is_over() ? std::to_string(out->cause()) : "bob";
}

} // namespace

TEST(pbx_diversion, rules_decide_the_destination_of_a_call) {
    using enum bob_is;
    const std::string cfu = rule("cfu", "30"), cfb = rule("cfb", "30"), cfnr = rule("cfnr", "30");
    const struct {
        std::vector<std::string> values;
        bob_is behaviour;
        const char* outcome;
    } cases[] = {
        {{cfu}, ringing, "carol 1"},
        {{cfb}, silent, "bob"},
        {{cfb}, refusing, "carol 2"},
        {{cfb}, declining, "carol 2"},
        {{cfb}, dnd, "carol 2"},
        {{cfb}, talking, "bob"},
        {{"<user busy-out='1'/>", cfb}, talking, "carol 2"},
        {{"<user busy-out='0'/>"}, talking, "17"},
        {{"<user busy-out='2'/>"}, talking, "bob"},
        {{cfnr}, ringing, "bob"},
        {{cfnr}, silent, "carol 3"},
        {{"<user cfnr='5'/>", cfnr}, ringing, "carol 3"},
        {{cfnr}, refusing, "17"},
        {{cfnr}, unregistered, "carol 3"},
        {{cfnr}, lost, "carol 3"},
        {{cfnr}, out_of_reach, "carol 3"},
        {{cfb}, unregistered, "20"},
        // Diversions to unreachable targets
        {{rule("cfu", "99")}, ringing, "1"},
        {{rule("cfb", "99")}, refusing, "17"},
        {{rule("cfnr", "99")}, silent, "bob"},
        {{rule("cfu", "20")}, ringing, "17"},
        {{"<user cd-filter='local'/>", cfu}, ringing, "52"},
        {{"<user filter='local'/>", cfu}, ringing, "carol 1"},
        // Diversions with conditions
        {{rule("cfu", "30", "bool='night'")}, ringing, "bob"},
        {{rule("cfu", "30", "bool='night' bool-not='true'")}, ringing, "carol 1"},
        {{rule("cfu", "30", "", "<src type='do'><ep e164='10'/></src>")}, ringing, "carol 1"},
        {{rule("cfu", "30", "", "<src type='dont'><ep e164='10'/></src>")}, ringing, "bob"},
    };
    for (const auto& [values, behaviour, outcome] : cases)
        EXPECT_EQ(outcome_of_call(values, behaviour), outcome)
            << testing::PrintToString(values) << static_cast<int>(behaviour);

    EXPECT_EQ(outcome_of_call({cfu, cfnr}, silent, facility_list(fty_event_diversion_override{})),
              "bob");
}

TEST(pbx_diversion, a_sender_excepted_by_a_rule_may_also_forward_others) {
    enum class way { transfer, redirection, diversion };
    for (const way sent : {way::transfer, way::redirection, way::diversion})
        for (const bool is_secretary : {true, false}) {
            office rig;
            const pbx_phone boss = rig.add_phone(
                "boss", "40", {rule("cfu", "30", "", "<src type='dont'><ep e164='30'/></src>")});
            const pbx_phone& sender = is_secretary ? rig.carol : rig.bob;
            const char *name = is_secretary ? "carol" : "bob", *number = is_secretary ? "30" : "20";
            if (sent == way::diversion) {
                rig.put_user(name, number, {rule("cfu", "40")});
                rig.anna.dial(number);
            } else {
                const conversation talk = rig.connect(rig.anna, number, sender);
                if (sent == way::transfer)
                    talk.called->transfer_to("40");
                else
                    redirect(rig.leg_of("anna"), rig.user(name), sig_party::from_text("40"));
            }
            EXPECT_EQ(static_cast<bool>(boss.call()), is_secretary) << static_cast<int>(sent);
            EXPECT_EQ(static_cast<bool>(rig.carol.call()), !is_secretary);
        }
}

TEST(pbx_diversion, later_diversions_keep_the_number_called_first) {
    office rig;
    const pbx_phone mailbox = rig.add_phone("mailbox", "50");
    rig.put_user("dave", "40", {rule("cfu", "50")});
    rig.put_user("bob", "20", {rule("cfb", "30")});
    set_forward(rig.user("carol"), diversion_kind::cfu, sig_party::from_text("dave"));
    EXPECT_EQ(get_forward(rig.user("carol"), diversion_kind::cfu)->name.utf8(), "dave");

    rig.anna.dial("20");
    rig.bob.call()->hang_up(cause_user_busy);
    const fake_call_ptr in = mailbox.call();
    const auto& diverted = in->last<fty_event_diverting_leg2>();
    EXPECT_EQ(lib_string("%u %s:%u %s:%u", diverted.counter,
                         diverted.original_called.number.digits(), diverted.original_reason,
                         diverted.diverting.number.digits(), diverted.reason),
              "3 20:2 40:1");

    clear_forward(rig.user("carol"), diversion_kind::cfu);
    rig.anna.dial("30");
    EXPECT_TRUE(rig.carol.call());
}

TEST(pbx_diversion, a_phone_deflects_a_call_within_its_users_filter) {
    office rig;
    rig.define_filter();
    const fty_event_diversion_callreroute to_carol{.called = {party_number::from_text("30")},
                                                   .reason = 1};
    const conversation first = rig.ring(rig.anna, "20", rig.bob);
    first.called->send_facility(to_carol);
    EXPECT_EQ(first.called->received(), "SIG_FACILITY(FTY_DIVERSION_CALLREROUTE_RESULT) SIG_REL");
    rig.carol.call()->answer();
    EXPECT_EQ(first.caller->received(), "SIG_CONN");

    // The filter bars Carol's number, also as a fork.
    rig.put_user("bob", "20", {"<user cd-filter='local'/>", "<fork e164='30'/>"});
    const conversation barred = rig.ring(rig.anna, "20", rig.bob);
    barred.called->send_facility(to_carol);
    EXPECT_EQ(barred.caller->cause(), cause_outgoing_calls_barred);
    EXPECT_FALSE(rig.carol.call());
}

// Without this limit, each of the phones would list eight missed calls.
TEST(pbx_diversion, phones_that_deflect_all_calls_to_each_other_are_busy) {
    office rig;
    const pbx_phone mailbox = rig.add_phone("mailbox", "40");
    rig.put_user("bob", "20", {rule("cfb", "40")});
    rig.anna.dial("20");
    for (const auto& [phone, other] :
         {std::pair(rig.bob, "30"), {rig.carol, "20"}, {rig.bob, "30"}})
        phone.call()->send_facility(
            fty_event_diversion_callreroute{.called = {party_number::from_text(other)}});
    EXPECT_TRUE(mailbox.call());
}

// Before the answer, an H.323 phone keeps the media of the first H.323 party. If the tone of a SIP
// line were announced to it then, it would fall silent.
TEST(pbx_diversion, an_h323_caller_hears_the_ringing_tone_or_the_line_after_a_handset) {
    struct {
        channels_type line_type;
        const char* type; // of Bob's rule for the line; empty if the handset deflects the call
        const char* heard;
    } const cases[] = {{channels_type::remote, "", ""},
                       {channels_type::h323efc, "", "SIG_PROGRESS SIG_PROGRESS"},
                       {channels_type::remote, "cfnr", "SIG_PROGRESS SIG_PROGRESS"},
                       {channels_type::remote, "cfb", "SIG_PROGRESS SIG_PROGRESS"}};
    for (const auto& [line_type, type, heard] : cases) {
        SCOPED_TRACE(type);
        office rig;
        const pbx_phone line = rig.add_gateway();
        if (*type)
            rig.put_user("bob", "20", {rule(type, "0171")});
        const fake_call_ptr out = rig.anna.dial("20"), handset = rig.bob.call();
        handset->send(sig_event_alert{
            .media = app_media(channels_command::select, 7000, channels_type::h323efc)});
        if (!*type)
            handset->send_facility(
                fty_event_diversion_callreroute{.called = {party_number::from_text("0171")}});
        else if (std::string_view(type) == "cfb")
            handset->hang_up(cause_call_rejected);
        rig.wait(15);
        const fake_call_ptr mobile = line.call();
        std::ignore = out->received();
        mobile->send(sig_event_progress{
            .media = app_media(channels_command::select, 8000, line_type), .in_band_info = true});
        mobile->send(sig_event_progress{.in_band_info = true}); // a repeated 183
        EXPECT_EQ(out->received(), heard);
        mobile->answer();
        EXPECT_EQ(out->reconnected_with(*mobile), !*type);
    }
}

// Media that run before the answer let the caller hear the first word after it.
TEST(pbx_diversion, media_of_a_ringing_handset_wait_only_if_the_call_may_go_on_to_a_line) {
    for (const auto& [target, waits] : {std::pair("30", false), {"0171", true}}) {
        SCOPED_TRACE(target);
        office rig;
        rig.add_gateway();
        rig.put_user("bob", "20", {rule("cfnr", target)});
        const fake_call_ptr out = rig.anna.dial("20");
        rig.bob.call()->send(sig_event_alert{.media = app_media(channels_command::select, 7000)});
        EXPECT_EQ(!out->last<sig_event_alert>().media.channels, waits);
    }
}

// Each question for a condition may ask the kernel for the time, which scripts see.
TEST(pbx_diversion, a_phone_that_rings_without_media_asks_once_for_the_condition_of_a_rule) {
    struct counting_bool final : pbx_bool_api {
        bool value() const override { return ++questions; }
        bool_reason reason() const override { return bool_reason::automatic; }
        mutable int questions = 0;
    } night;
    office rig;
    rig.add_gateway();
    const named_ref<pbx_bool> condition = rig.pbx().booleans().get("night");
    condition->define(&night);
    rig.put_user("bob", "20", {rule("cfnr", "0171", "bool='night'")});
    rig.anna.dial("20");
    const fake_call_ptr bob = rig.bob.call();
    night.questions = 0;
    bob->alert(); // starts the no-reply time
    EXPECT_EQ(night.questions, 1);
}

// A call centre's program offers the caller to one agent after another until somebody answers. Bob
// works at Carol's phone.
TEST(pbx_diversion, applies_each_time_a_program_sends_the_caller_to_the_user) {
    office rig;
    const pbx_phone dora = rig.add_phone("dora", "40");
    rig.put_user("bob", "20", {rule("cfu", "30")});
    rig.anna.dial("20");
    for (const auto& [agent, phone] : {std::pair("40", dora), {"20", rig.carol}, {"40", dora}}) {
        EXPECT_TRUE(redirect(rig.leg_of("anna"), rig.user("anna"), sig_party::from_text(agent)));
        EXPECT_TRUE(phone.call()) << agent;
    }
}

TEST(pbx_diversion, the_caller_is_released_if_an_observer_ends_all_ringing_calls) {
    struct observer final : pbx_connector_info {
        void connector_added(pbx_connector_api& added, const leg_start&) override {
            for (pbx_connector_api* leg : added.pbx().legs().all())
                if (leg->links().calling_leg())
                    leg->end();
        }
        void connector_deleted(pbx_connector_api&) override {}
    } observer;
    office rig;
    rig.put_user("bob", "20", {"<user cfnr='5'/>", "<cd type='cfnr'><ep e164='30'/></cd>"});
    rig.user("carol").calls().add_connector_info(observer);
    const fake_call_ptr anna = rig.ring(rig.anna, "20", rig.bob).caller;
    rig.wait(5);
    EXPECT_TRUE(anna->is_over());
}

TEST(pbx_diversion, a_call_rings_on_as_before_if_it_cannot_be_redirected) {
    office rig;
    const pbx_phone dora = rig.add_phone("dora", "40");
    rig.put_user("eva", "50"); // has no phone
    rig.put_user("bob", "20",
                 {"<user cfnr='8'/>", "<cd type='cfnr'><ep e164='40'/></cd>",
                  "<fork e164='30' delay='4'/>"});
    rig.ring(rig.anna, "20", rig.bob);
    EXPECT_FALSE(redirect(rig.leg_of("anna"), rig.user("bob"), sig_party::from_text("50"),
                          facility_list(fty_event_diverting_leg2{.counter = 1})));
    rig.wait(4);
    const fake_call_ptr fork = rig.carol.call();
    ASSERT_TRUE(fork);
    EXPECT_EQ(fork->received(), "SIG_SETUP(FTY_NAME_IDENTIFICATION FTY_FORKED)");
    rig.wait(4);
    EXPECT_TRUE(dora.call());
}

TEST(pbx_fork, calls_to_a_phone_that_deflects_to_itself_are_limited) {
    for (const bool under_new_names : {false, true}) {
        office rig;
        rig.put_user("bob", "20", {"<fork e164='30'/>"});
        rig.anna.dial("20");
        int rounds = 0;
        for (fake_call_ptr again; rounds < 300 && (again = rig.carol.call()); ++rounds) {
            const std::string name = under_new_names ? std::to_string(rounds) : "";
            again->send_facility(fty_event_diversion_callreroute{
                .called = {party_number::from_text("30"), ucs2_text::from_utf8(name)}});
        }
        EXPECT_EQ(rounds, under_new_names ? 63 : 2);
        EXPECT_FALSE(rig.bob.call()->is_over());
    }
}

// The shop's phones ring first, then all phones. Bob's phone forwards its calls to a mobile.
TEST(pbx_fork, a_phone_deflects_the_call_again_if_the_next_group_rings) {
    office rig;
    const pbx_phone line = rig.add_gateway();
    rig.put_user("shop", "50", {"<fork e164='20'/>", rule("cfnr", "51")});
    rig.put_user("all", "51", {"<fork e164='20'/>"});
    rig.anna.dial("50");
    for (const char* group : {"shop", "all"}) {
        rig.bob.call()->send_facility(
            fty_event_diversion_callreroute{.called = {party_number::from_text("0171")}});
        const fake_call_ptr mobile = line.call();
        ASSERT_TRUE(mobile) << group;
        mobile->alert();
        rig.wait(15);
    }
}

// The other system is behind a SIP line, over which calls don't say that they were forked. Some
// systems give each call all hops again.
TEST(pbx_fork, forks_that_another_system_leads_back_make_few_calls) {
    const struct {
        bool counts_hops, users_have_phones;
        size_t most_calls;
    } cases[] = {{true, true, 9}, {false, true, 9}, {false, false, 20}};
    for (const auto& [counts_hops, users_have_phones, most_calls] : cases) {
        office rig;
        const pbx_phone line = rig.add_gateway();
        for (const auto& [name, number] : {std::pair("anna", "10"), {"carol", "30"}})
            rig.put_user(name, number, {"<fork e164='020'/>", "<fork e164='040'/>"});
        if (!users_have_phones)
            for (const pbx_phone* phone : {&rig.anna, &rig.carol})
                rig.stack().unregister(phone->reference);
        rig.bob.dial("10");
        size_t calls = 0;
        std::vector<fake_call_ptr> returned;
        for (; calls < 1000; ++calls) {
            const fake_call_ptr out = line.call();
            if (!out)
                break;
            for (const char* to : {"10", "30"}) {
                sig_event_setup setup = pbx_phone::setup_to(to);
                setup.cgpn = out->setup().cgpn;
                setup.cgpn.prefix("0"); // the other system's access code for the line
                if (counts_hops)
                    setup.hops = out->setup().hops - 1;
                returned.push_back(line.dial(std::move(setup)));
            }
        }
        EXPECT_LE(calls, most_calls) << counts_hops << users_have_phones;
    }
}

TEST(pbx_fork, callers_who_look_alike_all_reach_it) {
    for (const char* number : {"", "0777"}) {
        office rig;
        const pbx_phone line = rig.add_phone("line", "0", {"<pseudo type='trunk'/>"});
        rig.put_user("anna", "10", {"<fork e164='30'/>"});
        for (uint8_t hops = 64; hops > 24; --hops) {
            sig_event_setup setup = pbx_phone::setup_to("10");
            setup.cgpn = party_number::from_text(number);
            setup.hops = hops;
            line.dial(std::move(setup));
            EXPECT_TRUE(rig.carol.call()) << number << ": " << int{hops};
        }
    }
}

TEST(pbx_fork, each_fork_rings_after_its_delay) {
    const struct {
        const char* fork;
        bool bob_has_phone;
        int carol_rings_after; // in seconds; -1: Carol's phone doesn't ring
    } cases[] = {
        {"<fork e164='30'/>", true, 0},
        {"<fork h323='carol' delay='3'/>", true, 3},
        {"<fork e164='30' delay='3'/>", false, 0},
        {"<fork e164='30' off='true'/>", true, -1},
        {"<fork e164='30' bool='night'/>", true, -1},
        {"<fork e164='30' mobility='missing'/>", true, -1},
    };
    for (const auto& [fork, has_phone, expected] : cases) {
        office rig;
        rig.put_user("bob", "20", {fork});
        if (!has_phone)
            rig.stack().unregister(rig.bob.reference);
        rig.anna.dial("20");
        int rang = -1;
        for (int second = 0; second < 5 && rang < 0; ++second, rig.wait(1))
            rang = rig.carol.call() ? second : -1;
        EXPECT_EQ(rang, expected) << fork;
    }
}

TEST(pbx_fork, rings_for_the_running_call_though_it_is_switched_off) {
    for (const char* mobility : {"", "mobility='mob'"}) {
        office rig;
        const pbx_phone line = rig.add_gateway();
        rig.put_user("mob", "8", {"<pseudo type='mobility'/>"});
        const auto put_fork = [&](const char* off) {
            rig.put_user("bob", "20",
                         {lib_string("<fork e164='0171' delay='3' %s %s/>", mobility, off)});
        };
        put_fork("");
        const fake_call_ptr out = rig.anna.dial("20");
        put_fork("off='true'");
        rig.wait(4);
        EXPECT_TRUE(line.call()) << mobility;
        out->hang_up();
        const fake_call_ptr next = rig.anna.dial("20");
        rig.wait(4);
        EXPECT_FALSE(line.call()) << mobility;
    }
}

TEST(pbx_fork, the_first_answer_wins_and_only_the_last_refusal_counts) {
    office rig;
    const pbx_phone second = rig.register_phone("bob");
    rig.put_user("bob", "20", {"<fork e164='30'/>"});
    // Bob's call rings at Carol, but isn't forked again from there.
    rig.put_user("carol", "30", {"<fork e164='20'/>"});

    const fake_call_ptr out = rig.anna.dial("20");
    const fake_call_ptr desk = rig.bob.call(), other = second.call(), fork = rig.carol.call();
    EXPECT_FALSE(rig.bob.call());
    desk->alert();
    fork->alert();
    desk->hang_up(cause_user_busy);
    fork->answer();
    EXPECT_EQ(out->received(), "SIG_ALERT SIG_CONN");
    EXPECT_EQ(other->cause(), cause_answered_elsewhere);

    const fake_call_ptr again = rig.anna.dial("20");
    rig.carol.call()->hang_up(cause_user_busy);
    rig.bob.call()->hang_up(cause_no_answer);
    EXPECT_FALSE(again->is_over());
    second.call()->hang_up(cause_no_answer);
    EXPECT_EQ(again->cause(), cause_user_busy);
}

// If a mobile got two calls, its mailbox might answer the second one.
TEST(pbx_fork, colleagues_who_forward_to_the_same_phone_let_it_ring_once) {
    office rig;
    const pbx_phone line = rig.add_phone("line", "0", {"<pseudo type='trunk'/>"});
    rig.put_user("shop", "50", {"<fork e164='20'/>", "<fork e164='30'/>", rule("cfnr", "51")});
    rig.put_user("all", "51", {"<fork e164='30'/>", "<fork e164='20'/>"});
    rig.put_user("carol", "30", {rule("cfu", "20")});
    const fake_call_ptr first = rig.ring(rig.anna, "50", rig.bob).called;
    EXPECT_FALSE(rig.bob.call());
    rig.wait(15);
    EXPECT_TRUE(first->is_over());
    EXPECT_TRUE(rig.bob.call());
    EXPECT_FALSE(rig.bob.call());

    for (const auto& [name, number] : {std::pair{"bob", "20"}, {"carol", "30"}})
        rig.put_user(name, number, {rule("cfu", "00171")});
    rig.anna.dial("50");
    EXPECT_TRUE(line.call());
    EXPECT_FALSE(line.call());
}

// The last member to leave forwards all calls to the group, by a rule of the PBX or at the phone.
TEST(pbx_fork, a_group_whose_last_member_forwards_to_the_group_follows_its_no_reply_rule) {
    for (const bool at_phone : {false, true}) {
        office rig;
        rig.put_user("shop", "50", {"<fork e164='20'/>", rule("cfnr", "30")});
        rig.put_user("bob", "20", {at_phone ? "<user/>" : rule("cfu", "50")});
        rig.anna.dial("20");
        while (const fake_call_ptr at_bob = rig.bob.call())
            at_bob->send_facility(
                fty_event_diversion_callreroute{.called = {party_number::from_text("50")}});
        EXPECT_TRUE(rig.carol.call()) << at_phone;
    }
}

TEST(pbx_fork, a_delayed_fork_rings_immediately_when_the_phones_have_failed) {
    office rig;
    rig.put_user("bob", "20", {"<fork e164='30' delay='20'/>"});
    const fake_call_ptr out = rig.anna.dial("20");
    rig.bob.call()->hang_up(cause_destination_out_of_order);
    rig.carol.call()->answer();
    EXPECT_EQ(out->received(), "SIG_CONN");

    const auto [again, bob] = rig.ring(rig.anna, "20", rig.bob);
    bob->hang_up(cause_call_rejected); // Bob has declined the call
    EXPECT_FALSE(rig.carol.call());
    EXPECT_EQ(again->cause(), cause_call_rejected);
}

// The number of a ward rings at one nurse, and later also at another.
TEST(pbx_fork, a_call_that_colleagues_refuse_rings_at_others_and_then_follows_the_busy_rule) {
    for (const uint8_t refusal : {cause_user_busy, cause_call_rejected}) {
        office rig;
        const pbx_phone dora = rig.add_phone("dora", "40");
        rig.put_user("ward", "50",
                     {"<fork e164='20'/>", "<fork e164='30' delay='5'/>", rule("cfb", "40")});
        rig.anna.dial("50");
        for (const pbx_phone& nurse : {rig.bob, rig.carol}) {
            const fake_call_ptr call = nurse.call();
            ASSERT_TRUE(call) << static_cast<int>(refusal);
            call->alert();
            call->hang_up(refusal);
        }
        EXPECT_TRUE(dora.call()) << static_cast<int>(refusal);
    }

    for (const uint8_t refusal : {cause_user_busy, cause_call_rejected}) {
        office rig;
        const pbx_phone second = rig.register_phone("bob"), dora = rig.add_phone("dora", "40");
        rig.put_user("bob", "20", {"<fork e164='30' delay='5'/>", rule("cfb", "40")});
        rig.anna.dial("20");
        const fake_call_ptr first = rig.bob.call();
        first->alert();
        first->hang_up(refusal);
        second.call()->hang_up(cause_destination_out_of_order);
        EXPECT_FALSE(rig.carol.call()) << "Bob himself has refused";
        EXPECT_TRUE(dora.call()) << static_cast<int>(refusal);
    }
}

TEST(pbx_fork, voicemail_gets_an_unanswered_call_though_the_desk_phone_was_busy) {
    office rig;
    const pbx_phone voicemail = rig.add_phone("voicemail", "40");
    rig.put_user("bob", "20", {"<fork e164='30'/>", rule("cfnr", "40")});
    const fake_call_ptr desk = rig.ring(rig.anna, "20", rig.bob).called;
    rig.carol.call()->alert();
    desk->hang_up(cause_user_busy);
    rig.wait(15);
    EXPECT_TRUE(voicemail.call());
}

TEST(pbx_fork, one_busy_phone_can_make_its_user_busy) {
    office rig;
    const pbx_phone second = rig.register_phone("bob");
    rig.put_user("bob", "20", {"<user busy-out='0'/>", "<fork e164='30'/>"});
    const fake_call_ptr out = rig.anna.dial("20"), other = second.call();
    rig.carol.call()->hang_up(cause_user_busy); // only Bob's own phones count
    EXPECT_FALSE(other->closed());
    rig.bob.call()->hang_up(cause_user_busy);
    EXPECT_TRUE(other->closed());
    EXPECT_EQ(out->cause(), cause_user_busy);
}

TEST(pbx_fork, the_caller_is_released_when_the_last_fork_leads_to_a_missing_announcement) {
    office rig;
    rig.put_user("bob", "20", {"<fork e164='50' delay='2'/>"});
    rig.put_user("night", "50", {"<pseudo type='bool'><ext-announce e164='99'/></pseudo>"});
    const fake_call_ptr out = rig.anna.dial("20");
    rig.bob.call()->hang_up(cause_no_circuit);
    EXPECT_TRUE(out->is_over());
}

TEST(pbx_fork, a_caller_with_early_media_from_one_phone_is_reconnected_to_another) {
    office rig;
    rig.put_user("bob", "20", {"<fork e164='30'/>"});
    const fake_call_ptr out = rig.anna.dial("20"), desk = rig.bob.call(), fork = rig.carol.call();
    fork->send(sig_event_progress{.media = app_media(channels_command::select, 7000)});
    desk->send(sig_event_alert{.media = app_media(channels_command::select, 8000)});
    EXPECT_EQ(first_port_of(out->last<sig_event_progress>().media), 7000);
    EXPECT_FALSE(out->last<sig_event_alert>().media.channels);
    desk->answer();
    EXPECT_TRUE(out->reconnected_with(*desk));
}

// A ringing DECT handset names its media, but sends no tone. If the PBX announced one, the caller's
// phone would play these media instead of the ringing tone.
TEST(pbx_fork, a_silent_phone_does_not_end_the_ringing_tone) {
    for (const bool silent_first : {false, true}) {
        SCOPED_TRACE(silent_first);
        office rig;
        rig.put_user("bob", "20", {"<fork e164='30'/>"});
        const fake_call_ptr out = rig.anna.dial("20"), desk = rig.bob.call(),
                            handset = rig.carol.call();
        if (!silent_first)
            desk->alert();
        handset->send(sig_event_alert{.media = app_media(channels_command::select, 7000)});
        if (silent_first) { // an H.323 gateway names its media before the tone begins
            desk->send(sig_event_channels{app_media(channels_command::select, 8000)});
            desk->send(sig_event_progress{.in_band_info = true});
        }
        EXPECT_EQ(out->received(), "SIG_ALERT");
        handset->send(sig_event_conn{});
        EXPECT_EQ(static_cast<bool>(out->last<sig_event_conn>().media.channels), !silent_first);
    }
}

// When the mobile declines, or the call goes on to a colleague, most phones wouldn't return to
// their own ringing tone.
TEST(pbx_fork, a_mobiles_network_does_not_replace_the_ringing_tone) {
    enum class names_media : uint8_t { with_its_tone, before_any_phone_rings, before_its_tone };
    for (const names_media when : {names_media::with_its_tone, names_media::before_any_phone_rings,
                                   names_media::before_its_tone}) { // H.323 gateways do all of this
        SCOPED_TRACE(static_cast<int>(when));
        office rig;
        const pbx_phone line = rig.add_gateway();
        rig.put_user("bob", "20", {"<fork e164='0171'/>"});
        const fake_call_ptr out = rig.anna.dial("20"), mobile = line.call();
        const call_media media = app_media(channels_command::select, 7000);
        if (when == names_media::before_any_phone_rings)
            mobile->send(sig_event_call_proc{.media = media});
        rig.bob.call()->alert();
        std::ignore = out->received();
        if (when == names_media::before_its_tone)
            mobile->send(sig_event_channels{media});
        mobile->send(
            sig_event_progress{.media = when == names_media::before_its_tone ? call_media() : media,
                               .in_band_info = true});
        EXPECT_EQ(out->received(), "");
        mobile->send(sig_event_conn{});
        EXPECT_EQ(first_port_of(out->last<sig_event_conn>().media), 7000);
    }
}

// The calls to a firm ring at two mobiles. When one of them declines, the caller still needs a
// tone.
TEST(pbx_fork, the_caller_hears_the_ringing_tone_while_two_mobiles_ring) {
    office rig;
    const pbx_phone line = rig.add_gateway();
    rig.stack().unregister(rig.bob.reference);
    rig.put_user("bob", "20", {"<fork e164='0171'/>", "<fork e164='0172'/>"});
    const fake_call_ptr out = rig.anna.dial("20"), first = line.call(), second = line.call();
    for (const fake_call_ptr& mobile : {first, second})
        mobile->send(sig_event_progress{.media = app_media(channels_command::select, 7000),
                                        .in_band_info = true});
    first->hang_up(cause_call_rejected);
    EXPECT_EQ(out->received(), "SIG_ALERT");
    second->send(sig_event_conn{});
    EXPECT_EQ(first_port_of(out->last<sig_event_conn>().media), 7000);
}

// An ISDN line names its media at once, and later says that the number has changed.
TEST(pbx_fork, the_caller_hears_the_announcement_of_a_line_after_a_phone_has_rung) {
    office rig;
    const pbx_phone line = rig.add_gateway();
    rig.put_user("bob", "20", {"<fork e164='0171'/>"});
    const fake_call_ptr out = rig.anna.dial("20"), desk = rig.bob.call(), mobile = line.call();
    desk->alert();
    mobile->send(sig_event_call_proc{.media = app_media(channels_command::select, 7000)});
    desk->hang_up(cause_call_rejected);
    std::ignore = out->received();
    mobile->send(sig_event_disc{.in_band_info = true});
    EXPECT_EQ(out->received(), "SIG_PROGRESS SIG_DISC");
    EXPECT_EQ(first_port_of(out->last<sig_event_progress>().media), 7000);
}

TEST(pbx_fork, voicemail_answers_if_all_lines_to_the_only_phone_are_busy) {
    office rig;
    const pbx_phone line = rig.add_gateway();
    rig.stack().unregister(rig.bob.reference);
    rig.put_user("bob", "20", {rule("cfnr", "30"), "<fork e164='0171'/>"});
    const fake_call_ptr caller = rig.anna.dial("20");
    line.call()->hang_up(cause_no_circuit);
    EXPECT_TRUE(rig.carol.call()) << caller->cause();
}

TEST(pbx_fork, a_mobility_object_is_asked_with_delay_and_busy_state) {
    struct mobile final : pbx_mobility_api {
        std::string asked;
        route_result fork_call(pbx_connector_api&, pbx_fork&, const sig_event_setup& setup,
                               const ringing& how) override {
            asked += lib_string("%s %u %u %u,", setup.cdpn.digits(), how.delay, how.user_is_busy,
                                how.no_reply_time);
            return route_result::refused(cause_user_busy);
        }
        pbx_connector_api* device_call(pbx_fork&, sig_event_setup) override { return nullptr; }
        void device_cmd(pbx_fork&, arguments) override {}
        cc_request_handle cc_request(const pbx_fork&, pbx_cc_info&, bool) override {
            return nullptr;
        }
    } object;
    office rig;
    rig.put_user("bob", "20",
                 {"<user busy-out='1'/>", rule("cfnr", "30"),
                  "<fork e164='0555' mobility='mobile' delay='4'/>"});
    rig.pbx().mobilities().find("mobile")->define(&object);

    rig.connect(rig.anna, "20", rig.bob);
    EXPECT_EQ(rig.carol.dial("20")->cause(), cause_user_busy);
    EXPECT_EQ(object.asked, "0555 4 0 750,0555 0 1 750,");
}

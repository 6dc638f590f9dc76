// Requests that phones make for their users in calls without media, as they do for feature codes.
#include "common/pbx/admin/object_change.h"
#include "common/pbx/routing/forwarding.h"
#include "test/unit/pbx/calls/office.h"

using namespace tarv_os;

namespace {

fty_party group(const char* name) {
    return {{}, ucs2_text::from_utf8(name)};
}
fty_party number(const char* digits) {
    return {party_number::from_text(digits)};
}

} // namespace

TEST(pbx_feature_requests, divert_the_calls_of_their_own_user) {
    office rig;
    rig.put_user("bob", "20", {"<grp name='desk' dyn='out'/>", "<grp name='all'/>"});
    // Returns the targets of the three kinds of diversion, and the state of the two groups.
    const auto state = [&] {
        std::string told;
        for (const auto& [procedure, served] : {std::pair<uint16_t, fty_party>{0, number("20")},
                                                {1, {}},
                                                {2, number("20")},
                                                {0, group("desk")},
                                                {0, group("all")}}) {
            const fake_call_ptr call =
                rig.bob.request("20", fty_event_diversion_interrogate{procedure, served});
            const auto& result = call->last<fty_event_diversion_interrogate_result>();
            told += result.entries.empty()
                        ? "- "
                        : std::string(result.entries[0].diverted_to.number.digits()) + " ";
            call->hang_up();
        }
        return told;
    };
    const auto error_of = [&](auto result, auto request) {
        const fake_call_ptr call = rig.bob.request("20", std::move(request));
        const uint16_t error = call->last<decltype(result)>().error;
        call->hang_up();
        return error;
    };
    using on = fty_event_diversion_activate;
    using off = fty_event_diversion_deactivate;
    const fty_event_diversion_activate_result switched_on;
    const fty_event_diversion_deactivate_result switched_off;

    EXPECT_EQ(state(), "- - - - 20 ");
    for (const char* target : {"10", "30"}) // the second one replaces the first
        EXPECT_EQ(error_of(switched_on, on{0, number(target), number("20")}), 0);
    EXPECT_EQ(error_of(switched_on, on{2, number("10")}), 0);
    EXPECT_EQ(error_of(switched_on, on{0, number("20"), group("desk")}), 0);
    EXPECT_EQ(state(), "30 - 10 20 20 ");
    const fake_call_ptr caller = rig.anna.dial("20");
    EXPECT_TRUE(rig.carol.call());
    caller->hang_up();

    EXPECT_EQ(error_of(switched_on, on{1, {}, number("20")}), 3);           // no target
    EXPECT_EQ(error_of(switched_on, on{3, number("10"), number("20")}), 3); // no such diversion
    EXPECT_EQ(error_of(switched_on, on{0, number("20"), number("10")}), 3); // not Bob's calls
    EXPECT_EQ(error_of(switched_off, off{0, group("all")}), 3); // the membership is permanent
    EXPECT_EQ(error_of(switched_off, off{0, number("20")}), 0);
    EXPECT_EQ(error_of(switched_off, off{0, group("desk")}), 0);
    EXPECT_EQ(state(), "- - 10 - 20 ");

    // A user enters a group while an administrator is removing that user from it.
    const guid bob = rig.user("bob").record().guid;
    object_modify(rig.pbx(), nullptr, {.object = bob, .groups = std::vector<membership_record>{}});
    EXPECT_EQ(error_of(switched_on, on{0, {}, group("desk")}), 0);
    EXPECT_TRUE(rig.user("bob").record().groups.empty());
}

TEST(pbx_feature_requests, pick_up_a_call_that_rings_at_another_user) {
    office rig;
    rig.put_user("bob", "20", {"<grp name='sales'/>"});
    rig.put_user("carol", "30", {"<grp name='sales' mode='active'/>"});
    const auto pick_up = [&](const sig_party& at) {
        return rig.carol.request(
            "20", fty_event_cp_pick_req{.retrieve_address = at, .park_position = UINT32_MAX});
    };
    EXPECT_EQ(pick_up(sig_party::from_text("20"))->cause(), cause_call_rejected);
    for (const sig_party& at : {sig_party::from_text("20"), sig_party{.name = ucs2_text(u"*")}}) {
        const auto [anna, bob] = rig.ring(rig.anna, "20", rig.bob);
        const fake_call_ptr request = pick_up(at), carol = rig.carol.call();
        ASSERT_TRUE(carol);
        EXPECT_EQ(request->received(), "SIG_CONN(FTY_CP_PICK_REQ_RESULT)");
        EXPECT_EQ(carol->last<fty_event_cp_pick_exe>().party_to_retrieve.number.digits(), "20");
        request->hang_up();
        carol->answer();
        EXPECT_TRUE(bob->closed());
        EXPECT_EQ(anna->received(), "SIG_CONN");
        anna->hang_up();
    }
}

TEST(pbx_feature_requests, pick_up_a_call_with_a_withheld_number) {
    office rig;
    rig.put_user("bob", "20", {"<grp name='sales'/>"});
    rig.put_user("carol", "30", {"<grp name='sales' mode='active'/>"});
    const auto [anna, bob] = rig.ring(rig.anna, "20", rig.bob);
    rig.carol.request("20", fty_event_cp_pick_req{.park_position = UINT32_MAX}, "R")->hang_up();
    rig.carol.call()->answer();
    EXPECT_TRUE(anna->last<sig_event_conn>().cn.is_restricted());
    EXPECT_FALSE(anna->last<sig_event_conn>().cn_name);
}

TEST(pbx_feature_requests, leave_waiting_messages_to_phone_and_mailbox) {
    office rig;
    const fake_call_ptr mailbox = rig.carol.request("20", fty_event_mwi_activate{.number = 3});
    const fake_call_ptr bob = rig.bob.call();
    ASSERT_TRUE(bob);
    EXPECT_EQ(bob->last<fty_event_mwi_activate>().number, 3);
    bob->send(sig_event_conn{.facilities =
                                 event_to_packet(facility_list(fty_event_mwi_activate_result{}))});
    EXPECT_EQ(mailbox->received(), "SIG_CONN(FTY_MWI_ACTIVATE_RESULT)");
    mailbox->hang_up();
    EXPECT_TRUE(bob->closed());
}

TEST(pbx_feature_requests, report_waiting_messages_to_all_phones) {
    office rig;
    const pbx_phone second = rig.register_phone("bob");
    const fake_call_ptr mailbox = rig.carol.request("20", fty_event_mwi_activate{.number = 3});
    const fake_call_ptr desk = rig.bob.call(), slow = second.call();
    desk->answer();
    EXPECT_EQ(mailbox->received(), "SIG_CONN");
    mailbox->hang_up();
    EXPECT_TRUE(desk->closed());
    EXPECT_FALSE(slow->closed());
    slow->answer();
    EXPECT_TRUE(slow->closed());
}

TEST(pbx_feature_requests, deliver_a_text_message_that_only_one_phone_accepts) {
    office rig;
    const pbx_phone second = rig.register_phone("bob");
    const fake_call_ptr sender =
        rig.carol.request("20", fty_event_tarvelonics_message{.data = packet("hi")});
    const fake_call_ptr desk = rig.bob.call(), refusing = second.call();
    desk->hang_up();
    EXPECT_EQ(sender->cause(), cause_normal);
    EXPECT_EQ(refusing->received(), "SIG_SETUP(FTY_TARVELONICS_MESSAGE FTY_NAME_IDENTIFICATION)");
    refusing->hang_up(cause_service_not_implemented);
    EXPECT_EQ(rig.pbx().legs().count(), 0u);
}

TEST(pbx_feature_requests, do_not_change_how_phones_ring_if_they_come_with_a_call) {
    office rig;
    const pbx_phone second = rig.register_phone("bob"), third = rig.register_phone("bob");
    rig.carol.dial(pbx_phone::setup_to(
        "20", facility_list(fty_event_tarvelonics_message{.data = packet("hi")})));
    const fake_call_ptr declining = rig.bob.call(), desk = second.call(), other = third.call();
    declining->hang_up();
    EXPECT_FALSE(desk->closed());
    desk->answer();
    EXPECT_TRUE(other->closed());
}

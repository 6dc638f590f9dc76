// Hold and transfer.
#include "common/os/log_events.h"
#include "common/pbx/routing/transfer.h"
#include "test/unit/expect_has.h"
#include "test/unit/pbx/calls/office.h"

using namespace tarv_os;

static std::string new_party(const fake_call& told) {
    return std::string(told.last<fty_event_ct_complete>().redirection.number.digits());
}

TEST(pbx_hold, a_hold_by_a_phone_is_passed_on_unchanged) {
    office rig;
    const auto [anna, bob] = rig.connect(rig.anna, "20", rig.bob);
    bob->send_facility(fty_event_hold_notify{});
    EXPECT_EQ(rig.leg_of("bob").state().call_flags(), 0x185);
    bob->send_facility(fty_event_retrieve_notify{});
    EXPECT_EQ(rig.leg_of("bob").state().call_flags(), 0x85);
    EXPECT_EQ(anna->received(), "SIG_FACILITY(FTY_HOLD_NOTIFY) SIG_FACILITY(FTY_RETRIEVE_NOTIFY)");
    EXPECT_FALSE(rig.tones().take_call());
}

TEST(pbx_hold, a_hold_by_an_application_plays_music_until_retrieved) {
    office rig;
    const auto [anna, bob] = rig.connect(rig.anna, "20", rig.bob);
    rig.leg_of("bob").hold_request();
    const fake_call_ptr music = rig.tones().take_call();
    EXPECT_TRUE(bob->paused() && music->paused());
    music->answer();
    EXPECT_TRUE(anna->reconnected_with(*music));
    EXPECT_EQ(rig.leg_of("anna").state().call_flags(), 0x205);

    rig.leg_of("bob").retrieve_request();
    serial_queue_run();
    EXPECT_TRUE(music->closed());
    EXPECT_TRUE(anna->reconnected_with(*bob));
    EXPECT_EQ(rig.leg_of("anna").state().call_flags(), 5);
    EXPECT_EQ(anna->received(), "SIG_FACILITY(FTY_HOLD_NOTIFY) SIG_FACILITY(FTY_RETRIEVE_NOTIFY)");

    // If no music source is available, the held call must continue. If the held party hangs up, its
    // music must end.
    rig.leg_of("bob").hold_request();
    rig.tones().take_call()->hang_up();
    rig.leg_of("anna").hold_request();
    const fake_call_ptr unanswered = rig.tones().take_call();
    EXPECT_FALSE(anna->is_over());
    anna->hang_up();
    EXPECT_TRUE(unanswered->closed());
}

TEST(pbx_hold, the_music_may_come_from_an_object_of_the_pbx) {
    office rig("/moh-h323 radio");
    const pbx_phone radio = rig.add_phone("radio", "99");
    const auto [anna, bob] = rig.connect(rig.anna, "20", rig.bob);
    rig.leg_of("bob").hold_request();
    const fake_call_ptr music = radio.call();
    ASSERT_TRUE(music);
    music->answer();
    EXPECT_TRUE(anna->reconnected_with(*music));
}

TEST(pbx_hold, a_hold_by_applications_on_both_sides_lasts_until_both_retrieve) {
    office rig;
    const auto [anna, bob] = rig.connect(rig.anna, "20", rig.bob);
    rig.leg_of("bob").hold_request();
    rig.tones().take_call()->answer();
    rig.leg_of("anna").hold_request();
    rig.tones().take_call()->answer();
    rig.leg_of("anna").retrieve_request();
    const fake_call_ptr music = rig.tones().take_call();
    ASSERT_TRUE(music);
    music->answer();
    EXPECT_TRUE(anna->reconnected_with(*music) && bob->paused());
    rig.leg_of("bob").retrieve_request();
    serial_queue_run();
    EXPECT_TRUE(anna->reconnected_with(*bob));
}

TEST(pbx_hold, a_hold_by_an_application_ends_when_the_phone_retrieves) {
    office rig;
    const auto [anna, bob] = rig.connect(rig.anna, "20", rig.bob);
    for (const bool asks : {false, true}) {
        rig.leg_of("bob").hold_request();
        rig.tones().take_call()->answer();
        anna->received(), bob->received();
        bob->send_facility(asks ? event(fty_event_remote_hold{}) : event(fty_event_hold_notify{}));
        EXPECT_EQ(anna->received(), ""); // Bob's second hold must not end the music that Anna hears
        bob->send_facility(asks ? event(fty_event_remote_retrieve{})
                                : event(fty_event_retrieve_notify{}));
        EXPECT_EQ(anna->received(), "SIG_FACILITY(FTY_RETRIEVE_NOTIFY)");
        EXPECT_EQ(bob->received(), asks ? "SIG_FACILITY(FTY_REMOTE_HOLD_RESULT) "
                                          "SIG_FACILITY(FTY_REMOTE_RETRIEVE_RESULT)"
                                        : "");
        EXPECT_TRUE(anna->reconnected_with(*bob));
    }
}

// While Anna hears music, her phone can't answer Bob's. Without music, both phones are paused.
TEST(pbx_hold, a_phone_can_change_its_media_while_an_application_holds_the_call) {
    const auto expect_close = [](const fake_call_ptr& phone) {
        phone->send(sig_event_channels{app_media(channels_command::proposal)});
        EXPECT_EQ(phone->last<sig_event_channels>().media.command, channels_command::close);
    };
    for (const bool has_music : {true, false}) {
        office rig;
        const auto [anna, bob] = rig.connect(rig.anna, "20", rig.bob);
        rig.leg_of("bob").hold_request();
        const fake_call_ptr music = rig.tones().take_call();
        has_music ? music->answer() : music->hang_up(cause_no_circuit);
        expect_close(bob);
        if (!has_music)
            expect_close(anna);
    }
}

TEST(pbx_transfer, keeps_a_party_on_hold_that_an_application_holds) {
    office rig;
    for (const bool consults : {false, true}) {
        const auto [anna, bob] = rig.connect(rig.anna, "20", rig.bob);
        rig.leg_of("anna").hold_request();
        rig.tones().take_call()->answer();
        fake_call_ptr carol;
        if (consults) {
            carol = rig.connect(rig.bob, "30", rig.carol).called;
            transfer(*rig.user("bob").calls().legs().front(), rig.leg_of("bob"));
        } else {
            redirect(rig.leg_of("anna"), rig.user("bob"), {party_number::from_text("30")});
            carol = rig.carol.call();
            carol->answer();
        }
        const fake_call_ptr music = rig.tones().take_call();
        ASSERT_TRUE(music);
        music->answer();
        EXPECT_TRUE(carol->reconnected_with(*music) && anna->paused());
        rig.leg_of("anna").retrieve_request();
        serial_queue_run();
        EXPECT_TRUE(anna->reconnected_with(*carol));
        anna->hang_up();
    }
}

TEST(pbx_transfer, does_not_join_a_chat_with_a_call) {
    office rig;
    const fake_call_ptr chat = rig.anna.request("20", fty_event_im_setup{});
    rig.bob.call()->answer();
    const fake_call_ptr carol = rig.connect(rig.bob, "30", rig.carol).called;
    EXPECT_FALSE(transfer(*rig.user("bob").calls().legs().front(), rig.leg_of("bob")));
    EXPECT_FALSE(chat->is_over() || carol->is_over());

    // Scripts may leave out the media of a call.
    const fake_call_ptr plain = rig.anna.dial({.cdpn = party_number::from_text("20")});
    rig.bob.call()->answer();
    EXPECT_TRUE(transfer(rig.leg_of("bob"), *rig.user("bob").calls().legs().at(1)));
}

TEST(pbx_transfer, a_blind_transfer_keeps_the_old_call_until_the_target_answers) {
    office rig;
    const auto [anna, bob] = rig.connect(rig.anna, "20", rig.bob);
    bob->transfer_to("30");
    const fake_call_ptr carol = rig.carol.call();
    EXPECT_TRUE(carol->paused() && !carol->setup().media.channels);
    EXPECT_EQ(carol->setup().cgpn.digits(), "10");
    EXPECT_EQ(carol->last<fty_event_ct_setup>().transferring.digits(), "20");
    carol->alert();
    EXPECT_EQ(anna->received() + bob->received(), "");

    carol->answer();
    EXPECT_EQ(bob->received(), "SIG_FACILITY(FTY_CT_INITIATE_RESULT) SIG_REL");
    EXPECT_EQ(bob->last<fty_event_ct_initiate_result>().error, 0);
    EXPECT_EQ(anna->received(), "SIG_FACILITY(FTY_CT_COMPLETE FTY_NAME_IDENTIFICATION)");
    EXPECT_EQ(new_party(*anna), "30");
    EXPECT_TRUE(anna->reconnected_with(*carol));
    carol->hang_up();
    EXPECT_TRUE(anna->closed());
}

// Otherwise the target, or its mailbox, would take the party out of a conversation. An outside line
// may not say that the target rings.
TEST(pbx_transfer, ends_if_the_user_retrieves_the_party_before_the_target_answers) {
    for (const bool by_client : {false, true}) {
        office rig;
        const pbx_phone line = rig.add_gateway();
        const auto [anna, bob] = rig.connect(rig.anna, "20", rig.bob);
        bob->send_facility(fty_event_remote_hold{});
        bob->transfer_to("0171");
        const fake_call_ptr mobile = line.call();
        mobile->send(sig_event_progress{.in_band_info = true});
        if (by_client)
            rig.leg_of("bob").retrieve_request();
        else
            bob->send_facility(fty_event_remote_retrieve{});
        serial_queue_run();
        EXPECT_TRUE(mobile->closed()) << by_client;
        EXPECT_EQ(bob->received(), "SIG_FACILITY(FTY_CT_INITIATE_RESULT)");
        EXPECT_NE(bob->last<fty_event_ct_initiate_result>().error, 0);
        anna->hang_up();
        EXPECT_TRUE(bob->closed());
    }
}

TEST(pbx_transfer, a_phone_that_is_exempt_from_the_filter_also_transfers_without_it) {
    for (const bool by_application : {false, true}) {
        office rig;
        rig.define_filter();
        rig.put_user("anna", "10",
                     {"<user filter='local'/>", "<device hw='anna' no-filter='true'/>"});
        const conversation talk = rig.connect(rig.register_phone("anna"), "20", rig.bob);
        if (by_application)
            redirect(rig.leg_of("bob"), rig.user("anna"), {party_number::from_text("30")});
        else
            talk.caller->transfer_to("30");
        EXPECT_TRUE(rig.carol.call()) << by_application;
    }
}

// The target still rings. The transferring phone has hung up, or hasn't confirmed its release yet.
TEST(pbx_transfer, a_party_without_a_peer_gets_no_media_for_its_offer) {
    for (const bool consults : {false, true}) {
        office rig;
        const auto [anna, bob] = rig.connect(rig.anna, "20", rig.bob);
        fake_call_ptr carol;
        if (consults) {
            const conversation consultation = rig.ring(rig.bob, "30", rig.carol);
            carol = consultation.called;
            bob->slow = true;
            bob->transfer_to(*consultation.caller, "30");
        } else {
            bob->transfer_to("30");
            carol = rig.carol.call();
            bob->hang_up();
        }
        anna->received();
        for (const auto asked : {channels_command::proposal, channels_command::request}) {
            anna->send(sig_event_channels{app_media(asked)});
            EXPECT_EQ(anna->received(), "SIG_CHANNELS");
            EXPECT_EQ(anna->last<sig_event_channels>().media.command, channels_command::close);
        }
        anna->send(sig_event_channels{app_media(channels_command::select)});
        EXPECT_EQ(anna->received(), "");
        bob->finish_release();
        carol->answer();
        EXPECT_TRUE(anna->reconnected_with(*carol));
    }
}

TEST(pbx_transfer, a_failed_blind_transfer_leaves_the_old_call) {
    office rig;
    rig.define_filter();
    const pbx_phone dave = rig.add_phone("dave", "40");
    rig.put_user("bob", "20", {"<user filter='local'/>"});
    const auto [anna, bob] = rig.connect(rig.anna, "20", rig.bob);
    for (const auto& [number, cause] : {std::pair{"99", 1}, {"30", 52}, {"4", 28}, {"40", 17}}) {
        bob->transfer_to(number);
        if (const fake_call_ptr in = dave.call())
            in->hang_up(cause_user_busy);
        EXPECT_EQ(bob->received(), "SIG_FACILITY(FTY_CT_INITIATE_RESULT)") << number;
        // H.450.2 error 1006, plus 1 because 0 means success.
        EXPECT_EQ(bob->last<fty_event_ct_initiate_result>().error, 1007);
        EXPECT_EQ(bob->last<fty_event_ct_initiate_result>().cause, cause);
    }
    EXPECT_EQ(rig.leg_of("anna").parties().remote.cn, "bob");
    anna->press('1');
    EXPECT_EQ(bob->digits(), "1");
    EXPECT_EQ(anna->received(), "");
}

TEST(pbx_transfer, a_phone_that_hangs_up_before_the_refusal_gets_the_held_party_back) {
    const struct {
        bool holds, retrieves; // before and after the attempt
        uint32_t waits;        // seconds from the refusal to the hang-up
        bool gets_party_back;
        bool disconnects = false; // instead of releasing the call at once
    } cases[] = {{true, false, 0, true},
                 {true, false, 0, true, true},
                 {true, false, 2, false},
                 {true, true, 0, false},
                 {false, false, 0, false}};
    for (const auto& [holds, retrieves, waits, gets_party_back, disconnects] : cases) {
        office rig;
        const auto [anna, bob] = rig.connect(rig.anna, "20", rig.bob);
        if (holds) // for the PBX, a SIP phone ends the hold when it asks for the transfer
            bob->send_facility(fty_event_hold_notify{}),
                bob->send_facility(fty_event_retrieve_notify{});
        bob->transfer_to("30");
        rig.carol.call()->hang_up(cause_user_busy);
        bob->send(sig_event_channels{app_media(channels_command::select)}); // as the PBX has asked
        if (retrieves)
            bob->send_facility(fty_event_retrieve_notify{});
        rig.wait(waits);
        if (disconnects)
            bob->send(sig_event_disc{.cause = cause_ie::of(cause_normal)});
        else
            bob->hang_up();
        rig.wait(3);
        EXPECT_EQ(anna->is_over(), !gets_party_back);
        const fake_call_ptr again = rig.bob.call();
        ASSERT_EQ(again != nullptr, gets_party_back);
        if (again) {
            again->answer();
            EXPECT_TRUE(anna->reconnected_with(*again));
            EXPECT_FALSE(rig.leg_of("anna").state().has(call_flag::waiting));
        }
    }
}

TEST(pbx_transfer, a_transfer_leaves_the_calls_of_others_to_its_target_alone) {
    for (const bool over_line : {false, true}) {
        office rig;
        const pbx_phone line = rig.add_gateway(), second_phone = rig.register_phone("bob");
        const fake_call_ptr other = (over_line ? line : second_phone).dial("30");
        std::ignore = rig.carol.call();
        const conversation talk = rig.connect(over_line ? line : rig.bob, "10", rig.anna);
        talk.caller->transfer_to("30");
        EXPECT_FALSE(other->is_over()) << over_line;
        EXPECT_TRUE(rig.carol.call()) << over_line;
    }
}

TEST(pbx_transfer, after_failures_the_transferring_user_is_called_back_one_at_a_time) {
    office rig;
    const pbx_phone dave = rig.add_phone("dave", "40");
    std::vector<fake_call_ptr> transferred, at_carol;
    for (const pbx_phone& from : {rig.anna, dave}) {
        const conversation talk = rig.connect(from, "20", rig.bob);
        talk.called->transfer_to("30");
        talk.called->hang_up();
        transferred.push_back(talk.caller);
        at_carol.push_back(rig.carol.call());
    }
    for (const fake_call_ptr& in : at_carol)
        in->hang_up(cause_user_busy);

    const fake_call_ptr first = rig.bob.call();
    rig.wait(4);
    EXPECT_FALSE(rig.bob.call());
    EXPECT_TRUE(rig.leg_of("dave").state().has(call_flag::waiting));
    first->answer();
    EXPECT_TRUE(transferred[0]->reconnected_with(*first));
    rig.wait(2);
    rig.bob.call()->hang_up(cause_user_busy); // the phone takes only one call at a time
    EXPECT_FALSE(transferred[1]->is_over());
    rig.wait(2);
    rig.bob.call()->hang_up(cause_call_rejected);
    EXPECT_EQ(transferred[1]->cause(), cause_call_rejected);
}

// A phone that is busy without having rung takes only one call at a time.
TEST(pbx_transfer, all_phones_of_the_transferring_user_are_called_back) {
    enum class outcome { connected, ended, called_again };
    using enum outcome;
    // A letter for each of Bob's phones: a answers, b is busy, d rings and declines.
    for (const auto& [phones, expected] :
         {std::pair("bba", connected), {"dba", connected}, {"bbd", ended}, {"bbb", called_again}}) {
        office rig;
        const pbx_phone of_bob[] = {rig.bob, rig.register_phone("bob"), rig.register_phone("bob")};
        const conversation talk = rig.connect(rig.anna, "20", rig.bob);
        talk.called->transfer_to("30");
        talk.called->hang_up();
        for (const pbx_phone& each : of_bob)
            while (each.call()) {
            }
        rig.carol.call()->hang_up(cause_user_busy);

        for (size_t at = 0; at < 3; ++at) {
            const fake_call_ptr back = of_bob[at].call();
            ASSERT_TRUE(back) << phones << at;
            if (phones[at] == 'b') {
                back->hang_up(cause_user_busy);
                continue;
            }
            back->alert();
            if (phones[at] == 'd') {
                back->hang_up(cause_call_rejected);
                continue;
            }
            back->answer();
            EXPECT_TRUE(talk.caller->reconnected_with(*back)) << phones;
        }
        rig.wait(3);
        EXPECT_EQ(talk.caller->is_over(), expected == ended) << phones;
        for (const pbx_phone& each : of_bob)
            EXPECT_EQ(each.call() != nullptr, expected == called_again) << phones;
    }
}

// The user may have transferred the call from the mobile, far from all other phones.
TEST(pbx_transfer, a_party_that_the_user_does_not_take_back_follows_the_users_diversions) {
    enum class phone { refuses_all_calls, is_in_use, rings, has_left };
    for (const auto& [now, diversion] : {std::pair(phone::refuses_all_calls, "cfb"),
                                         {phone::is_in_use, "cfb"},
                                         {phone::rings, "cfnr"},
                                         {phone::has_left, "cfnr"}}) {
        office rig;
        const pbx_phone dave = rig.add_phone("dave", "40");
        const auto [anna, bob] = rig.connect(rig.anna, "20", rig.bob);
        rig.put_user("bob", "20",
                     {"<cd type='cfu'><ep e164='50'/></cd>", // doesn't apply to these calls
                      lib_string("<cd type='%s'><ep e164='40'/></cd>", diversion),
                      "<user busy-out='1'/>"});
        bob->transfer_to("30");
        bob->hang_up();
        if (now == phone::has_left)
            rig.stack().unregister(rig.bob.reference);
        else if (now == phone::is_in_use)
            rig.bob.dial("30");
        rig.carol.call()->hang_up(cause_user_busy);
        const fake_call_ptr back = rig.bob.call();
        ASSERT_EQ(back != nullptr, now == phone::refuses_all_calls || now == phone::rings);
        if (now == phone::refuses_all_calls)
            back->hang_up(cause_user_busy);
        else if (back)
            back->alert(), rig.wait(15);
        const fake_call_ptr in = dave.call();
        ASSERT_TRUE(in) << diversion;
        in->answer();
        EXPECT_TRUE(anna->reconnected_with(*in));
    }
}

TEST(pbx_transfer, the_mobile_of_the_transferring_user_is_called_back_too_after_its_delay) {
    office rig;
    const pbx_phone line = rig.add_gateway();
    rig.put_user("mob", "8", {"<pseudo type='mobility'><mobility/></pseudo>"});
    rig.put_user("bob", "20", {"<fork e164='0171' mobility='mob' hw='cell' delay='5'/>"});
    const conversation talk = rig.connect(rig.anna, "20", rig.bob);
    talk.called->transfer_to("30");
    talk.called->hang_up();
    rig.carol.call()->hang_up(cause_user_busy);
    EXPECT_TRUE(rig.bob.call());
    EXPECT_FALSE(line.call());
    rig.wait(6);
    const fake_call_ptr mobile = line.call();
    ASSERT_TRUE(mobile);
    mobile->answer();
    EXPECT_TRUE(talk.caller->reconnected_with(*mobile));
}

TEST(pbx_transfer, an_attended_transfer_connects_the_far_parties) {
    office rig;
    const auto [anna, bob] = rig.connect(rig.anna, "20", rig.bob);
    const auto [consulting, carol] = rig.connect(rig.bob, "30", rig.carol);
    bob->transfer_to(*consulting, "30");
    EXPECT_EQ(bob->received(), "SIG_FACILITY(FTY_CT_INITIATE_RESULT) SIG_REL");
    EXPECT_EQ(consulting->received(), "SIG_FACILITY(FTY_CT_IDENTIFY_RESULT) SIG_REL");
    EXPECT_EQ(new_party(*anna) + new_party(*carol), "3010");
    EXPECT_TRUE(anna->reconnected_with(*carol));
    EXPECT_FALSE(rig.carol.call());
}

// Bob's phone may also have a line for Dave. If Dave has another phone, Bob's phone can only have
// guessed the identity.
TEST(pbx_transfer, joins_the_calls_of_two_users_only_at_one_phone) {
    for (const bool at_one_phone : {true, false}) {
        office rig;
        rig.put_user("dave", "40");
        const ip_addr address = ip_addr::v4(192, 0, 2, at_one_phone ? 9 : 10);
        const pbx_phone dave{&rig.phones(), rig.stack().admit("dave", {.addr = address})};
        const auto [anna, bob] = rig.connect(rig.anna, "20", rig.bob);
        const auto [consulting, carol] = rig.connect(dave, "30", rig.carol);
        bob->transfer_to(*consulting, "30");
        EXPECT_EQ(anna->reconnected_with(*carol), at_one_phone);
        EXPECT_EQ(consulting->closed(), at_one_phone);
    }
}

// On a slow line, Bob presses each key again before the first request has its result.
TEST(pbx_transfer, a_repeated_request_transfers_only_once) {
    office rig;
    const auto [anna, bob] = rig.connect(rig.anna, "20", rig.bob);
    bob->transfer_to("30");
    bob->transfer_to("30");
    EXPECT_EQ(bob->received(), "");
    rig.carol.call()->hang_up(cause_user_busy);
    EXPECT_EQ(bob->received(),
              "SIG_FACILITY(FTY_CT_INITIATE_RESULT) SIG_FACILITY(FTY_CT_INITIATE_RESULT)");

    const auto [consulting, carol] = rig.connect(rig.bob, "30", rig.carol);
    const uint32_t first = consulting->identity();
    consulting->identity();
    bob->send_facility(fty_event_ct_initiate{first, party_number::from_text("30")});
    EXPECT_TRUE(anna->reconnected_with(*carol));
}

// Bob transfers a caller to Carol, whose phone rings. The caller's own PBX then replaces that
// caller by another one.
TEST(pbx_transfer, a_ringing_phone_is_notified_that_the_caller_has_changed) {
    office rig;
    const auto [line, bob] = rig.connect(rig.add_gateway(), "20", rig.bob);
    const auto [consulting, carol] = rig.ring(rig.bob, "30", rig.carol);
    bob->transfer_to(*consulting, "30");
    line->send_facility(fty_event_ct_complete{.redirection = {party_number::from_text("0777")}});
    EXPECT_EQ(new_party(*carol), "0777");
}

// A SIP trunk names the new party just before it ends the hold. A SIP phone that accepts no UPDATE
// gets the name only with the retrieval.
TEST(pbx_transfer, a_held_phone_gets_its_new_party_before_the_retrieval) {
    office rig;
    const auto [line, bob] = rig.connect(rig.add_gateway(), "20", rig.bob);
    line->send_facility(fty_event_hold_notify{});
    std::ignore = bob->received();
    line->send_facility(fty_event_ct_complete{.redirection = {party_number::from_text("0777")}});
    line->send_facility(fty_event_retrieve_notify{});
    EXPECT_EQ(bob->received(), "SIG_FACILITY(FTY_CT_COMPLETE) SIG_FACILITY(FTY_RETRIEVE_NOTIFY)");
}

// Some far ends of H.323 trunks transfer a held party without ending the hold. A SIP phone here
// would stay on hold.
TEST(pbx_transfer, the_media_of_a_new_party_end_the_hold_of_the_former) {
    for (const bool requests : {true, false}) {
        office rig;
        const auto [line, bob] = rig.connect(rig.add_gateway(), "20", rig.bob);
        line->send_facility(requests ? event(fty_event_remote_hold{})
                                     : event(fty_event_hold_notify{}));
        line->send_facility(
            fty_event_ct_complete{.redirection = {party_number::from_text("0777")}});
        std::ignore = bob->received();
        line->send(sig_event_channels{app_media(channels_command::request)});
        EXPECT_EQ(bob->received().find("SIG_CHANNELS"), 0u); // the offer may still be a hold
        for (const char* expected :
             {requests ? "FTY_REMOTE_RETRIEVE" : "FTY_RETRIEVE_NOTIFY", ""}) {
            line->send(sig_event_channels{app_media(channels_command::proposal)});
            const std::string told = bob->received();
            EXPECT_EQ(told.find("SIG_FACILITY") == 0, *expected != 0) << told;
            EXPECT_HAS(told, expected);
        }
    }
}

// The line's new party sends no media before Bob transfers the line, or before the line transfers
// Bob.
TEST(pbx_transfer, the_hold_of_a_former_party_ends_for_the_held_one_alone) {
    for (const bool bob_leaves : {true, false}) {
        office rig;
        const auto [line, bob] = rig.connect(rig.add_gateway(), "20", rig.bob);
        line->send_facility(fty_event_hold_notify{});
        line->send_facility(
            fty_event_ct_complete{.redirection = {party_number::from_text("0777")}});
        (bob_leaves ? bob : line)->transfer_to("30");
        const fake_call_ptr carol = rig.carol.call();
        carol->answer();
        line->send(sig_event_channels{app_media(channels_command::proposal)});
        EXPECT_EQ(str::contains(bob->received(), "FTY_RETRIEVE_NOTIFY"), !bob_leaves);
        EXPECT_LACKS(carol->received(), "FTY_RETRIEVE_NOTIFY");
    }
}

// An application moves a waiting party from one announcement to the next.
TEST(pbx_transfer, a_call_between_two_other_pbxs_survives_many_transfers) {
    office rig;
    const pbx_phone south = rig.add_phone("south", "8", {"<pseudo type='loc'/>"}),
                    west = rig.add_phone("west", "9", {"<pseudo type='loc'/>"});
    rig.put_entry("will", {{"h323", "will"}, {"e164", "60"}, {"loc", "west"}});
    const conversation talk = rig.connect(south, "60", west);
    for (int transfers = 0; transfers < 200; ++transfers) {
        talk.called->send_facility(fty_event_ct_complete{});
        rig.wait(2);
    }
    EXPECT_FALSE(talk.caller->is_over());
}

// Bob hears an announcement that Carol's number has changed.
TEST(pbx_transfer, is_refused_if_the_consulted_party_has_disconnected) {
    office rig;
    const auto [anna, bob] = rig.connect(rig.anna, "20", rig.bob);
    const auto [consulting, carol] = rig.ring(rig.bob, "30", rig.carol);
    carol->send(sig_event_disc{.in_band_info = true});
    bob->transfer_to(*consulting, "30");
    EXPECT_TRUE(bob->last<fty_event_ct_initiate_result>().error);
    EXPECT_FALSE(bob->is_over() || consulting->is_over());
}

TEST(pbx_transfer, joins_two_calls_with_the_same_identifier) {
    office rig;
    const auto connect = [](const pbx_phone& from, const char* number, const pbx_phone& at) {
        sig_event_setup setup = pbx_phone::setup_to(number);
        setup.call_id = call_identifier{1};
        const conversation made{from.dial(std::move(setup)), at.call()};
        made.called->answer();
        return made;
    };
    const auto [anna, bob] = connect(rig.anna, "20", rig.bob);
    const auto [consulting, carol] = connect(rig.bob, "30", rig.carol);
    bob->transfer_to(*consulting, "30");
    EXPECT_TRUE(anna->reconnected_with(*carol));
}

TEST(pbx_transfer, ends_a_hold_in_the_way_it_began) {
    for (const bool asked : {false, true}) {
        office rig;
        const auto [anna, bob] = rig.connect(rig.anna, "20", rig.bob);
        bob->send_facility(asked ? event(fty_event_remote_hold{}) : event(fty_event_hold_notify{}));
        std::ignore = anna->received();
        const auto [consulting, carol] = rig.connect(rig.bob, "30", rig.carol);
        bob->transfer_to(*consulting, "30");
        EXPECT_TRUE(anna->received().starts_with(asked ? "SIG_FACILITY(FTY_REMOTE_RETRIEVE)"
                                                       : "SIG_FACILITY(FTY_RETRIEVE_NOTIFY)"));
    }
}

// A phone that doesn't know of the hold waits for media, and then ends the call.
TEST(pbx_transfer, the_new_party_is_notified_that_the_transferred_one_holds_the_call) {
    for (const bool holds : {false, true}) {
        office rig;
        const auto [anna, bob] = rig.connect(rig.anna, "20", rig.bob);
        bob->send_facility(fty_event_remote_hold{});
        if (holds)
            anna->send_facility(fty_event_remote_hold{});
        const auto [consulting, carol] = rig.connect(rig.bob, "30", rig.carol);
        bob->transfer_to(*consulting, "30");
        EXPECT_EQ(str::contains(carol->received(), "FTY_REMOTE_HOLD"), holds);
    }
}

TEST(pbx_transfer, the_new_party_gets_no_results_of_the_former_partys_requests) {
    for (const bool carol_holds : {false, true}) {
        office rig;
        const auto [anna, bob] = rig.connect(rig.anna, "20", rig.bob);
        anna->send_facility(fty_event_remote_hold{});
        const auto [consulting, carol] = rig.connect(rig.anna, "30", rig.carol);
        if (carol_holds)
            carol->send_facility(fty_event_remote_hold{});
        anna->transfer_to(*consulting, "30");
        std::ignore = carol->received();
        if (!carol_holds)
            bob->send_facility(fty_event_remote_hold_result{});
        bob->send_facility(fty_event_remote_retrieve_result{});
        EXPECT_EQ(carol->received(), "") << carol_holds;
        carol->send_facility(fty_event_remote_retrieve{});
        bob->send_facility(fty_event_remote_retrieve_result{});
        EXPECT_EQ(carol->received(), "SIG_FACILITY(FTY_REMOTE_RETRIEVE_RESULT)") << carol_holds;
    }
}

TEST(pbx_transfer, hanging_up_immediately_after_a_transfer_ends_the_hold) {
    office rig;
    const auto [anna, bob] = rig.connect(rig.anna, "20", rig.bob);
    bob->send_facility(fty_event_remote_hold{});
    bob->transfer_to("30");
    std::ignore = anna->received();
    bob->hang_up();
    EXPECT_EQ(anna->received(), "SIG_FACILITY(FTY_REMOTE_RETRIEVE)");
    rig.carol.call()->answer();
    EXPECT_EQ(new_party(*anna), "30");
}

TEST(pbx_transfer, to_a_ringing_call_follows_its_diversions) {
    office rig;
    const pbx_phone dave = rig.add_phone("dave", "40"), eva = rig.add_phone("eva", "50");
    rig.put_user("carol", "30",
                 {"<cd type='cfnr'><ep e164='40'/></cd>", "<fork e164='50' delay='5'/>"});
    const auto [anna, bob] = rig.connect(rig.anna, "20", rig.bob);
    pbx_connector_api& first = rig.leg_of("bob");
    const auto [consulting, carol] = rig.ring(rig.bob, "30", rig.carol);
    EXPECT_FALSE(transfer(first, first));
    ASSERT_TRUE(transfer(first, rig.leg_of("bob")));
    rig.wait(15);
    EXPECT_TRUE(bob->closed() && consulting->closed());
    EXPECT_EQ(new_party(*carol), "10");
    const fake_call_ptr fork = eva.call();
    EXPECT_EQ(fork->setup().cgpn.digits(), "10");
    EXPECT_FALSE(fork->setup().media.channels); // only Bob's phone had sent an offer

    const fake_call_ptr in = dave.call();
    EXPECT_EQ(in->setup().cgpn.digits(), "10");
    in->answer();
    EXPECT_TRUE(anna->reconnected_with(*in));
}

TEST(pbx_transfer, to_a_ringing_call_returns_when_declined) {
    office rig;
    const auto [anna, bob] = rig.connect(rig.anna, "20", rig.bob);
    const auto [consulting, carol] = rig.ring(rig.bob, "30", rig.carol);
    bob->transfer_to(*consulting, "30");
    EXPECT_TRUE(bob->closed() && consulting->closed());
    carol->hang_up(cause_user_busy);
    const fake_call_ptr again = rig.bob.call();
    ASSERT_TRUE(again);
    again->answer();
    EXPECT_TRUE(anna->reconnected_with(*again));
}

TEST(pbx_transfer, a_party_sent_to_a_ringing_phone_can_send_another_party_there) {
    office rig;
    const pbx_phone dave = rig.add_phone("dave", "40");
    const auto [anna, bob] = rig.connect(rig.anna, "20", rig.bob);
    const auto [bob_again, carol] = rig.connect(rig.bob, "30", rig.carol);
    const auto [consulting, ringing] = rig.ring(rig.carol, "40", dave);
    carol->transfer_to(*consulting, "40");
    bob->transfer_to(*bob_again, "40");
    EXPECT_TRUE(bob->closed() && bob_again->closed());
    EXPECT_EQ(new_party(*ringing), "10");
    ringing->answer();
    EXPECT_TRUE(anna->reconnected_with(*ringing));
}

TEST(pbx_transfer, a_ringing_phone_shows_the_new_party_at_the_far_end_of_a_line) {
    office rig;
    const pbx_phone line = rig.add_gateway();
    const auto [caller, bob] = rig.connect(line, "20", rig.bob);
    const auto [consulting, carol] = rig.ring(rig.bob, "30", rig.carol);
    bob->transfer_to(*consulting, "30");
    caller->send_facility(fty_event_ct_complete{.redirection = {party_number::from_text("77")}});
    EXPECT_EQ(new_party(*carol), "77");
}

TEST(pbx_transfer, names_a_gateway_that_was_called_with_further_digits) {
    office rig;
    const pbx_phone mailbox = rig.add_gateway("mailbox", "6");
    const auto [anna, bob] = rig.connect(rig.anna, "20", rig.bob);
    const auto [consultation, box] = rig.connect(rig.anna, "630", mailbox);
    anna->transfer_to(*consultation);
    EXPECT_EQ(new_party(*bob), "630");
    EXPECT_EQ(bob->last<fty_event_name_identification>().name, "mailbox");
}

TEST(pbx_transfer, an_identity_allows_one_setup_to_take_over_a_call_within_ten_seconds) {
    office rig;
    const auto [anna, bob] = rig.connect(rig.anna, "20", rig.bob);
    const auto claim = [&](uint32_t identity) {
        return rig.carol.dial(
            pbx_phone::setup_to("99", facility_list(fty_event_ct_setup{identity})));
    };
    const uint32_t expired = bob->identity();
    rig.wait(10);
    EXPECT_EQ(claim(expired)->cause(), cause_unallocated_number);

    const uint32_t identity = bob->identity();
    const fake_call_ptr carol = claim(identity);
    EXPECT_EQ(carol->received(), "SIG_CONN");
    EXPECT_TRUE(bob->closed() && anna->reconnected_with(*carol));
    EXPECT_EQ(claim(identity)->cause(), cause_unallocated_number);
}

TEST(pbx_transfer, a_restricted_party_is_named_only_to_users_who_may_see_it) {
    const struct {
        const char *options, *to, *name;
    } cases[] = {{"", "30", ""}, {"/int-no-clir", "30", "anna"}, {"/int-no-clir", "0711", ""}};
    for (const auto& [options, to, name] : cases) {
        office rig(options);
        const pbx_phone line = rig.add_gateway();
        rig.anna.dial("20", "R");
        const fake_call_ptr bob = rig.bob.call();
        bob->answer();
        const auto [consulting, target] = rig.connect(rig.bob, to, *to == '0' ? line : rig.carol);
        bob->transfer_to(*consulting, to);
        const auto& complete = target->last<fty_event_ct_complete>();
        EXPECT_EQ(complete.redirection.name.utf8(), name) << options << to;
        EXPECT_EQ(complete.redirection_info.utf8(), name) << options << to;
    }
}

TEST(pbx_transfer, a_party_that_answers_with_a_withheld_number_stays_unnamed) {
    office rig;
    const fake_call_ptr anna = rig.anna.dial("20");
    const fake_call_ptr bob = rig.bob.call();
    bob->send(sig_event_conn{.cn = party_number::from_text("R20")});
    anna->transfer_to("30");
    const fake_call_ptr carol = rig.carol.call();
    EXPECT_TRUE(carol->setup().cgpn.is_restricted());
    carol->send(sig_event_conn{.cn = party_number::from_text("R30")});
    EXPECT_EQ(bob->last<fty_event_ct_complete>().redirection, fty_party());
}

TEST(pbx_transfer, outside_to_a_party_with_a_withheld_number_names_nobody) {
    office rig;
    const auto [line, bob] = rig.connect(rig.add_gateway(), "20", rig.bob);
    line->send(sig_event_facility{
        .facilities = event_to_packet(
            facility_list(fty_event_ct_complete{.redirection = {party_number::from_text("R0777"),
                                                                ucs2_text::from_utf8("secret")},
                                                .redirection_info = ucs2_text::from_utf8("Secret")},
                          fty_event_name_identification{.name = "Secret"}))});
    EXPECT_EQ(bob->received(), "SIG_FACILITY(FTY_CT_COMPLETE)");
    const auto& complete = bob->last<fty_event_ct_complete>();
    EXPECT_EQ(complete.redirection, fty_party());
    EXPECT_FALSE(complete.redirection_info);

    line->send(sig_event_facility{
        .facilities = event_to_packet(
            facility_list(fty_event_ct_complete{.redirection = {party_number::from_text("0777")}},
                          fty_event_name_identification{.name = "Secret", .restricted = true}))});
    EXPECT_TRUE(rig.leg_of("bob").parties().remote.dn.empty());
}

// An outside party withholds the number, connects another one while Bob's phone rings, and comes
// back later.
TEST(pbx_transfer, outside_before_the_answer_keeps_the_callers_number_withheld) {
    office rig;
    const fake_call_ptr line = rig.add_gateway().dial("20", "R0777"), bob = rig.bob.call();
    line->send_facility(fty_event_ct_complete{.redirection = {party_number::from_text("0666")}});
    bob->answer();
    line->send_facility(fty_event_ct_complete{.redirection = {party_number::from_text("0777")}});
    EXPECT_EQ(bob->last<fty_event_ct_complete>().redirection, fty_party());
}

TEST(pbx_transfer, a_caller_with_a_withheld_number_is_not_named_to_the_target) {
    office rig;
    const fake_call_ptr anna = rig.anna.dial("20", "R"), bob = rig.bob.call();
    bob->answer();
    anna->transfer_to("30");
    const fake_call_ptr carol = rig.carol.call();
    EXPECT_EQ(carol->setup().cgpn.digits(), "20");
    EXPECT_FALSE(carol->last<fty_event_ct_setup>().transferring);
    EXPECT_EQ(carol->last<fty_event_diverting_leg2>().diverting, fty_party());

    anna->hang_up();
    rig.put_user("anna", "11"); // the caller still has the old number
    carol->hang_up(cause_user_busy);
    const fake_call_ptr again = rig.anna.call();
    EXPECT_EQ(again->last<fty_event_ct_setup>().transferring.digits(), "11");
    again->answer();
    EXPECT_EQ(bob->last<fty_event_ct_complete>().redirection, fty_party());
}

TEST(pbx_transfer, a_user_called_back_with_a_withheld_number_is_not_named_to_a_new_party) {
    office rig;
    const pbx_phone dave = rig.add_phone("dave", "40");
    const fake_call_ptr anna = rig.anna.dial("20", "R"), bob = rig.bob.call();
    bob->answer();
    anna->transfer_to("30");
    anna->hang_up();
    rig.carol.call()->hang_up(cause_user_busy);
    const fake_call_ptr again = rig.anna.call();
    const auto [to_dave, at_dave] = rig.connect(rig.bob, "40", dave);
    to_dave->transfer_to(*bob);
    again->answer();
    EXPECT_TRUE(at_dave->reconnected_with(*again));
    EXPECT_EQ(at_dave->last<fty_event_ct_complete>().redirection, fty_party());
}

TEST(pbx_transfer, from_one_outside_line_to_another_may_be_forbidden) {
    office rig("/no-ext-transfer");
    const pbx_phone line = rig.add_gateway();
    const auto [outside, bob] = rig.connect(line, "20", rig.bob);
    bob->transfer_to("0555");
    EXPECT_NE(bob->last<fty_event_ct_initiate_result>().error, 0);
    EXPECT_FALSE(line.call());
    EXPECT_EQ(rig.log().last<log_event_error>().message, "External Call Transfer no allowed");

    const auto [consulting, ringing] = rig.ring(rig.bob, "0555", line);
    bob->transfer_to(*consulting);
    EXPECT_FALSE(outside->reconnected_with(*ringing) || consulting->closed());
    bob->transfer_to("30");
    EXPECT_TRUE(rig.carol.call());
}

TEST(pbx_transfer, redirection_leaves_the_old_party_only_when_the_new_one_rings) {
    office rig;
    const auto [anna, bob] = rig.connect(rig.anna, "20", rig.bob);
    EXPECT_FALSE(redirect(rig.leg_of("anna"), rig.user("bob"), sig_party::from_text("99")));
    serial_queue_run();
    EXPECT_FALSE(bob->is_over());
    EXPECT_TRUE(redirect(rig.leg_of("anna"), rig.user("bob"), sig_party::from_text("30")));

    // If the new target rejects a redirected party, the party returns to the phone that it came
    // from.
    rig.carol.call()->hang_up(cause_user_busy);
    EXPECT_TRUE(bob->closed());
    const fake_call_ptr again = rig.bob.call();
    ASSERT_TRUE(again);
    again->answer();
    EXPECT_TRUE(redirect(rig.leg_of("anna"), rig.user("bob"), sig_party::from_text("30")));
    const fake_call_ptr carol = rig.carol.call();
    carol->answer();
    EXPECT_TRUE(anna->reconnected_with(*carol));
}

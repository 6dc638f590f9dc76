// The feature codes that people dial on their handsets, handled by a real PBX.
#include "test/unit/dect/dect_office.h"
#include "test/unit/expect_has.h"

namespace tarv_os {

struct feature_office : dect_office {
    // Over SIP the PBX accepts no feature codes. The master itself then forwards calls and monitors
    // which users are free.
    explicit feature_office(voip_protocol to_pbx, const char* features = "")
        : dect_office(to_pbx == voip_protocol::sip ? "/prot SIP /trace" : "",
                      to_pbx == voip_protocol::sip ? stacks::sip : stacks::h323, features) {}

    fake_call_ptr anna_dials(const char* number) { return kitchen.dial(annas_handset, number); }
    fake_call_ptr call_to_anna() { return kitchen.ringing(annas_handset); }
    // Returns the signal with which the code's call ends.
    int dial_code(const char* code) {
        const fake_call_ptr handset = anna_dials(code);
        wait(100);
        const int signal = handset->last<sig_event_disc>().signal.octets[0];
        handset->hang_up();
        wait(100);
        return signal;
    }
};

TEST(dect_features, forward_calls_always_or_on_busy_or_no_answer) {
    static constexpr struct {
        const char *on, *off;
        // Cause with which the handset refuses; 0: it keeps ringing, -1: it doesn't ring.
        int refusal;
    } rows[] = {
        {"*21*30#", "#21#", -1}, {"*67*30#", "#67#", cause_user_busy}, {"*61*30#", "#61#", 0}};
    for (const voip_protocol to_pbx : {voip_protocol::h323, voip_protocol::sip}) {
        feature_office rig(to_pbx);
        for (const auto& [on, off, refusal] : rows) {
            SCOPED_TRACE(lib_string("%s %u", on, static_cast<unsigned>(to_pbx)));
            EXPECT_EQ(rig.dial_code(on), 5);
            agreeing_party& bob = rig.dial(rig.bob, "10");
            const fake_call_ptr anna = rig.call_to_anna();
            ASSERT_EQ(static_cast<bool>(anna), refusal != -1);
            if (anna) {
                anna->alert();
                refusal ? anna->hang_up(refusal) : rig.wait(15 * ticks_per_second);
            }
            rig.wait(100);
            agreeing_party& carl = rig.answer(rig.carl);
            EXPECT_TRUE(!anna || anna->is_over());
            EXPECT_TRUE(rig.talk(bob, carl));
            rig.hangs_up(bob);
            rig.is_over(carl);

            EXPECT_EQ(rig.dial_code(off), 5);
            agreeing_party& again = rig.dial(rig.bob, "10");
            EXPECT_TRUE(rig.call_to_anna());
            rig.hangs_up(again);
            rig.wait(1000);
        }
    }
}

// The master keeps the handset registered while the user's calls are forwarded, so a counter must
// return to 0 when all forwarding ends.
TEST(dect_features, cancel_all_forwarding_at_once) {
    feature_office rig(voip_protocol::sip);
    for (const char* code : {"*21*30#", "*67*30#", "*00#"})
        EXPECT_EQ(rig.dial_code(code), 5) << code;
    EXPECT_HAS(rig.kernel.debug, "cf_counter = 2");
    EXPECT_HAS(rig.kernel.debug, "cf_counter = 0");
}

TEST(dect_features, let_a_call_ring_at_the_radio_to_which_the_handset_moves) {
    for (const voip_protocol to_pbx : {voip_protocol::h323, voip_protocol::sip}) {
        SCOPED_TRACE(static_cast<unsigned>(to_pbx));
        feature_office rig(to_pbx);
        const dect_device& lobby = rig.add_radio(2);
        const auto ring_and_move = [&](const dect_device& from, const dect_device& to) {
            const fake_call_ptr before = from.ringing(feature_office::annas_handset);
            before->alert();
            to.send_from_air(sig_event_dect_req{.ipei = feature_office::annas_handset});
            to.locate(feature_office::annas_handset);
            return std::pair(before, to.ringing(feature_office::annas_handset));
        };

        agreeing_party& bob = rig.dial(rig.bob, "10");
        const auto [before, now] = ring_and_move(rig.kitchen, lobby);
        ASSERT_TRUE(now);
        rig.hangs_up(bob);
        EXPECT_TRUE(before->is_over());
        EXPECT_TRUE(now->is_over());

        agreeing_party& carl = rig.dial(rig.carl, "10");
        const auto [unanswered, answered] = ring_and_move(lobby, rig.kitchen);
        ASSERT_TRUE(answered);
        if (to_pbx == voip_protocol::sip) // the old radio notices early that the handset has left
            unanswered->hang_up(cause_handset_lost);
        answered->answer();
        rig.wait(100);
        EXPECT_TRUE(unanswered->is_over());
        EXPECT_TRUE(rig.talk(*answered, carl));
        answered->hang_up();
        rig.is_over(carl);
    }
}

TEST(dect_features, pick_up_a_call_that_rings_at_another_user) {
    feature_office rig(voip_protocol::h323);
    rig.put_entry("bob", {{"h323", "bob"},
                          {"e164", "20"},
                          {"pbx", "<user/>"},
                          {"pbx", "<allow name='anna' dialog='true' ids='true'/>"}});
    for (const bool at_once : {true, false}) {
        SCOPED_TRACE(at_once);
        agreeing_party& carl = rig.dial(rig.carl, "20");
        agreeing_party& bob = rig.rings(rig.bob);
        const fake_call_ptr anna = rig.anna_dials(at_once ? "*0*20#" : "");
        if (!at_once)
            rig.press(*anna, "*0*20#");
        rig.is_over(bob);
        rig.wait(100);
        EXPECT_TRUE(rig.talk(*anna, carl));
        const channels answer = channels::decode(carl.call.last<sig_event_conn>().media.channels);
        EXPECT_EQ(answer.key, srtp_key()) << "the phone has offered none";
        rig.hangs_up(carl);
        rig.wait(1000);
        EXPECT_TRUE(anna->is_over());
    }
}

TEST(dect_features, pick_up_a_call_that_rings_in_the_same_group) {
    constexpr char doras_handset[] = "000010000022";
    feature_office rig(voip_protocol::h323);
    const ldap_attribute desk{"pbx", "<grp name='desk' mode='active'/>"};
    rig.put_entry("bob", {{"h323", "bob"}, {"e164", "20"}, {"pbx", "<user/>"}, desk});
    rig.put_entry("dora", {{"h323", "dora"},
                           {"e164", "40"},
                           {"pbx", "<user/>"},
                           desk,
                           {"pbx", lib_string("<gw name='%s' ipei='%s'/>",
                                              rig.users().system_name(), doras_handset)}});
    run_for(ticks_per_second);
    rig.kitchen.subscribe(doras_handset);
    rig.kitchen.locate(doras_handset);

    agreeing_party& carl = rig.dial(rig.carl, "20");
    agreeing_party& bob = rig.rings(rig.bob);
    const fake_call_ptr dora = rig.kitchen.dial(doras_handset, "*0#");
    rig.is_over(bob);
    rig.wait(100);
    EXPECT_TRUE(rig.talk(*dora, carl));
    dora->hang_up();
    rig.is_over(carl);
}

// SIP has no request for picking up calls. The code must not turn into a call to the user's own
// number.
TEST(dect_features, dont_pick_up_calls_over_sip) {
    feature_office rig(voip_protocol::sip);
    const fake_call_ptr anna = rig.anna_dials("*0*20#");
    rig.wait(50);
    EXPECT_HAS(rig.command("xml-calls"), "name=\"calls-in\" value=\"0\"");
    anna->hang_up();
}

TEST(dect_features, park_and_retrieve_a_call) {
    feature_office rig(voip_protocol::h323);
    const fake_call_ptr anna = rig.anna_dials("20");
    agreeing_party& bob = rig.answer(rig.bob);
    anna->forget();
    rig.press(*anna, "R*161");
    EXPECT_EQ(anna->last<sig_event_disc>().signal, element<1>{5});
    anna->hang_up();
    rig.wait(100);

    const fake_call_ptr again = rig.anna_dials("#161");
    rig.wait(100);
    EXPECT_TRUE(rig.talk(*again, bob));
    again->hang_up();
    rig.is_over(bob);
}

// Over SIP the PBX parks no calls, and doesn't say so.
TEST(dect_features, give_a_caller_back_who_was_not_parked) {
    feature_office rig(voip_protocol::sip);
    const fake_call_ptr anna = rig.anna_dials("20");
    agreeing_party& bob = rig.answer(rig.bob);
    rig.press(*anna, "R*161");
    anna->send(sig_event_disc{.cause = cause_ie::of(cause_normal)});
    rig.wait(100);
    const fake_call_ptr again = rig.call_to_anna();
    ASSERT_TRUE(again);
    again->answer();
    rig.wait(100);
    EXPECT_TRUE(rig.talk(*again, bob));
    again->hang_up();
    rig.is_over(bob);
}

TEST(dect_features, enable_call_waiting) {
    for (const voip_protocol to_pbx : {voip_protocol::h323, voip_protocol::sip}) {
        SCOPED_TRACE(static_cast<unsigned>(to_pbx));
        feature_office rig(to_pbx);
        const auto second_call = [&]() -> agreeing_party& { return rig.dial(rig.carl, "10"); };
        fake_call_ptr anna = rig.anna_dials("20");
        agreeing_party* bob = &rig.answer(rig.bob);
        rig.is_over(second_call());
        anna->hang_up();
        rig.is_over(*bob);

        EXPECT_EQ(rig.dial_code("*43#"), 5);
        anna = rig.anna_dials("20");
        bob = &rig.answer(rig.bob);
        agreeing_party& carl = second_call();
        rig.press(*anna, "R2");
        EXPECT_TRUE(rig.talk(*anna, carl));
        rig.press(*anna, "R1");
        rig.is_over(carl);
        EXPECT_TRUE(rig.talk(*anna, *bob));
        rig.hangs_up(*bob);
        rig.wait(1000);
        EXPECT_TRUE(anna->is_over());
    }
}

TEST(dect_features, ring_for_a_waiting_caller_when_the_first_one_hangs_up) {
    feature_office rig(voip_protocol::h323);
    EXPECT_EQ(rig.dial_code("*43#"), 5);
    agreeing_party& bob = rig.dial(rig.bob, "10");
    rig.call_to_anna()->answer();
    agreeing_party& carl = rig.dial(rig.carl, "10");
    rig.hangs_up(bob);
    const fake_call_ptr anna = rig.call_to_anna();
    ASSERT_TRUE(anna);
    anna->answer();
    rig.wait(100);
    EXPECT_TRUE(rig.talk(*anna, carl));
    anna->hang_up();
    rig.is_over(carl);
}

// The callback to a busy party follows when that party hangs up, and the callback to an absent
// party after its next call.
TEST(dect_features, call_back_when_the_other_party_is_free) {
    for (const auto& [to_pbx, busy] : {std::pair(voip_protocol::h323, true),
                                       {voip_protocol::h323, false},
                                       {voip_protocol::sip, true},
                                       {voip_protocol::sip, false}}) {
        SCOPED_TRACE(lib_string("%u %u", static_cast<unsigned>(to_pbx), busy));
        feature_office rig(to_pbx);
        rig.put_entry("bob", {{"h323", "bob"},
                              {"e164", "20"},
                              {"pbx", "<user/>"},
                              {"pbx", "<allow name='anna' otf='true'/>"}});
        const auto bob_calls_carl = [&] {
            agreeing_party& bob = rig.dial(rig.bob, "30");
            return std::pair(&bob, &rig.answer(rig.carl));
        };
        std::pair<agreeing_party*, agreeing_party*> talk;
        if (busy)
            talk = bob_calls_carl();
        const fake_call_ptr anna = rig.anna_dials("20");
        agreeing_party& missed = rig.rings(rig.bob);
        if (busy)
            missed.call.send(sig_event_rel{.cause = cause_ie::of(cause_user_busy)});
        rig.wait(50);
        rig.press(*anna, "5");
        anna->hang_up();
        rig.is_over(missed);
        if (!busy)
            talk = bob_calls_carl();
        rig.wait(100);
        EXPECT_FALSE(rig.call_to_anna());

        rig.hangs_up(*talk.first);
        rig.is_over(*talk.second);
        const fake_call_ptr recall = rig.call_to_anna();
        ASSERT_TRUE(recall);
        recall->answer();
        rig.wait(50);
        agreeing_party& free = rig.answer(rig.bob);
        EXPECT_TRUE(rig.talk(*recall, free));
        recall->hang_up();
        rig.is_over(free);
    }
}

TEST(dect_features, let_a_handset_ring_as_soon_as_its_user_has_hung_up_on_a_busy_tone) {
    feature_office rig(voip_protocol::h323);
    const fake_call_ptr anna = rig.anna_dials("20");
    rig.bob.listener.send(sig_event_accept{.cause = cause_ie::of(cause_user_busy)});
    rig.wait(50);
    anna->send(sig_event_disc{.cause = cause_ie::of(cause_normal)});
    EXPECT_TRUE(anna->is_over());
    agreeing_party& bob = rig.dial(rig.bob, "10");
    EXPECT_TRUE(rig.call_to_anna());
    rig.hangs_up(bob);
}

TEST(dect_features, call_services_by_their_names) {
    for (const voip_protocol to_pbx : {voip_protocol::h323, voip_protocol::sip}) {
        feature_office rig(to_pbx, "/service-uri carl,bob");
        for (const bool at_once : {true, false}) {
            SCOPED_TRACE(lib_string("%u %u", static_cast<unsigned>(to_pbx), at_once));
            const fake_call_ptr anna = rig.anna_dials(at_once ? "*51" : "");
            if (!at_once)
                rig.press(*anna, "*51");
            agreeing_party& bob = rig.answer(rig.bob);
            EXPECT_TRUE(rig.talk(*anna, bob));
            anna->hang_up();
            rig.is_over(bob);
        }
    }
}

// The soft key "HLog" logs the user in to and out of their hunt groups.
TEST(dect_features, press_the_soft_keys_of_a_pbx) {
    feature_office rig(voip_protocol::sip, "/softkey-name Redial,HLog");
    std::string sent;
    rig.net.fate = [&](const memory_datagram& datagram) {
        sent += datagram.data.str();
        return datagram_fate::arrives;
    };
    EXPECT_EQ(rig.dial_code("*801"), 5);
    EXPECT_HAS(sent, "<softkeyevent>HLog</softkeyevent>");
    rig.net.fate = {};
}

// The mailbox, a device with H.323, notifies a user of a message, and that it has been played. The
// handset is notified immediately, and again when it comes back.
TEST(dect_features, show_waiting_messages) {
    constexpr char doras_handset[] = "000010000022", mailbox_number[] = "77";
    for (const voip_protocol to_pbx : {voip_protocol::h323, voip_protocol::sip}) {
        SCOPED_TRACE(static_cast<unsigned>(to_pbx));
        feature_office rig(to_pbx, "/mwi-mode INTERROGATE-NOTIFY /mwi-interrogate 77 "
                                   "/mwi-notify 77");
        rig.put_entry("mailbox",
                      {{"h323", "mailbox"}, {"e164", mailbox_number}, {"pbx", "<user/>"}});
        h323_device box(rig.net, "MAILBOX", ip_addr::v4(192, 0, 2, 60));
        app_line& mailbox = box.add_line({.addr = ip_addr::v4(192, 0, 2, 10),
                                          .voip_type = voip_type::reg_endpoint,
                                          .gk_id = "pbx.example",
                                          .alias = h323_aliases("mailbox"),
                                          .options = voip_option::send_facilities});
        run_for(2 * ticks_per_second);
        const auto tell_anna = [&](event news) {
            app_call& call = mailbox.dial({.cdpn = party_number::from_text("10"),
                                           .sending_complete = true,
                                           .facilities = facility_at(mailbox, std::move(news))},
                                          with_channel::no);
            run_for(100);
            call.received_until_release();
            call.close();
        };
        const auto shown = [&] { return rig.kitchen.air().last<sig_event_dect_mwi>(); };

        tell_anna(fty_event_mwi_activate{.number = 2});
        EXPECT_EQ(shown().num, 1);
        EXPECT_EQ(shown().number.digits(), mailbox_number);
        rig.kitchen.send_from_air(sig_event_dect_mwi_ack{shown().ref, shown().seq});
        rig.kitchen.air().forget();
        rig.kitchen.locate(feature_office::annas_handset);
        run_for(300);
        EXPECT_EQ(shown().num, 1);
        EXPECT_EQ(shown().ack, shown().seq);

        tell_anna(fty_event_mwi_deactivate{});
        EXPECT_EQ(shown().num, 0);

        tell_anna(fty_event_mwi_activate{.number = 1});
        EXPECT_EQ(shown().num, 1);
        rig.kitchen.send_from_air(sig_event_dect_mwi_ack{shown().ref, shown().seq});
        EXPECT_EQ(rig.dial_code("#11*#"), 5);
        run_for(500);
        EXPECT_EQ(shown().num, 0) << "the next user of the handset has no messages";

        // The master asks the mailbox for waiting messages when a handset registers.
        rig.put_handset("dora", "40", doras_handset);
        rig.kitchen.subscribe(doras_handset);
        rig.kitchen.locate(doras_handset);
        run_for(100);
        const auto entity = mailbox.sig().create_facility_entity(mailbox, 0, 0, "FTY", false);
        entity->decode_list(mailbox.offer().facilities);
        app_call& question = mailbox.accept(with_channel::no);
        question.send(sig_event_conn{
            .facilities = {
                {entity->encode(fty_event_mwi_interrogate_result{.messages = {{.number = 3}}})}}});
        run_for(100);
        question.received_until_release();
        question.close();
        EXPECT_EQ(shown().num, to_pbx == voip_protocol::sip ? 1 : 3)
            << "SIP only says that some wait";
        EXPECT_EQ(shown().ref, rig.kitchen.reference(doras_handset));
    }
}

} // namespace tarv_os

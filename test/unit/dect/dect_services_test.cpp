// Services for a handset user with several calls, controlled by the handset's keys.
#include "test/unit/dect/dect_office.h"
#include "test/unit/expect_has.h"

namespace tarv_os {

TEST(dect_services, consults_toggles_and_joins_both_parties) {
    dect_office rig;
    const fake_call_ptr anna = rig.kitchen.dial(dect_office::annas_handset, "20");
    agreeing_party& bob = rig.answer(rig.bob);
    EXPECT_TRUE(rig.talk(*anna, bob));
    rig.press(*anna, "R30");
    EXPECT_HAS(bob.call.received(), "FTY_REMOTE_HOLD");
    agreeing_party& carl = rig.answer(rig.carl);
    EXPECT_TRUE(rig.talk(*anna, carl));
    rig.press(*anna, "R2");
    EXPECT_TRUE(rig.talk(*anna, bob));
    EXPECT_HAS(bob.call.received(), "FTY_REMOTE_RETRIEVE");
    rig.press(*anna, "R4");
    EXPECT_TRUE(anna->is_over());
    EXPECT_TRUE(rig.talk(bob, carl));
    rig.hangs_up(bob);
    rig.is_over(carl);
}

static fake_call_ptr answer_at(dect_office& rig, const char* ipei) {
    fake_call_ptr handset = rig.kitchen.ringing(ipei);
    if (!handset)
        fail("the handset doesn't ring");
    handset->alert();
    handset->answer();
    rig.wait(100);
    return handset;
}

TEST(dect_services, transfers_a_call_by_hanging_up_while_the_other_phone_rings) {
    dect_office rig;
    agreeing_party& bob = rig.dial(rig.bob, "10");
    const fake_call_ptr anna = answer_at(rig, dect_office::annas_handset);
    rig.press(*anna, "R30");
    agreeing_party& carl = rig.rings(rig.carl);
    anna->send(sig_event_disc{.cause = cause_ie::of(cause_normal)});
    rig.wait(100);
    EXPECT_TRUE(anna->is_over());
    carl.call.send(sig_event_conn{.media = app_media(channels_command::select, carl.port)});
    rig.wait(100);
    EXPECT_TRUE(rig.talk(bob, carl));
    rig.hangs_up(carl);
    rig.is_over(bob);
}

TEST(dect_services, gets_a_caller_back_if_the_other_phone_declines_after_the_transfer) {
    for (const bool over_sip : {false, true}) {
        dect_office rig(over_sip ? "/prot SIP" : "",
                        over_sip ? dect_office::stacks::sip : dect_office::stacks::h323);
        agreeing_party& bob = rig.dial(rig.bob, "10");
        const fake_call_ptr anna = answer_at(rig, dect_office::annas_handset);
        rig.press(*anna, "RR30#");
        agreeing_party& carl = rig.rings(rig.carl);
        rig.wait(200);
        EXPECT_TRUE(anna->is_over());
        rig.hangs_up(carl);
        rig.wait(100);
        const fake_call_ptr again = answer_at(rig, dect_office::annas_handset);
        EXPECT_TRUE(rig.talk(*again, bob)) << over_sip;
        again->hang_up();
        rig.is_over(bob);
    }
}

TEST(dect_services, gets_a_caller_back_if_the_user_hangs_up_just_after_a_refused_transfer) {
    for (const bool over_sip : {false, true}) {
        dect_office rig(over_sip ? "/prot SIP" : "",
                        over_sip ? dect_office::stacks::sip : dect_office::stacks::h323);
        agreeing_party& bob = rig.dial(rig.bob, "10");
        const fake_call_ptr anna = answer_at(rig, dect_office::annas_handset);
        rig.press(*anna, "RR99");
        anna->send(sig_event_info{.keypad = octets("#", 1)});
        rig.wait(25);
        anna->send(sig_event_disc{.cause = cause_ie::of(cause_normal)});
        rig.wait(200);
        const fake_call_ptr again = answer_at(rig, dect_office::annas_handset);
        EXPECT_TRUE(rig.talk(*again, bob)) << over_sip;
        again->hang_up();
        rig.is_over(bob);
    }
}

// With feature codes, a handset with a call is busy unless its user has enabled call waiting.
TEST(dect_services, transfers_a_call_by_hanging_up_before_the_other_handset_rings) {
    dect_office rig("", dect_office::stacks::h323, "");
    constexpr char bertas_handset[] = "000010000012";
    rig.put_handset("berta", "70", bertas_handset);
    rig.kitchen.subscribe(bertas_handset);
    rig.kitchen.locate(bertas_handset);
    agreeing_party& bob = rig.dial(rig.bob, "10");
    const fake_call_ptr anna = answer_at(rig, dect_office::annas_handset);
    rig.press(*anna, "R70");
    anna->send(sig_event_disc{.cause = cause_ie::of(cause_normal)});
    rig.wait(100);
    const fake_call_ptr berta = answer_at(rig, bertas_handset);
    EXPECT_TRUE(rig.talk(*berta, bob));
    berta->hang_up();
    rig.is_over(bob);
}

TEST(dect_services, transfers_a_call_to_a_number) {
    dect_office rig;
    const fake_call_ptr anna = rig.kitchen.dial(dect_office::annas_handset, "20");
    agreeing_party& bob = rig.answer(rig.bob);
    rig.press(*anna, "RR30#");
    agreeing_party& carl = rig.answer(rig.carl);
    rig.wait(200);
    EXPECT_TRUE(anna->is_over());
    EXPECT_TRUE(rig.talk(bob, carl));
    rig.hangs_up(bob);
    rig.is_over(carl);
}

TEST(dect_services, switches_to_one_waiting_caller_and_rejects_another) {
    dect_office rig;
    const fake_call_ptr anna = rig.kitchen.dial(dect_office::annas_handset, "20");
    agreeing_party& bob = rig.answer(rig.bob);
    agreeing_party& refused = rig.dial(rig.carl, "10");
    rig.press(*anna, "R0");
    rig.is_over(refused);
    agreeing_party& carl = rig.dial(rig.carl, "10");
    rig.press(*anna, "R2");
    EXPECT_TRUE(rig.talk(*anna, carl));
    rig.press(*anna, "R1");
    rig.is_over(carl);
    EXPECT_TRUE(rig.talk(*anna, bob));
    rig.hangs_up(bob);
    rig.wait(1000);
    EXPECT_TRUE(anna->is_over());
}

// The user presses R to take the waiting call, but forgets the 2, and gives up.
TEST(dect_services, rings_for_a_waiting_caller_after_an_unfinished_consultation) {
    dect_office rig;
    const fake_call_ptr anna = rig.kitchen.dial(dect_office::annas_handset, "20");
    agreeing_party& bob = rig.answer(rig.bob);
    agreeing_party& carl = rig.dial(rig.carl, "10");
    rig.press(*anna, "R");
    rig.wait(300); // until the PBX has stopped waiting for a number
    anna->send(sig_event_disc{.cause = cause_ie::of(cause_normal)});
    rig.is_over(bob);
    const fake_call_ptr again = answer_at(rig, dect_office::annas_handset);
    EXPECT_TRUE(rig.talk(*again, carl));
    again->hang_up();
    rig.is_over(carl);
}

TEST(dect_services, talks_to_the_target_after_a_phone_transfers_the_call) {
    dect_office rig;
    const fake_call_ptr anna = rig.kitchen.dial(dect_office::annas_handset, "20");
    agreeing_party& bob = rig.answer(rig.bob);
    bob.call.send(sig_event_facility{
        facility_at(rig.bob, fty_event_ct_initiate{.rerouting = party_number::from_text("30")})});
    agreeing_party& carl = rig.answer(rig.carl);
    rig.is_over(bob);
    EXPECT_TRUE(rig.talk(*anna, carl));
    anna->hang_up();
    rig.is_over(carl);
}

struct three_parties : dect_office {
    three_parties() : dect_office("/conf-unit-number 99") {
        press(*anna, "R30");
        carl = &answer(dect_office::carl);
        press(*anna, "R3");
        for (int each = 0; each < 3; ++each)
            members.push_back(&answer(unit));
        EXPECT_TRUE(talk(*anna, *members[0]));
        EXPECT_TRUE(talk(bob, *members[1]));
        EXPECT_TRUE(talk(*carl, *members[2]));
    }
    void unit_is_left() {
        for (agreeing_party* each : members)
            is_over(*each);
    }

    app_line& unit = add_phone("unit", "99");
    const fake_call_ptr anna = kitchen.dial(annas_handset, "20");
    agreeing_party& bob = answer(dect_office::bob);
    agreeing_party* carl = nullptr;
    std::vector<agreeing_party*> members;
};

TEST(dect_services, holds_a_conference_with_two_phones) {
    three_parties rig;
    rig.anna->hang_up();
    rig.unit_is_left();
    rig.is_over(rig.bob);
    rig.is_over(*rig.carl);
}

TEST(dect_services, connects_the_two_phones_when_the_user_leaves_a_conference) {
    three_parties rig;
    rig.anna->send(sig_event_disc{.cause = cause_ie::of(cause_normal)});
    rig.wait(100);
    rig.unit_is_left();
    EXPECT_TRUE(rig.talk(rig.bob, *rig.carl));
    rig.hangs_up(rig.bob);
    rig.is_over(*rig.carl);
}

TEST(dect_services, continues_with_one_phone_after_a_conference) {
    three_parties rig;
    rig.press(*rig.anna, "R2");
    rig.unit_is_left();
    EXPECT_TRUE(rig.talk(*rig.anna, rig.bob));
    rig.press(*rig.anna, "R2");
    EXPECT_TRUE(rig.talk(*rig.anna, *rig.carl));
    rig.anna->hang_up();
    rig.is_over(rig.bob);
    rig.is_over(*rig.carl);
}

TEST(dect_services, shows_the_directory_name_for_a_number) {
    dect_office rig("/search-enable /search-user cn=PBX0 /search-base cn=PBX0 "
                    "/search-name-attrs cn /search-num-attrs telephoneNumber");
    rig.put_entry("City Taxi", {{"telephoneNumber", "0555"}});
    constexpr uint8_t handset_with_display = 4;
    rig.kitchen.send_from_air(
        sig_event_dect_location_update{.ref = rig.kitchen.reference(dect_office::annas_handset),
                                       .dsp_cap = handset_with_display,
                                       .no_of_lines = 5,
                                       .char_per_line = 20,
                                       .cntl_codes = 2,
                                       .esc = 1});
    const fake_call_ptr anna = rig.kitchen.dial(dect_office::annas_handset, "0555");
    rig.wait(10);
    std::string shown;
    for (const event& e : anna->events)
        if (const auto* info = e.as<sig_event_info>())
            shown += byte_view(info->display).characters();
    EXPECT_HAS(shown, "City Taxi");
    anna->hang_up();
}

} // namespace tarv_os

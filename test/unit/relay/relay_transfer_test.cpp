// Calls at the relay whose parties change.
#include "test/unit/expect_has.h"
#include "test/unit/relay/services_rig.h"

#include <gtest/gtest.h>

namespace tarv_os {
namespace {

std::string recorded_events(services_rig& rig) {
    std::string events;
    const std::string records = rig.relay.recorded();
    for (std::string_view record : str::split(records, '\n'))
        if (const auto word = str::after_prefix(str::take_until(record, "&"), "?event="))
            (events += *word) += ' ';
    return events;
}

TEST(relay_transfer, two_calls_of_one_user_are_joined) {
    services_rig rig;
    const auto [first, transferred] = rig.connect("GW1", "GW2", "20");
    const auto [second, target] = rig.connect("GW1", "GW3", "30");
    first->send_facility(fty_event_remote_hold{});
    std::ignore = recorded_events(rig);
    first->transfer_to(*second);
    EXPECT_EQ(first->cause(), cause_answered_elsewhere);
    EXPECT_EQ(second->cause(), cause_answered_elsewhere);
    EXPECT_TRUE(transferred->reconnected_with(*target));
    EXPECT_EQ(transferred->received(),
              "SIG_FACILITY(FTY_REMOTE_HOLD) SIG_FACILITY(FTY_REMOTE_RETRIEVE) "
              "SIG_FACILITY(FTY_CT_COMPLETE)");
    EXPECT_EQ(transferred->last<fty_event_ct_complete>().redirection.number.digits(), "30");
    target->hang_up();
    EXPECT_TRUE(transferred->closed());
    EXPECT_EQ(recorded_events(rig), "A:X B:Rel A:Rel ");
}

TEST(relay_transfer, nobody_stays_alone_if_the_target_has_hung_up_before_the_transfer) {
    services_rig rig;
    const auto [first, transferred] = rig.connect("GW1", "GW2", "20");
    const auto [second, target] = rig.connect("GW1", "GW3", "30");
    second->slow = true; // the user doesn't hang up yet
    target->send(sig_event_disc{.cause = cause_ie::of(cause_normal)});
    first->transfer_to(*second);
    EXPECT_TRUE(transferred->closed());
}

// A user who connects both ends of the same call leaves a ring, in which these events circulate.
TEST(relay_transfer, a_ring_of_calls_is_released) {
    const std::function<void(fake_call&)> updates[] = {
        [](fake_call& leg) {
            leg.send(sig_event_channels{.media = app_media(channels_command::proposal)});
        },
        [](fake_call& leg) { leg.send_facility(fty_event_ct_complete{}); }};
    for (const auto& update : updates)
        for (const auto& [count, is_ring] : {std::pair{1000, false}, {20000, true}}) {
            services_rig rig;
            const auto [one, other] = rig.connect("GW1", "GW2", "20");
            for (int i = 0; i < count; ++i)
                update(*one);
            EXPECT_EQ(one->is_over(), is_ring);
            EXPECT_EQ(other->is_over(), is_ring);
        }
}

// A branch dials 8 before the numbers of the head office. Only a transfer after a consultation
// undoes the map of the route, so the map of the blind transfer doesn't change the number.
TEST(relay_transfer, a_branch_sees_the_new_party_with_the_number_that_it_must_dial) {
    for (const auto& [asks_first, map] : {std::pair(false, "7->7"), {true, "7->17"}}) {
        relay_rig rig({"gateway GW1 - /addr 192.0.2.1",
                       "gateway GW2 - /addr 192.0.2.2 /cdpn-in 8-> /cgpn-out ->8",
                       lib_string("route RT0 /from GW1 GW2 /to GW1 %s", map)});
        const fake_call_ptr caller = rig.dial("GW2", "871"), user = rig.line("GW1").take_call();
        user->answer();
        if (asks_first) {
            const fake_call_ptr consultation = rig.dial("GW1", "72");
            rig.line("GW1").take_call()->answer();
            user->transfer_to(*consultation);
        } else {
            user->transfer_to("72");
            rig.line("GW1").take_call()->answer();
        }
        EXPECT_EQ(caller->last<fty_event_ct_complete>().redirection.number.digits(), "872");
    }
}

TEST(relay_transfer, a_new_party_keeps_the_type_of_its_number_if_no_map_applies) {
    services_rig rig;
    const auto [caller, user] = rig.connect("GW1", "GW2", "20");
    user->transfer_to("+30");
    rig.line("GW3").take_call()->answer();
    EXPECT_EQ(caller->last<fty_event_ct_complete>().redirection.number,
              party_number::from_text("+30"));
}

TEST(relay_transfer, a_party_that_answers_with_a_withheld_number_stays_unnamed) {
    services_rig rig;
    const fake_call_ptr first = rig.dial("GW1", "20"), secret = rig.line("GW2").take_call();
    secret->send(sig_event_conn{.cn = party_number::from_text("R20")});
    const auto [second, target] = rig.connect("GW1", "GW3", "30");
    first->transfer_to(*second);
    EXPECT_EQ(target->received(), "SIG_FACILITY(FTY_CT_COMPLETE)");
    EXPECT_EQ(target->last<fty_event_ct_complete>().redirection, fty_party());
    EXPECT_EQ(secret->last<fty_event_ct_complete>().redirection.number.digits(), "30");
}

TEST(relay_transfer, a_name_is_transferred_with_its_number) {
    services_rig rig;
    const auto [caller, user] = rig.connect("GW1", "GW2", "20");
    caller->send_facility(fty_event_ct_complete{
        .redirection = {party_number::from_text("10"), ucs2_text::from_utf8("Anna")}});
    const auto [consultation, target] = rig.connect("GW2", "GW3", "30");
    user->transfer_to(*consultation);
    EXPECT_EQ(target->last<fty_event_ct_complete>().redirection.name.utf8(), "Anna");
    EXPECT_FALSE(caller->last<fty_event_ct_complete>().redirection.name);
}

TEST(relay_transfer, a_withheld_party_that_another_system_connects_is_not_named) {
    services_rig rig("i");
    const fty_party secret(party_number::from_text("R77"), ucs2_text::from_utf8("Secret"));
    const fake_call_ptr caller = rig.dial("GW1", "20"), callee = rig.line("GW2").take_call();
    callee->send_facility(fty_event_diverting_leg1{.nominated = secret});
    EXPECT_EQ(caller->last<fty_event_diverting_leg1>().nominated, fty_party());
    callee->answer();
    callee->send_facility(
        fty_event_ct_complete{.redirection = secret, .redirection_info = secret.name});
    const auto& complete = caller->last<fty_event_ct_complete>();
    EXPECT_EQ(complete.redirection, fty_party());
    EXPECT_FALSE(complete.redirection_info);

    callee->send_facility(fty_event_ct_complete{});
    rig.relay.recorded();
    callee->hang_up();
    EXPECT_LACKS(rig.relay.recorded(), "&dst_cdpn=");
}

TEST(relay_transfer, an_identity_in_use_is_not_given_to_another_call) {
    services_rig rig;
    const auto [first, party] = rig.connect("GW1", "GW2", "20");
    const auto [second, other] = rig.connect("GW1", "GW3", "30");
    const uint32_t taken = first->identity();
    for (int i = 0; i < 10000; ++i) {
        ASSERT_NE(second->identity(), taken);
        std::ignore = second->received();
    }
}

TEST(relay_transfer, the_relay_calls_the_target_and_releases_the_user_when_it_rings) {
    services_rig rig;
    const auto [user, transferred] = rig.connect("GW1", "GW2", "20");
    std::ignore = recorded_events(rig);
    user->send_facility(fty_event_remote_hold{});
    user->transfer_to("30");
    user->transfer_to("30"); // the user presses the key again, because nothing seems to happen
    EXPECT_EQ(transferred->received(),
              "SIG_FACILITY(FTY_REMOTE_HOLD) SIG_FACILITY(FTY_REMOTE_RETRIEVE)");
    const fake_call_ptr target = rig.line("GW3").take_call();
    ASSERT_TRUE(target);
    EXPECT_EQ(target->received(), "SIG_SETUP(FTY_CT_SETUP)");
    EXPECT_EQ(target->setup().cgpn.digits(), "20");
    EXPECT_FALSE(user->is_over());
    target->alert();
    EXPECT_EQ(user->received(), "SIG_REL(FTY_CT_INITIATE_RESULT)");
    EXPECT_EQ(transferred->last<fty_event_ct_complete>().redirection.number.digits(), "30");
    EXPECT_TRUE(transferred->reconnected_with(*target));
    target->answer();
    target->hang_up();
    EXPECT_EQ(recorded_events(rig), "A:Rel B:Connect B:Rel A:Rel ");
}

// Then a PBX can refuse people outside who want to transfer its users to a number that it bars.
TEST(relay_transfer, a_blind_transfer_can_be_left_to_the_other_leg) {
    relay_rig rig({"gateway GW1 - /addr 192.0.2.1", "gateway GW2 - /addr 192.0.2.2",
                   "route RT0 /from GW1 /to GW2 ->", "route RT1 /from GW2 /to GW1 ->"},
                  "/no-blind-xfer");
    const fake_call_ptr caller = rig.dial("GW1", "20"), user = rig.line("GW2").take_call();
    user->answer();
    caller->transfer_to("30");
    EXPECT_EQ(user->last<fty_event_ct_initiate>().rerouting.digits(), "30");
    EXPECT_FALSE(rig.line("GW1").take_call());
    EXPECT_FALSE(caller->is_over());
}

// If the transfer has an identity, the device that joins the calls notifies the party of the
// target. But only the relay can end a hold of the party.
TEST(relay_transfer, the_party_is_notified_of_the_target) {
    constexpr uint32_t none = 0, known_elsewhere = 0x30303032;
    const struct {
        bool held;
        uint32_t identity;
        bool is_notified;
    } cases[] = {{false, none, true},
                 {true, none, true},
                 {false, known_elsewhere, false},
                 {true, known_elsewhere, true}};
    for (const auto& each : cases) {
        services_rig rig;
        const auto [user, party] = rig.connect("GW1", "GW2", "20");
        if (each.held)
            user->send_facility(fty_event_hold_notify{});
        user->send_facility(fty_event_ct_initiate{each.identity, party_number::from_text("30")});
        const fake_call_ptr target = rig.line("GW3").take_call();
        target->answer();
        EXPECT_EQ(str::contains(party->received(), "FTY_CT_COMPLETE"), each.is_notified)
            << each.held << each.identity;
        target->send_facility(
            fty_event_ct_initiate{known_elsewhere + 1, party_number::from_text("10")});
        rig.line("GW1").take_call()->answer();
        // The party's hold has already ended, so its end isn't signalled again.
        EXPECT_LACKS(party->received(), "FTY_CT_COMPLETE");
    }
}

TEST(relay_transfer, the_target_learns_the_number_of_the_user_unless_it_is_withheld) {
    const struct { const char *number, *sent; } cases[] = {{"10", "10"}, {"R10", ""}};
    for (const auto& [number, sent] : cases) {
        services_rig rig;
        sig_event_setup setup = started_relay::setup_to("20");
        setup.cgpn = party_number::from_text(number);
        const fake_call_ptr user = rig.line("GW1").offer(std::move(setup));
        rig.line("GW2").take_call()->answer();
        user->transfer_to("30");
        EXPECT_EQ(rig.line("GW3").take_call()->last<fty_event_ct_setup>().transferring.digits(),
                  sent);
    }
}

TEST(relay_transfer, a_party_transferred_twice_is_still_identified) {
    services_rig rig;
    const auto [user, transferred] = rig.connect("GW1", "GW2", "20");
    user->transfer_to("30");
    const fake_call_ptr target = rig.line("GW3").take_call();
    target->answer();
    target->transfer_to("10");
    EXPECT_EQ(rig.line("GW1").take_call()->setup().cgpn.digits(), "20");
}

TEST(relay_transfer, the_user_is_notified_of_a_failure) {
    const struct {
        const char* target;
        uint8_t cause;
    } cases[] = {{"30", cause_user_busy}, {"99", cause_unallocated_number}};
    for (const auto& each : cases) {
        services_rig rig;
        const auto [user, transferred] = rig.connect("GW1", "GW2", "20");
        user->transfer_to(each.target);
        if (const fake_call_ptr target = rig.line("GW3").take_call())
            target->hang_up(each.cause);
        EXPECT_EQ(user->cause(), each.cause);
        // Error 1006 of H.450.2, plus 1.
        EXPECT_EQ(user->last<fty_event_ct_initiate_result>().error, 1007);
        EXPECT_EQ(user->last<fty_event_ct_initiate_result>().cause, each.cause);
    }
}

TEST(relay_transfer, the_next_line_is_used_if_the_first_is_full) {
    relay_rig rig({"gateway GW1 - /addr 192.0.2.1", "gateway GW2 - /addr 192.0.2.2",
                   "gateway GW3 - /addr 192.0.2.3",
                   "route RT0 /from GW1 GW2 /to GW2 -> /to GW3 ->"});
    const fake_call_ptr user = rig.dial("GW1", "20"), party = rig.line("GW2").take_call();
    party->answer();
    user->transfer_to("30");
    rig.line("GW2").take_call()->hang_up(cause_no_circuit);
    const fake_call_ptr target = rig.line("GW3").take_call();
    ASSERT_TRUE(target);
    target->answer();
    EXPECT_TRUE(party->reconnected_with(*target));
}

TEST(relay_transfer, if_the_port_is_full_an_identity_finds_the_target) {
    services_rig rig;
    const auto [first, transferred] = rig.connect("GW1", "GW2", "20");
    const auto [second, target] = rig.connect("GW3", "GW2", "21");
    rig.port->full = true;
    first->transfer_to(*second, "40");
    EXPECT_TRUE(first->is_over() && second->is_over());
    EXPECT_TRUE(transferred->reconnected_with(*target));
}

TEST(relay_transfer, an_isdn_phone_joins_only_its_own_calls) {
    // The second party may be at a gateway or at the same port.
    for (const auto& [line, number] : {std::pair{"GW3", "31"}, {"BRI1", "40"}}) {
        services_rig rig("i");
        rig.connect("BRI1", "GW3", "30"); // a call of another phone, which must continue
        const auto [held, first, active, second] = rig.hold_and_connect(line, number);
        held->send_facility(fty_event_q950_ect_execute{});
        EXPECT_TRUE(first->reconnected_with(*second)) << line;
        EXPECT_EQ(first->received(),
                  "SIG_FACILITY(FTY_REMOTE_HOLD) "
                  "SIG_FACILITY(FTY_REMOTE_RETRIEVE) SIG_FACILITY(FTY_CT_COMPLETE)");
    }
}

TEST(relay_transfer, an_identity_lets_one_new_call_replace_a_leg) {
    services_rig rig;
    const auto [replaced, far_end] = rig.connect("GW1", "GW2", "20");
    const fty_event_ct_setup replaces{replaced->identity()};
    const fake_call_ptr taker = rig.dial("GW3", "0", replaces);
    EXPECT_EQ(taker->received(), "SIG_CONN(FTY_CT_SETUP_RESULT) SIG_FACILITY(FTY_CT_COMPLETE) "
                                 "SIG_CALL_PROC");
    EXPECT_TRUE(taker->reconnected_with(*far_end));
    EXPECT_FALSE(replaced->is_over());
    EXPECT_TRUE(rig.dial("GW3", "0", replaces)->is_over());
    taker->send(sig_event_conn_ack{});
    EXPECT_TRUE(replaced->closed());
    EXPECT_FALSE(far_end->is_over());
}

// Anna connects Ben with Cleo, whose phone still rings. Ben connects Cleo with Dora.
TEST(relay_transfer, a_phone_that_never_answers_has_no_conversation_in_the_records) {
    services_rig rig;
    kernel::set_date(1'000'000'000);
    const auto [anna, ben] = rig.connect("GW1", "GW2", "20");
    const fake_call_ptr anna_too = rig.dial("GW1", "30"), cleo = rig.line("GW3").take_call();
    anna_too->transfer_to(*anna);
    const auto [ben_too, dora] = rig.connect("GW2", "GW1", "10");
    ben->transfer_to(*ben_too);
    rig.relay.recorded();
    cleo->hang_up();
    EXPECT_LACKS(rig.relay.recorded(), "&connect_time=");
}

TEST(relay_transfer, an_isdn_phone_may_transfer_a_party_that_replaced_another) {
    services_rig rig("i");
    const auto [phone, replaced] = rig.connect("BRI1", "GW2", "20");
    const fake_call_ptr taker = rig.dial("GW3", "0", fty_event_ct_setup{replaced->identity()});
    const auto [active, target] = rig.connect("BRI1", "GW1", "10");
    phone->send(sig_event_hold{});
    phone->send_facility(fty_event_q950_ect_execute{});
    EXPECT_TRUE(taker->reconnected_with(*target));
}

TEST(relay_transfer, a_replaced_leg_is_released_even_if_the_new_party_is_transferred) {
    services_rig rig;
    const auto [replaced, far_end] = rig.connect("GW1", "GW2", "20");
    const fake_call_ptr taker = rig.dial("GW3", "0", fty_event_ct_setup{replaced->identity()});
    far_end->transfer_to("30");
    taker->send(sig_event_conn_ack{});
    EXPECT_TRUE(replaced->closed());
}

TEST(relay_transfer, a_user_who_transfers_a_party_to_the_music_is_released_immediately) {
    services_rig rig("", "/moh");
    const auto [party, user] = rig.connect("BRI1", "GW2", "20");
    user->transfer_to("40");
    EXPECT_TRUE(rig.port->take_call());
    EXPECT_TRUE(user->closed());
    EXPECT_FALSE(party->is_over());
}

TEST(relay_transfer, a_party_held_at_a_port_hears_only_the_target) {
    services_rig rig;
    const auto [user, held] = rig.connect("GW1", "BRI1", "40");
    user->send_facility(fty_event_remote_hold{});
    EXPECT_TRUE(held->media().received().ends_with("PH-TONE-ON"));
    const fake_call_ptr target = rig.dial("GW3", "0", fty_event_ct_setup{user->identity()});
    EXPECT_TRUE(target->reconnected_with(*held));
    EXPECT_HAS(held->media().received(), "PH-TONE-OFF");
}

TEST(relay_transfer, an_isdn_phone_joins_its_two_calls_by_hanging_up) {
    for (const bool leaves_held_call_first : {false, true}) {
        services_rig rig;
        auto [held, first, active, second] = rig.hold_and_connect("GW3", "30");
        if (leaves_held_call_first)
            std::swap(held, active);
        for (const fake_call_ptr& leg : {active, held}) {
            leg->slow = true;
            leg->send(sig_event_disc{.cause = cause_ie::of(cause_normal)});
        }
        for (const fake_call_ptr& leg : {active, held})
            leg->send(sig_event_rel{.transfer = true});
        EXPECT_FALSE(first->is_over() || second->is_over());
        EXPECT_TRUE(first->reconnected_with(*second));
        EXPECT_TRUE(mem_client_count_is("relay_entity", 1));
    }
}

TEST(relay_transfer, digits_after_the_number_wait_for_the_answer_of_the_transfer_target) {
    services_rig rig;
    const auto [held, first] = rig.connect("BRI1", "GW2", "20");
    sig_event_setup setup = rig.relay.setup_to("40");
    setup.cdpn.append(",7");
    const fake_call_ptr active = rig.port->offer(std::move(setup)), target = rig.port->take_call();
    target->send(sig_event_alert{});
    held->send(sig_event_hold{});
    for (const fake_call_ptr& leg : {held, active})
        leg->send(sig_event_cei{.reference = 7});
    for (const fake_call_ptr& leg : {active, held})
        leg->send(sig_event_rel{.transfer = true});
    const auto received_digit = [&target = *target] {
        run_for(6 * ticks_per_second);
        return str::contains(target.media().received(), "PH-DTMF");
    };
    EXPECT_FALSE(received_digit());
    target->answer();
    EXPECT_TRUE(received_digit());
}

TEST(relay_transfer, phones_at_two_interfaces_may_have_the_same_reference) {
    services_rig rig;
    const auto [held, first] = rig.connect("BRI1", "GW2", "20");
    const auto [other_users_leg, second] = rig.connect("GW1", "GW3", "30");
    held->send(sig_event_hold{});
    for (const fake_call_ptr& leg : {held, other_users_leg})
        leg->send(sig_event_cei{.reference = 7});
    other_users_leg->send(sig_event_rel{.transfer = true});
    EXPECT_TRUE(second->closed());
}

TEST(relay_transfer, a_party_waiting_for_a_held_one_is_released_when_that_leaves_or_stays_held) {
    for (const bool leaves : {true, false}) {
        services_rig rig;
        const auto [held, first, active, second] = rig.hold_and_connect("GW3", "30");
        for (const auto& [left, taken] : {std::pair(active, held), {held, active}}) {
            left->send(sig_event_hold{}); // the user toggles between the two
            taken->send(sig_event_retrieve{});
        }
        active->slow = true;
        active->send(sig_event_rel{.transfer = true});
        EXPECT_FALSE(second->is_over());
        leaves ? first->hang_up() : run_for(6 * ticks_per_second);
        EXPECT_TRUE(second->closed());
        EXPECT_EQ(held->is_over(), leaves);
    }
}

TEST(relay_transfer, an_isdn_user_who_has_asked_two_colleagues_transfers_to_the_second) {
    services_rig rig;
    const auto [held, caller, active, mailbox] = rig.hold_and_connect("GW3", "30");
    active->send(sig_event_rel{.transfer = true});
    run_for(6 * ticks_per_second);
    const auto [again, colleague] = rig.connect("BRI1", "GW1", "10");
    again->send(sig_event_cei{.reference = 7});
    for (const fake_call_ptr& leg : {again, held})
        leg->send(sig_event_rel{.transfer = true});
    EXPECT_TRUE(caller->reconnected_with(*colleague));
}

TEST(relay_transfer, a_phone_may_hang_up_one_call_before_it_requests_the_transfer) {
    services_rig rig("i");
    const auto [held, first, active, second] = rig.hold_and_connect("GW3", "30");
    active->send(sig_event_rel{.transfer = true});
    held->send_facility(fty_event_q950_ect_execute{});
    EXPECT_TRUE(first->reconnected_with(*second));
    EXPECT_TRUE(held->closed());
}

TEST(relay_transfer, the_relay_connects_two_parties_whose_gateway_refuses_to) {
    services_rig rig;
    const auto [held, first, active, second] = rig.hold_and_connect("GW2", "21");
    for (const fake_call_ptr& leg : {active, held}) {
        leg->slow = true;
        leg->send(sig_event_rel{.transfer = true});
    }
    second->send_facility(fty_event_ct_identify_result{.id = 1});
    EXPECT_EQ(first->last<fty_event_ct_initiate>().id, 1u);
    first->send_facility(fty_event_ct_initiate_result{.error = 1});
    EXPECT_TRUE(first->reconnected_with(*second));
    first->hang_up();
    EXPECT_TRUE(second->closed());
}

// A gateway that has connected both parties releases one leg after the other. So a party mustn't be
// released as soon as the other has left.
TEST(relay_transfer, if_the_gateway_never_joins_them_both_parties_are_released) {
    for (const bool held_one_leaves : {true, false}) {
        services_rig rig;
        const auto [held, first, active, second] = rig.hold_and_connect("GW2", "21");
        for (const fake_call_ptr& leg : {active, held})
            leg->send(sig_event_rel{.transfer = true});
        EXPECT_FALSE(first->is_over() || second->is_over());
        (held_one_leaves ? first : second)->hang_up();
        const fake_call_ptr& party = held_one_leaves ? second : first;
        EXPECT_FALSE(party->is_over());
        run_for(6 * ticks_per_second);
        EXPECT_TRUE(party->closed());
    }
}

TEST(relay_transfer, the_relay_connects_two_parties_whose_gateway_does_not_answer) {
    enum : uint8_t { asks, leaves_active_call_first, leaves_held_call_first };
    for (const uint8_t phone : {asks, leaves_active_call_first, leaves_held_call_first}) {
        services_rig rig("i");
        auto [held, first, active, second] = rig.hold_and_connect("GW2", "21");
        if (phone == asks)
            held->send_facility(fty_event_q950_ect_execute{});
        if (phone == leaves_held_call_first)
            std::swap(held, active);
        for (const fake_call_ptr& leg : {active, held})
            leg->send(sig_event_rel{.transfer = phone != asks});
        first->send_facility(fty_event_ct_identify{}); // this party has no other call
        run_for(6 * ticks_per_second);
        EXPECT_TRUE(first->reconnected_with(*second));
        second->hang_up();
        EXPECT_TRUE(first->closed());
    }
}

TEST(relay_transfer, if_a_party_leaves_while_the_gateway_is_asked_the_user_keeps_the_other) {
    for (const bool held_one_leaves : {true, false}) {
        for (const bool hears_busy_tone : {true, false}) {
            services_rig rig("i");
            rig.port->is_analogue = hears_busy_tone;
            const auto [held, first, active, second] = rig.hold_and_connect("GW2", "21");
            held->send_facility(fty_event_q950_ect_execute{});
            (held_one_leaves ? first : second)->hang_up();
            if (!held_one_leaves)
                held->send(sig_event_retrieve{});
            run_for(6 * ticks_per_second);
            const fake_call_ptr& user = held_one_leaves ? active : held;
            const fake_call_ptr& party = held_one_leaves ? second : first;
            EXPECT_FALSE(user->is_over() || party->is_over());
            user->hang_up();
            EXPECT_TRUE(party->closed());
        }
    }
}

TEST(relay_transfer, after_a_failed_transfer_the_other_call_may_be_held_again) {
    services_rig rig("i");
    const auto [held, first, active, second] = rig.hold_and_connect("GW2", "21");
    held->send_facility(fty_event_q950_ect_execute{});
    held->hang_up();
    first->hang_up();
    active->send(sig_event_hold{});
    const auto [third, other] = rig.connect("BRI1", "GW3", "30");
    third->send(sig_event_cei{.reference = 7});
    third->send(sig_event_hold{});
    third->send(sig_event_retrieve{});
    EXPECT_FALSE(second->is_over());
}

TEST(relay_transfer, a_party_is_released_if_the_other_leaves_before_the_user) {
    services_rig rig("i");
    const auto [held, first, active, second] = rig.hold_and_connect("GW2", "21");
    held->send_facility(fty_event_q950_ect_execute{});
    held->send(sig_event_rel{});
    EXPECT_FALSE(first->is_over());
    second->hang_up();
    EXPECT_FALSE(first->is_over());
    run_for(6 * ticks_per_second);
    EXPECT_TRUE(first->closed());
}

TEST(relay_transfer, a_user_may_transfer_again_while_a_gateway_connects_the_first_parties) {
    services_rig rig;
    for (int round = 0; round < 2; ++round) {
        const auto [held, first, active, second] = rig.hold_and_connect("GW2", "21");
        for (const fake_call_ptr& leg : {active, held})
            leg->send(sig_event_rel{.transfer = true});
        second->send_facility(fty_event_ct_identify_result{.id = 1});
        EXPECT_EQ(first->last<fty_event_ct_initiate>().id, 1u) << round;
    }
}

TEST(relay_transfer, a_party_that_hears_the_busy_tone_is_not_transferred) {
    for (const bool leaves_held_call_first : {true, false}) {
        services_rig rig;
        rig.line("GW2").is_analogue = rig.line("GW3").is_analogue = true;
        auto [left, first, last, second] = rig.hold_and_connect("GW3", "30");
        if (!leaves_held_call_first) {
            std::swap(left, last);
            std::swap(first, second);
        }
        left->send(sig_event_rel{});
        EXPECT_HAS(first->received(), "SIG_DISC");
        last->send(sig_event_rel{.transfer = true});
        EXPECT_HAS(second->received(), "SIG_DISC");
    }
}

TEST(relay_transfer, a_transferred_party_may_transfer_too) {
    services_rig rig;
    const auto [phone, user] = rig.connect("BRI1", "GW2", "20");
    phone->send(sig_event_cei{.reference = 7});
    user->transfer_to("30");
    const fake_call_ptr first = rig.line("GW3").take_call();
    first->answer();
    const auto [consultation, second] = rig.connect("BRI1", "GW1", "10");
    phone->send(sig_event_hold{});
    consultation->send(sig_event_cei{.reference = 7});
    for (const fake_call_ptr& leg : {consultation, phone})
        leg->send(sig_event_rel{.transfer = true});
    EXPECT_TRUE(first->reconnected_with(*second));
}

TEST(relay_transfer, a_user_who_has_transferred_a_call_is_released_when_its_party_transfers_again) {
    services_rig rig;
    const auto [user, party] = rig.connect("GW1", "GW2", "20");
    user->transfer_to("30");
    EXPECT_FALSE(user->is_over());
    party->identity();
    EXPECT_TRUE(user->closed());
}

TEST(relay_transfer, isdn_names_the_other_call_by_its_link) {
    services_rig rig("i");
    const auto [held, first] = rig.connect("BRI1", "GW2", "20");
    held->send_facility(fty_event_q950_ect_linkid_request{});
    const uint32_t link = held->last<fty_event_q950_ect_linkid_request_result>().link_id;
    const auto [second, active] = rig.connect("GW1", "BRI1", "40");
    active->send_facility(fty_event_q950_ect_explicit_ectexecute{link + 1});
    EXPECT_FALSE(first->reconnected_with(*second));
    active->send_facility(fty_event_q950_ect_explicit_ectexecute{link});
    EXPECT_TRUE(first->reconnected_with(*second));
    held->hang_up();
    EXPECT_TRUE(active->closed());
    EXPECT_FALSE(first->is_over());
    first->hang_up();
    EXPECT_TRUE(second->closed());
}

TEST(relay_transfer, two_calls_joined_by_a_pbx_are_connected_directly) {
    services_rig rig("i");
    const auto [caller, user] = rig.connect("BRI1", "GW2", "20");
    const auto [consultation, target] = rig.connect("GW2", "BRI1", "40");
    user->send_facility(fty_event_ct_complete{.end_designation = 1});
    consultation->send_facility(fty_event_qsig_pr_propose(user->last<fty_event_qsig_pr_propose>()));
    EXPECT_TRUE(caller->reconnected_with(*target));
    user->hang_up();
    consultation->hang_up();
    EXPECT_FALSE(caller->is_over() || target->is_over());
    target->hang_up();
    EXPECT_TRUE(caller->closed());
}

} // namespace
} // namespace tarv_os

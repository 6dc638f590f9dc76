// Calls through the relay, on a stack that the test plays.
#include "common/os/kernel.h"
#include "common/voip/ph_event.h"
#include "test/unit/expect_has.h"
#include "test/unit/rig/disorder.h"
#include "test/unit/rig/relay_rig.h"

#include <gtest/gtest.h>

namespace tarv_os {
namespace {

std::vector<std::string> three_gateways_and(std::vector<std::string> lines) {
    lines.insert(lines.begin(), {"gateway GW1 - /addr 192.0.2.1", "gateway GW2 - /addr 192.0.2.2",
                                 "gateway GW3 - /addr 192.0.2.3"});
    return lines;
}

// Returns the result of a call from GW1: "GW2 10->4930", a cause, or "waits" for more digits.
std::string outcome_of_call(relay_rig& rig, sig_event_setup setup) {
    const fake_call_ptr in = rig.line("GW1").offer(std::move(setup));
    for (const char* interface : {"GW2", "GW3"}) {
        const fake_call_ptr out = rig.line(interface).take_call();
        if (!out)
            continue;
        const sig_event_setup& sent = out->setup();
        return lib_string("%s %s->%s%s", interface, sent.cgpn.digits(), sent.cdpn.digits(),
                          sent.dest_email.utf8());
    }
    if (!in)
        return lib_string("refused %u", rig.line("GW1").refusal.value());
    return in->is_over() ? lib_string("cause %u", in->last<sig_event_disc>().cause.value())
                         : "waits";
}

TEST(relay_routes, maps_select_the_destination_and_rewrite_the_numbers) {
    enum : bool { overlap, complete };
    const struct {
        const char* route;
        const char* dialled;
        const char* outcome;
        bool is_complete = complete;
    } cases[] = {
        {"/to GW2 0->49", "030", "GW2 10->4930"},
        {"/to GW2 0.->", "030123", "GW2 10->30123"},
        {"/to GW2 0..!->", "030123", "GW2 10->30"},
        {"/to GW2 9?\?->0?", "9123", "GW2 10->013"},
        {"/to GW2 123->1 /to GW3 1->7", "12", "waits", overlap},
        {"/to GW2 123->1 /to GW3 1->7", "12", "GW3 10->72"},
        {"/to MAP 00->9 /to GW2 0->1 /to GW3 9->", "0049", "GW3 10->49"},
        {"/to GW2 ->,,,,GW2,b", "123", "waits", overlap},
        {"/to GW2 ->,,,,GW2,b", "123#", "GW2 10->123", overlap},
        {"/to GW2 ->,,,,GW2,bh", "123#", "GW2 10->123#", overlap},
        {"/to GW2 ->,,,,GW2,x /to GW3 ->", "5", "GW3 10->5"},
        {"/to GW7 -> /to GW3 ->", "5", "GW3 10->5"},
        {"/to GW2 ->,,1->991", "5", "GW2 9910->5"},
        {"/to GW2 ->,,2->,,GW2,v /to GW3 ->", "5", "GW3 10->5"},
        {"/to GW2 ->:x%C2%B0%C2%B0", "4711", "GW2 10->x4711"},
        {"/to DISC,17 9-> /to GW2 ->", "90", "cause 17"},
        {"/to DISC,17 118-> /to GW2 ->", "11", "waits", overlap},
        {"/to DISC,17 118-> /to MAP 112->9 /to GW2 ->", "11", "GW2 10->11"},
        {"/to GW2 1->", "2", "cause 1"},
    };
    for (const auto& each : cases) {
        relay_rig rig(three_gateways_and(
            {"route RT0 /from GW2 /to GW3 ->", lib_string("route RT1 /from GW1 %s", each.route)}));
        sig_event_setup setup = rig.setup_to(each.dialled);
        setup.sending_complete = each.is_complete;
        EXPECT_EQ(outcome_of_call(rig, std::move(setup)), each.outcome) << each.route;
    }
}

TEST(relay_routes, a_calling_number_gets_the_prefix_of_its_type_and_a_map_may_withhold_it) {
    relay_rig rig({"gateway GW1 - /addr 192.0.2.1 /cgpn-in i->00 n->0",
                   "gateway GW2 - /addr 192.0.2.2", "route RT0 /from GW1 /to GW2 1-> 2->,,->R"});
    for (const auto& [octet3, shown] : {std::pair(0x90, "00555"), {0xa0, "0555"}, {0x80, "555"}}) {
        for (const bool is_hidden : {false, true}) {
            sig_event_setup setup = rig.setup_to(is_hidden ? "2" : "1");
            setup.cgpn = party_number(static_cast<uint8_t>(octet3), "555");
            rig.line("GW1").offer(std::move(setup));
            const party_number caller = rig.line("GW2").take_call()->setup().cgpn;
            EXPECT_EQ(caller.digits(), shown);
            EXPECT_EQ(caller.is_restricted(), is_hidden);
        }
    }
}

TEST(relay_routes, a_full_counter_passes_the_call_to_the_next_route_also_after_an_update) {
    for (const char* emergency : {"", "p"}) {
        const auto lines = three_gateways_and({lib_string(
            "route RT0 /from GW1 /to GW2 ->,,,,GW2,%s,trunk,1 /to GW3 ->,,,,GW3,,spare,1",
            emergency)});
        relay_rig rig(lines);
        const fake_call_ptr first = rig.dial("GW1", "1");
        rig.line("GW2").take_call()->answer();
        rig.update(lines);
        EXPECT_EQ(outcome_of_call(rig, rig.setup_to("2")), "GW3 10->2");
        EXPECT_EQ(outcome_of_call(rig, rig.setup_to("3")), "cause 44");
        first->hang_up();
        EXPECT_EQ(outcome_of_call(rig, rig.setup_to("4")), "GW2 10->4");
    }
}

TEST(relay_routes, a_caller_who_hears_the_busy_tone_keeps_no_line_occupied) {
    const auto lines = three_gateways_and({"route RT0 /from GW1 /to GW2 ->,,,,GW2,,trunk,1"});
    relay_rig rig(lines);
    rig.line("GW1").is_analogue = true;
    const fake_call_ptr caller = rig.dial("GW1", "1");
    rig.line("GW2").take_call()->hang_up(cause_user_busy);
    EXPECT_FALSE(caller->is_over());
    rig.update(lines);
    EXPECT_EQ(outcome_of_call(rig, rig.setup_to("2")), "GW2 10->2");
}

TEST(relay_routes, a_counter_counts_its_party_also_after_a_transfer) {
    for (const bool consults : {true, false}) {
        relay_rig rig(three_gateways_and(
            {"route RT0 /from GW1 GW2 /to GW2 2->,,,,GW2,,trunk,1 /to GW3 3->"}));
        const fake_call_ptr user = rig.dial("GW1", "2"), party = rig.line("GW2").take_call();
        party->answer();
        if (consults) {
            const fake_call_ptr consultation = rig.dial("GW1", "3");
            rig.line("GW3").take_call()->answer();
            user->transfer_to(*consultation, "3");
        } else {
            user->transfer_to("3");
        }
        EXPECT_EQ(rig.command("counts"), "trunk 1\r\n");
        party->hang_up();
        EXPECT_EQ(rig.command("counts"), "trunk 0\r\n");
    }
}

TEST(relay_routes, a_phone_dialled_digit_by_digit_is_counted_once) {
    relay_rig rig({"gateway GW1 - /addr 192.0.2.1", "gateway GW2 - /type ep /alias 20",
                   "route RT0 /from GW1 /to GW2 ->,,,,GW2,,phones,1"});
    const context_t phone = rig.stack().admit("20");
    sig_event_setup setup = rig.setup_to("2");
    setup.sending_complete = false;
    const fake_call_ptr caller = rig.line("GW1").offer(std::move(setup));
    caller->send(sig_event_info{.cdpn = party_number::from_text("0")});
    EXPECT_TRUE(rig.line("GW2").take_call(phone));
    EXPECT_EQ(rig.command("counts"), "phones 1\r\n");
}

std::string without(std::string text, const char* from, const char* through) {
    for (size_t at; (at = text.find(from)) != text.npos;)
        text.erase(at, text.find(through, at + strlen(from)) + 1 - at);
    return text;
}

TEST(relay_call, digits_arrive_one_by_one_and_the_call_is_recorded) {
    relay_rig rig(three_gateways_and({"route RT0 /from GW1 /to GW2 00->9"}),
                  "/log /cdr-mode billing");
    sig_event_setup setup = rig.setup_to("0");
    setup.sending_complete = false;
    const fake_call_ptr in = rig.line("GW1").offer(std::move(setup));
    EXPECT_EQ(in->received(), "SIG_SETUP_ACK");
    EXPECT_FALSE(rig.line("GW2").take_call());
    in->send(sig_event_info{.cdpn = party_number::from_text("04")});
    const fake_call_ptr out = rig.line("GW2").take_call();
    ASSERT_TRUE(out);
    EXPECT_EQ(out->setup().cdpn.digits(), "94");
    EXPECT_EQ(first_port_of(out->setup().media), 4000);
    out->send(sig_event_setup_ack{});
    in->send(sig_event_info{.cdpn = party_number::from_text("9")});
    EXPECT_EQ(out->last<sig_event_info>().cdpn.digits(), "9");
    out->alert();
    out->answer();
    EXPECT_EQ(in->received(), "SIG_CALL_PROC SIG_ALERT SIG_CONN");
    out->hang_up();
    EXPECT_EQ(in->cause(), cause_normal);
    EXPECT_TRUE(in->closed() && out->closed());

    // Each log line begins with the number of the call, and each record contains the call's
    // identifier.
    EXPECT_EQ(
        without(rig.logged(), "CALL ", " "),
        "Alloc\n"
        "A:Call    ->                        / GW1::->*::\n"
        "B:Call    10->004                   / GW1:10:->GW2:94:\n"
        "B:Alert   10->0049                  / GW1:10:->GW2:949:\n"
        "B:Connect 10->0049                  / GW1:10:->GW2:949:\n"
        "B:Rel     10->0049                  / GW1:10:->GW2:949: Cause: Normal call clearing\n"
        "A:Rel     10->0049                  / GW1:10:->GW2:949: Cause: Normal call clearing\n"
        "Free\n");
    const auto record = [](const char* leg, const char* direction) {
        return lib_string("?event=%s:Rel&time=0&date=19700101-000000&dir=%s&src_if=GW1&dst_if=GW2"
                          "&src_cgpn=10&src_cdpn=0049&dst_cgpn=10&dst_cdpn=949&cause=02_80_90"
                          "&xcoder=-,0(0,0,0)&rcoder=-,0(0,0,0)&xstats=0+0+0+0+0&rstats=0+0+0+0+0"
                          "&srv_id=SERIAL\n",
                          leg, direction);
    };
    EXPECT_EQ(without(rig.recorded(), "ref=", "&"), record("B", "out") + record("A", "in"));
}

TEST(relay_call, a_number_ends_with_a_pause) {
    relay_rig rig(three_gateways_and({"route RT0 /from GW1 /to GW2 ->,,,,GW2,b"}));
    for (const std::string later : {"", "3"}) {
        sig_event_setup setup = rig.setup_to("12");
        setup.sending_complete = false;
        const fake_call_ptr in = rig.line("GW1").offer(std::move(setup));
        if (!later.empty()) {
            run_for(3 * ticks_per_second);
            in->send(sig_event_info{.cdpn = party_number::from_text(later)});
        }
        run_for(3 * ticks_per_second);
        EXPECT_FALSE(rig.line("GW2").take_call());
        run_for(ticks_per_second);
        const fake_call_ptr out = rig.line("GW2").take_call();
        ASSERT_TRUE(out);
        EXPECT_EQ(out->setup().cdpn.digits(), "12" + later);
    }
}

TEST(relay_call, digits_after_the_end_of_a_number_complete_no_barred_one) {
    relay_rig rig(three_gateways_and({"route RT0 /from GW1 /to DISC,52 0900-> /to GW2 0->,,,,,b"}));
    sig_event_setup setup = relay_rig::setup_to("09#");
    setup.sending_complete = false;
    const fake_call_ptr in = rig.line("GW1").offer(std::move(setup)),
                        out = rig.line("GW2").take_call();
    EXPECT_EQ(out->received(), "SIG_SETUP");
    for (const auto& [digit, sent] : {std::pair("0", "SIG_INFO"), {"0", ""}, {"1", ""}}) {
        in->send(sig_event_info{.cdpn = party_number::from_text(digit)});
        EXPECT_EQ(out->received(), sent);
    }
}

TEST(relay_call, a_call_that_has_filled_its_counter_gets_its_last_digit) {
    relay_rig rig(
        three_gateways_and({"route RT0 /from GW1 /to GW2 0->,,,,GW2,,trunk,1 /to DISC,34 ->"}));
    sig_event_setup setup = relay_rig::setup_to("0");
    setup.sending_complete = false;
    const fake_call_ptr in = rig.line("GW1").offer(std::move(setup)),
                        out = rig.line("GW2").take_call();
    in->send(sig_event_info{.cdpn = party_number::from_text("1"), .sending_complete = true});
    EXPECT_EQ(out->last<sig_event_info>().cdpn.digits(), "1");
}

TEST(relay_call, the_record_has_the_address_of_the_diverting_party) {
    relay_rig rig({"gateway GW1 - /addr 192.0.2.1 /cgpn-in ->0", "gateway GW2 - /addr 192.0.2.2",
                   "route RT0 /from GW1 /to GW2 ->,,->9"},
                  "/cdr-mode billing");
    const fty_party eva{party_number::from_text("71"), {}, "sip:eva@a.example"};
    rig.line("GW1")
        .offer(rig.setup_to("20", event_list(fty_event_diverting_leg2{.diverting = eva})))
        ->hang_up();
    EXPECT_HAS(rig.recorded(), "&src_dgpn=071&src_cdpn=20&div_url=sip:eva@a.example&");
    rig.dial("GW1", "20")->hang_up();
    EXPECT_LACKS(rig.recorded(), "_dgpn=") << "nobody has forwarded this call";
}

TEST(relay_call, a_bill_has_the_time_with_each_party_but_not_the_busy_tone) {
    relay_rig rig(three_gateways_and({"route RT0 /from GW1 /to GW2 ->"}), "/cdr-mode billing");
    rig.line("GW1").is_analogue = true;
    const auto wait_a_minute = [] { kernel::set_date(kernel::get_date() + 60); };
    kernel::set_date(1'000'000'000);
    const fake_call_ptr in = rig.dial("GW1", "20"), out = rig.line("GW2").take_call();
    out->answer();
    wait_a_minute();
    out->send_facility(fty_event_ct_complete{.redirection = {party_number::from_text("30")}});
    wait_a_minute();
    out->hang_up();
    wait_a_minute();
    in->hang_up();
    const std::string records = rig.recorded();
    for (const char* billed : {"&connect_time=1000000000&disc_time=1000000060&",
                               "&connect_time=1000000060&disc_time=1000000120&"})
        EXPECT_HAS(records, billed);
    EXPECT_LACKS(records, "&disc_time=1000000180&");
}

TEST(relay_call, an_analogue_caller_hears_the_state_of_the_call) {
    relay_rig rig(three_gateways_and({"route RT0 /from GW1 /to GW2 ->"}));
    rig.line("GW1").is_analogue = true;
    const fake_call_ptr in = rig.dial("GW1", "20"), out = rig.line("GW2").take_call();
    const auto hears = [&](tone expected) {
        return in->media().last<ph_event_tone_on>().cadence == country_tone(0, expected).cadence;
    };
    out->alert();
    EXPECT_TRUE(hears(tone::ringback));
    std::ignore = in->media().received();
    out->send(sig_event_progress{.in_band_info = true}); // an announcement
    EXPECT_EQ(in->media().received(), "PH-TONE-OFF");
    out->send(sig_event_disc{.cause = cause_ie::of(cause_normal)});
    EXPECT_TRUE(hears(tone::busy));
}

// If nobody answers, an ISDN network ends the call with its own busy tone or an announcement.
TEST(relay_call, the_ringing_tone_ends_when_the_network_says_why_nobody_answers) {
    relay_rig rig(three_gateways_and({"route RT0 /from GW1 /to GW2 ->"}));
    rig.line("GW1").is_analogue = true;
    const fake_call_ptr in = rig.dial("GW1", "20"), out = rig.line("GW2").take_call();
    out->alert();
    std::ignore = in->media().received();
    out->send(sig_event_disc{.cause = cause_ie::of(cause_no_answer), .in_band_info = true});
    EXPECT_EQ(in->media().received(), "PH-TONE-OFF");
}

TEST(relay_call, the_record_has_the_name_in_any_alphabet) {
    relay_rig rig(three_gateways_and({"route RT0 /from GW1 /to GW2 ->"}));
    for (const auto& [name, recorded] : {std::pair(u"J\u00fcrgen", "&src_name=J%FCrgen&"),
                                         {u"\u0141ucja", "&src_name=%C5%81ucja&"}}) {
        sig_event_setup setup = rig.setup_to("20");
        setup.source_email = ucs2_text(name);
        rig.line("GW1").offer(std::move(setup))->hang_up();
        const std::string records = rig.recorded();
        EXPECT_HAS(records, recorded);
    }
}

TEST(relay_call, is_listed_with_its_protocol_after_new_statistics) {
    relay_rig rig(three_gateways_and({"route RT0 /from GW1 /to GW2 ->"}));
    const fake_call_ptr in = rig.dial("GW1", "20");
    in->send(sig_event_media_info{.protocol = "H323", .mode = "LOCAL"});
    in->send(sig_event_media_info{.recv = {.coder = coder::g711a, .packet_loss = 2}});
    const std::string calls = rig.command("xml-calls");
    EXPECT_HAS(calls, R"(prot="H323" mode="LOCAL")");
}

TEST(relay_call, only_a_failure_leads_to_the_next_route) {
    const struct {
        uint8_t cause;
        const char* flags;
        bool tries_next;
        bool rings = false;
    } cases[] = {{34, "", true},  {34, "", false, true}, {17, "", false},
                 {16, "", false}, {1, "", true},         {1, "w", false}};
    for (const auto& each : cases) {
        SCOPED_TRACE(lib_string("%u %s", each.cause, each.flags));
        relay_rig rig(three_gateways_and(
            {lib_string("route RT0 /from GW1 /to GW2 ->,,,,GW2,%s /to GW3 ->7", each.flags)}));
        const fake_call_ptr in = rig.dial("GW1", "5"), out = rig.line("GW2").take_call();
        if (each.rings)
            out->alert();
        out->hang_up(each.cause);
        const fake_call_ptr next = rig.line("GW3").take_call();
        ASSERT_EQ(next != nullptr, each.tries_next);
        EXPECT_EQ(in->cause(), each.tries_next ? -1 : each.cause);
        if (next) {
            EXPECT_EQ(next->setup().cdpn.digits(), "75");
            EXPECT_TRUE(next->reconnected_with(*in));
        }
    }
}

// A conference server dials its members with one identifier.
TEST(relay_call, answered_calls_with_the_same_conference_identifier_are_no_circle) {
    relay_rig rig(three_gateways_and({"route RT0 /from GW1 /to GW2 ->"}));
    for (int number = 100; number < 200; ++number) {
        sig_event_setup setup = rig.setup_to(std::to_string(number));
        setup.conf_id = call_identifier();
        ASSERT_TRUE(rig.line("GW1").offer(std::move(setup))) << number;
        rig.line("GW2").take_call()->answer();
    }
}

TEST(relay_call, maps_for_longer_numbers_do_not_count_as_attempts) {
    relay_rig rig(three_gateways_and({"route RT0 /from GW1 /to GW2 12->,,,,GW2,m 1-> /to GW3 ->"}));
    rig.dial("GW1", "1");
    rig.line("GW2").take_call()->hang_up(cause_no_circuit);
    EXPECT_FALSE(rig.line("GW2").take_call());
    EXPECT_TRUE(rig.line("GW3").take_call());
}

TEST(relay_call, only_maps_up_to_the_selected_one_send_digits_after_the_answer) {
    relay_rig rig(
        three_gateways_and({"route RT0 /from GW1 /to MAP 1->1^7 /to GW2 -> /to MAP ->^9"}));
    rig.dial("GW1", "1");
    const fake_call_ptr out = rig.line("GW2").take_call();
    out->answer();
    run_for(3 * ticks_per_second);
    EXPECT_EQ(out->digits(), "7");
}

TEST(relay_call, a_disabled_port_neither_places_nor_gets_calls) {
    relay_surroundings surroundings;
    const auto port = start_module<fake_signaling>("test_fake_signaling", "TEL1");
    const started_relay relay({"gateway GW1 - /addr 192.0.2.1", "interface TEL1 - - - /disabled",
                               "route RT0 /from TEL1 /to GW1 ->",
                               "route RT1 /from GW1 /to TEL1 -> /to GW1 ->"},
                              {});
    EXPECT_FALSE(port->offer(relay.setup_to("5")));
    EXPECT_EQ(port->refusal.value(), cause_destination_out_of_order);
    relay.dial("GW1", "5");
    EXPECT_TRUE(relay.line("GW1").take_call());
}

TEST(relay_call, an_emergency_call_takes_the_channel_of_another) {
    // A transfer can make a called party the caller.
    for (const bool caller_speaks : {false, true}) {
        relay_rig rig(three_gateways_and(
            {"route RT0 /from GW1 /to GW2 1->1,,,,GW2,p,trunk,3 2->2,,,,GW2,,trunk,2"}));
        const fake_call_ptr earlier_emergency = rig.dial("GW1", "1"), other = rig.dial("GW1", "2"),
                            emergency = rig.dial("GW1", "1");
        for (int i = 0; i < 2; ++i)
            rig.line("GW2").take_call()->answer();
        rig.line("GW2").take_call()->hang_up(cause_no_circuit);
        EXPECT_TRUE(other->closed());
        EXPECT_FALSE(earlier_emergency->is_over());
        if (caller_speaks)
            emergency->send(sig_event_conn{});
        run_for(2 * ticks_per_second);
        EXPECT_TRUE(rig.line("GW2").take_call());
    }
}

TEST(relay_call, an_emergency_call_stays_on_its_only_line_if_a_release_takes_long) {
    relay_rig rig(three_gateways_and({"route RT0 /from GW1 /to GW2 1->1,,,,GW2,p 2->2"}));
    rig.dial("GW1", "2");
    const fake_call_ptr other = rig.line("GW2").take_call();
    other->answer();
    other->slow = true;
    rig.dial("GW1", "1");
    for (int seconds = 0; seconds < 2; ++seconds) {
        rig.line("GW2").take_call()->hang_up(cause_no_circuit);
        run_for(ticks_per_second);
    }
    other->finish_release();
    EXPECT_TRUE(rig.line("GW2").take_call());
}

TEST(relay_call, an_emergency_call_leaves_a_line_on_which_a_release_does_not_help) {
    for (const auto& [cause, released] :
         {std::pair(cause_unallocated_number, 0), {cause_channel_unavailable, 1}}) {
        relay_rig rig(three_gateways_and({"route RT0 /from GW1 /to GW2 1->1,,,,GW2,p 2->2 "
                                          "/to GW3 1->1,,,,GW3,p 3->3"}));
        std::vector<fake_call_ptr> others;
        for (int i = 0; i < 3; ++i) {
            rig.dial("GW1", "2");
            others.push_back(rig.line("GW2").take_call());
            others.back()->answer();
            others.back()->slow = true; // the line is dead, and doesn't confirm a release
        }
        rig.dial("GW1", "3");
        const fake_call_ptr at_next_line = rig.line("GW3").take_call();
        rig.dial("GW1", "1");
        for (int seconds = 0; seconds < 3; ++seconds) {
            if (const fake_call_ptr refused = rig.line("GW2").take_call())
                refused->hang_up(cause);
            run_for(ticks_per_second);
        }
        EXPECT_EQ(std::ranges::count_if(others, [](const auto& each) { return each->is_over(); }),
                  released);
        const fake_call_ptr emergency = rig.line("GW3").take_call();
        ASSERT_TRUE(emergency);
        emergency->hang_up(cause_no_circuit); // this line is only full
        EXPECT_TRUE(at_next_line->is_over());
    }
}

TEST(relay_call, a_call_survives_the_removal_of_its_interface) {
    relay_rig rig(three_gateways_and({"route RT0 /from GW1 /to GW3 ->"}));
    const fake_call_ptr in = rig.dial("GW1", "5"), out = rig.line("GW3").take_call();
    rig.update({"gateway GW1 - /addr 192.0.2.1"});
    out->answer();
    EXPECT_FALSE(in->is_over());
    EXPECT_TRUE(in->received().ends_with("SIG_CONN"));
    in->hang_up();
    EXPECT_TRUE(out->closed());
    EXPECT_TRUE(mem_client_count_is("relay_entity", 0));
}

TEST(relay_call, a_call_keeps_its_rights_when_an_update_moves_its_interface) {
    const std::vector<std::string> lines =
        three_gateways_and({"route RT0 /from GW1 /to GW2 2->", "route RT1 /from GW2 /to GW3 3->"});
    relay_rig rig(lines);
    const fake_call_ptr user = rig.dial("GW1", "2"), transferred = rig.line("GW2").take_call();
    transferred->answer();
    sig_event_setup setup = rig.setup_to("");
    setup.sending_complete = false;
    const fake_call_ptr dialling = rig.line("GW1").offer(std::move(setup));

    std::vector<std::string> more = lines;
    more.insert(more.begin(), "gateway GW0 - /addr 192.0.2.9");
    rig.update(more);
    dialling->send(sig_event_info{.cdpn = party_number::from_text("2")});
    EXPECT_TRUE(rig.line("GW2").take_call());
    user->transfer_to("3");
    EXPECT_TRUE(rig.line("GW3").take_call());
}

TEST(relay_interface, a_peer_without_an_address_is_listed_as_the_interface_itself) {
    relay_rig rig({"gateway GW1 - /addr 192.0.2.1 /alias 20"});
    const auto kind = [&] { return rig.command("regs").substr(0, 2); };
    EXPECT_EQ(kind(), "GK");
    rig.stack().protocol = voip_protocol::sip;
    rig.update({"gateway GW1 - /prot SIP /proxy proxy.example /alias 20"});
    EXPECT_EQ(kind(), "IF");
}

TEST(relay_registrar, an_alias_belongs_to_one_endpoint_with_the_password) {
    relay_rig rig({"gateway GW1 - /addr 192.0.2.1", "route RT0"});
    rig.vars.create("GW2", "AUTH", -1, "secret", vars_type::password);
    rig.update({"gateway GW1 - /addr 192.0.2.1", "gateway GW2 - /type ep /pwd * /alias 20:anna,21",
                "route RT0 /from GW1 /to GW2 ->"});
    fake_stack& stack = rig.stack();
    EXPECT_FALSE(stack.admit("20"));
    EXPECT_FALSE(stack.admit("22", {.authenticated = 1}));
    const context_t anna = stack.admit("anna", {.authenticated = 1});
    ASSERT_TRUE(anna);
    EXPECT_FALSE(stack.admit("20", {.authenticated = 1}));
    rig.dial("GW1", "20");
    EXPECT_TRUE(rig.line("GW2").take_call(anna));
    stack.unregister(anna);
    EXPECT_TRUE(stack.admit("20", {.authenticated = 1}));
}

TEST(relay_registrar, endpoints_register_only_from_the_network_of_their_interface) {
    relay_rig rig({"gateway GW1 - /type ep /addr 192.0.2.0 /mask 255.255.255.0 /alias 20"});
    const auto admits = [&](const char* addr) {
        return rig.stack().admit("20", {.addr = str::to_ip(addr).address}) != 0;
    };
    EXPECT_FALSE(admits("198.51.100.1"));
    EXPECT_FALSE(admits("2001:db8::ffff:192.0.2.1"));
    EXPECT_TRUE(admits("192.0.2.1"));
}

// Sends random events on all legs, and transfers calls and changes the configuration in between.
class relay_disorder : public chance {
public:
    using chance::chance;

    void step() {
        if (calls_.empty() || one_in(6))
            return place_call();
        if (one_in(40))
            return rig_.update(configuration(one_in(2)));
        if (fake_signaling& line = rig_.line(pick({"GW1", "GW2", "GW3"})); one_in(25)) {
            line.refuses_media = one_in(2);
            line.full = one_in(3);
            return;
        }
        if (one_in(15))
            return run_for(below(6 * ticks_per_second));
        const fake_call_ptr call = one_of(calls_);
        if (!call->closed())
            act(*call);
        take_calls();
    }
    void wind_up() {
        for (size_t i = 0; take_calls(), i < calls_.size(); ++i)
            calls_[i]->give_up_waiting();
        run_for(600 * ticks_per_second);
        EXPECT_EQ(started_relay::calls_with_one_party(), "");
        for (size_t ended = 0; take_calls(), ended < calls_.size(); ++ended) {
            calls_[ended]->slow = false;
            if (!calls_[ended]->closed())
                calls_[ended]->hang_up();
        }
        for (const fake_call_ptr& call : calls_)
            EXPECT_TRUE(call->closed());
        EXPECT_EQ(rig_.command("counts"), idle_counts_);
    }

private:
    static std::vector<std::string> configuration(bool with_acks) {
        return {lib_string("gateway GW1 - /addr 192.0.2.1 %s", with_acks ? "/setup-ack" : ""),
                "gateway GW2 - /addr 192.0.2.2", "gateway GW3 - /addr 192.0.2.3",
                "route RT0 /from GW1 GW2 GW3 /to GW2 2->2,,,,GW2,i,two,2 11->^1 /to DISC,17 9-> "
                "/to GW3 2->3,,,,GW3,p,three,1 3->3,,,,GW3,b /to GW1 1->1"};
    }
    party_number any_digits() {
        return party_number::from_text(pick({"1", "2", "3", "9", "#", "11"}));
    }
    event any_facility() {
        const uint32_t known = identities_.empty() ? 1 : one_of(identities_);
        switch (below(7)) {
        case 0:
            return fty_event_remote_hold{};
        case 1:
            return fty_event_remote_retrieve{};
        case 2:
            return fty_event_ct_identify{};
        case 3:
            return fty_event_ct_initiate{.id = known, .rerouting = any_digits()};
        case 4:
            return fty_event_ct_initiate{.rerouting = any_digits()};
        case 5:
            return fty_event_ct_setup{.id = known};
        default:
            return fty_event_diversion_callreroute{.called = {any_digits()}};
        }
    }
    void place_call() {
        sig_event_setup setup =
            rig_.setup_to("", one_in(4) ? event_list(any_facility()) : std::vector<event>());
        setup.cdpn = any_digits();
        setup.sending_complete = one_in(2);
        setup.reference = one_in(5); // 1 is an unknown endpoint
        if (const fake_call_ptr call =
                rig_.line(pick({"GW1", "GW2", "GW3"})).offer(std::move(setup)))
            calls_.push_back(call);
        take_calls();
    }
    void act(fake_call& call) {
        switch (below(11)) {
        case 0:
            return call.alert();
        case 1:
        case 2:
            return call.send(sig_event_conn{.media = app_media(channels_command::select)});
        case 3:
            return call.send(sig_event_info{.cdpn = any_digits()});
        case 4:
            return call.send(one_in(2) ? event(sig_event_setup_ack{}) : sig_event_call_proc{});
        case 5:
            return call.send(sig_event_disc{.cause = cause_ie::of(17), .in_band_info = one_in(2)});
        case 6:
            return call.hang_up(pick<uint8_t>({16, 17, 34}));
        case 7:
            call.slow = true;
            return;
        default:
            call.send_facility(any_facility());
        }
    }
    void take_calls() {
        serial_queue_run(); // removed interfaces are deleted here
        for (const auto& line : rig_.stack().signalings)
            while (const fake_call_ptr call = line->take_call())
                calls_.push_back(call);
        for (const fake_call_ptr& call : calls_)
            if (str::contains(call->received(), "FTY_CT_IDENTIFY_RESULT"))
                identities_.push_back(call->last<fty_event_ct_identify_result>().id);
    }

    relay_rig rig_{configuration(false), "/log /log-route"};
    const std::string idle_counts_ = rig_.command("counts");
    std::vector<fake_call_ptr> calls_;
    std::vector<uint32_t> identities_;
};

TEST(relay_disorder, no_call_remains_and_all_counters_return_to_zero) {
    play_at_random<relay_disorder>(200, 80, {"relay_entity"});
}

} // namespace
} // namespace tarv_os

// The table of feature codes, and a phone at a port of the relay that dials them.
#include "common/feature_codes/dtmffty_cfg.h"
#include "common/voip/ph_event.h"
#include "test/unit/expect_has.h"
#include "test/unit/rig/relay_rig.h"

#include <gtest/gtest.h>

namespace tarv_os {
namespace {

struct code_table final : dtmffty_cfg {
    serial& owner() override { return nobody; }
    event_recorder<> nobody;
};

TEST(feature_codes, the_first_code_that_could_match_gets_the_digits) {
    code_table codes;
    const char* const options[] = {"/cfb", "*9$(2)*$#", "/dnd", "!"};
    codes.configure(dtmffty_cfg::configured::again, options);
    const struct {
        const char* digits;
        std::optional<feature> which;
        bool incomplete = false;
        std::vector<std::string> parameters = {};
    } cases[] = {
        {"*21*0301#", feature::cfu, false, {"0301"}},
        {"*21*030", feature::cfu, true},
        {"*", feature::cfu, true},
        {"#21#", feature::cfu0},
        {"*912*5#", feature::cfb, false, {"12", "5"}},
        {"*165", feature::park, false, {"5"}},
        {"*42#", std::nullopt},
        {"*67*5#", std::nullopt},
        {"030", std::nullopt},
    };
    for (const auto& each : cases) {
        SCOPED_TRACE(each.digits);
        const auto match = codes.match(each.digits);
        ASSERT_EQ(match.has_value(), each.which.has_value());
        if (!match)
            continue;
        EXPECT_EQ(match->which, each.which);
        EXPECT_EQ(match->incomplete, each.incomplete);
        EXPECT_EQ(match->parameters, each.parameters);
    }
}

TEST(feature_codes, a_code_with_an_exclamation_mark_stays_off_until_the_feature_gets_another) {
    code_table codes;
    const char *const off[] = {"/cfu", "!", "/dnd", "."}, *const other[] = {"/cfu", "*1*$#"};
    const auto configure = [&](arguments options) {
        codes.configure(dtmffty_cfg::configured::again, options);
        return codes.code(feature::cfu) + " " + codes.code(feature::dnd);
    };
    EXPECT_EQ(configure(off), "! .");
    EXPECT_EQ(configure({}), "! *42#");
    EXPECT_EQ(configure(other), "*1*$# *42#");
}

// The port TEL1 registers at a PBX as 20, and has the hotline 40. Calls that the PBX doesn't take
// go to the port TEL2.
class phone_at_a_port : public relay_surroundings {
    const std::string map_;

public:
    explicit phone_at_a_port(const std::string& map_to_outside = "->") : map_(map_to_outside) {}

    void dial(const char* code) {
        const fake_call_ptr call = port->offer(relay.setup_to(code));
        ASSERT_TRUE(call);
        // The network doesn't get the digits of a code.
        EXPECT_EQ(network.take_call()->setup().cdpn.digits(), "");
        call->hang_up();
    }

    const std::unique_ptr<fake_signaling> port =
        start_module<fake_signaling>("test_fake_signaling", "TEL1");
    const std::unique_ptr<fake_signaling> outside =
        start_module<fake_signaling>("test_fake_signaling", "TEL2");
    started_relay relay{
        {"relayfty FTY",
         "interface TEL1 - RAB1 !f /reg H323 /reg.addr 192.0.2.9 /reg.alias 20 /reg.fty "
         "/reg.nlock 110,112 /reg.dd 40",
         "interface TEL2 - - -", "route REG", "route RT0 /from TEL1 /to TEL2 " + map_},
        {}};
    fake_signaling& network = *relay.stack().signalings.back();
};

TEST(feature_codes, a_phone_with_do_not_disturb_gets_no_calls) {
    phone_at_a_port rig;
    rig.dial("*42#");
    const fake_call_ptr refused = rig.network.offer(rig.relay.setup_to("20"));
    EXPECT_FALSE(rig.port->take_call());
    EXPECT_TRUE(!refused || refused->is_over());

    rig.dial("#42#");
    rig.dial("*421#"); // only inside callers are refused
    const fake_call_ptr in = rig.network.offer(rig.relay.setup_to("20")),
                        ringing = rig.port->take_call();
    ASSERT_TRUE(ringing);
    ringing->answer();
    EXPECT_TRUE(in->received().ends_with("SIG_CONN"));
    in->hang_up();
    ringing->hang_up();
    EXPECT_TRUE(mem_client_count_is("relay_entity", 0));
    EXPECT_TRUE(mem_client_count_is("relayfty_call", 0));
}

TEST(feature_codes, a_user_hears_a_waiting_call_until_the_caller_gives_up) {
    phone_at_a_port rig;
    rig.dial("*43#");
    rig.network.offer(rig.relay.setup_to("20"));
    const fake_call_ptr phone = rig.port->take_call();
    phone->answer();
    const fake_call_ptr waiting = rig.network.offer(rig.relay.setup_to("20"));
    EXPECT_TRUE(rig.port->take_call());
    EXPECT_EQ(phone->media().last<ph_event_tone_on>().cadence,
              country_tone(0, tone::call_waiting).cadence);
    std::ignore = phone->media().received();
    waiting->hang_up();
    EXPECT_EQ(phone->media().received(), "PH-TONE-OFF");
}

TEST(feature_codes, a_user_hears_a_caller_who_has_waited_since_before_the_answer) {
    phone_at_a_port rig;
    rig.dial("*43#");
    const fake_call_ptr phone = rig.port->offer(rig.relay.setup_to("030")),
                        called = rig.network.take_call();
    called->alert();
    rig.network.offer(rig.relay.setup_to("20"));
    EXPECT_TRUE(rig.port->take_call());
    std::ignore = phone->media().received();
    called->answer();
    EXPECT_EQ(phone->media().received(), "PH-TONE-ON");
}

TEST(feature_codes, a_user_hears_a_waiting_caller_in_a_picked_up_call) {
    phone_at_a_port rig;
    rig.dial("*43#");
    const fake_call_ptr phone = rig.port->offer(rig.relay.setup_to("*0*21#"));
    rig.network.offer(rig.relay.setup_to("20", event_list(fty_event_cp_pick_exe{})));
    std::ignore = phone->media().received();
    rig.network.offer(rig.relay.setup_to("20"));
    EXPECT_EQ(phone->media().received(), "PH-TONE-ON");
}

TEST(feature_codes, a_user_may_dial_a_code_slowly) {
    phone_at_a_port rig;
    rig.port->is_analogue = true;
    sig_event_setup setup = rig.relay.setup_to("");
    setup.sending_complete = false;
    const fake_call_ptr phone = rig.port->offer(std::move(setup));
    phone->send(sig_event_info{.cdpn = party_number::from_text("*4")});
    std::ignore = phone->received();
    std::ignore = phone->media().received();
    rig.network.take_call()->hang_up(cause_invalid_number); // it has waited for a number
    EXPECT_EQ(phone->received() + phone->media().received(), "");
    phone->send(sig_event_info{.cdpn = party_number::from_text("3#")});
    EXPECT_EQ(phone->last<sig_event_disc>().signal, element<1>{5});
    EXPECT_EQ(rig.vars.value("RAB1", "FC"), "cw");
    phone->hang_up();
    EXPECT_TRUE(mem_client_count_is("relay_entity", 0));
}

// An ISDN phone may send all digits at once, and its user can't add the missing "#".
TEST(feature_codes, a_phone_that_sends_an_incomplete_code_at_once_is_refused) {
    phone_at_a_port rig;
    const fake_call_ptr phone = rig.port->offer(rig.relay.setup_to("*21*030"));
    rig.network.take_call()->hang_up(cause_invalid_number);
    EXPECT_TRUE(phone->is_over());
}

TEST(feature_codes, a_phone_with_do_not_disturb_hears_the_special_dial_tone_until_it_dials) {
    phone_at_a_port rig;
    const auto heard = [&] {
        sig_event_setup setup = rig.relay.setup_to("");
        setup.sending_complete = false;
        const fake_call_ptr phone = rig.port->offer(std::move(setup));
        const auto cadence = phone->media().last<ph_event_tone_on>().cadence;
        std::ignore = phone->media().received();
        phone->send(sig_event_info{.cdpn = party_number::from_text("0")});
        EXPECT_EQ(phone->media().received(), "PH-TONE-OFF");
        return cadence;
    };
    EXPECT_EQ(heard(), country_tone(0, tone::dial).cadence);
    rig.dial("*42#");
    EXPECT_EQ(heard(), country_tone(0, tone::special_dial).cadence);
}

TEST(feature_codes, a_locked_phone_calls_only_for_help) {
    phone_at_a_port rig;
    rig.dial("*33*#");
    for (const auto& [number, passes] : {std::pair("112", true), {"0112", false}, {"113", false}}) {
        const fake_call_ptr at_once = rig.port->offer(rig.relay.setup_to(number));
        EXPECT_EQ(rig.network.take_call()->setup().cdpn.digits(), passes ? number : "");
        at_once->hang_up();

        sig_event_setup setup = rig.relay.setup_to("");
        setup.sending_complete = false;
        const fake_call_ptr digit_by_digit = rig.port->offer(std::move(setup)),
                            out = rig.network.take_call();
        for (const char digit : std::string_view(number))
            digit_by_digit->send(
                sig_event_info{.cdpn = party_number(party_number::unknown, {&digit, 1})});
        EXPECT_EQ(out->is_over(), !passes);
        digit_by_digit->hang_up();
        EXPECT_FALSE(rig.outside->take_call());
    }
    // Codes for other features have no effect, either.
    rig.port->offer(rig.relay.setup_to("*421#"));
    EXPECT_EQ(rig.vars.value("RAB1", "FC"), "lock");
}

TEST(feature_codes, a_phone_withholds_its_number_also_on_the_next_line) {
    phone_at_a_port rig;
    rig.dial("*33#");
    rig.port->offer(rig.relay.setup_to("030"));
    const fake_call_ptr lost = rig.network.take_call();
    EXPECT_TRUE(lost->setup().cgpn.is_restricted());
    lost->hang_up(cause_channel_unavailable);
    const fake_call_ptr out = rig.outside->take_call();
    ASSERT_TRUE(out);
    EXPECT_TRUE(out->setup().cgpn.is_restricted());
}

TEST(feature_codes, a_number_is_withheld_only_on_the_next_call) {
    phone_at_a_port rig;
    for (const auto& [at_once, later] : {std::pair("30", ""), {"", "4"}, {"", ""}}) {
        rig.dial("*32#");
        for (const bool is_next : {true, false}) {
            const fake_call_ptr phone = rig.port->offer(rig.relay.setup_to(at_once)),
                                out = rig.network.take_call();
            EXPECT_EQ(out->setup().cgpn.is_restricted(), is_next) << at_once << later;
            if (*later)
                phone->send(sig_event_info{.cdpn = party_number::from_text(later)});
            run_for(4 * ticks_per_second);
            if (!*at_once) { // without digits, the hotline is called
                EXPECT_EQ(out->last<sig_event_info>().cdpn.digits(), *later ? later : "40");
            }
            phone->hang_up();
        }
    }
}

// A phone in a lift has no keys.
TEST(feature_codes, a_map_gives_a_phone_its_hotline_if_the_pbx_is_down) {
    phone_at_a_port rig("->112");
    sig_event_setup setup = rig.relay.setup_to("");
    setup.sending_complete = false;
    rig.port->offer(std::move(setup));
    rig.network.take_call()->hang_up(cause_channel_unavailable);
    EXPECT_EQ(rig.outside->take_call()->setup().cdpn.digits(), "112");
}

TEST(feature_codes, a_diversion_is_requested_from_the_network_and_other_digits_pass) {
    phone_at_a_port rig;
    const fake_call_ptr phone = rig.port->offer(rig.relay.setup_to("*21*030#"));
    const fake_call_ptr request = rig.network.take_call();
    ASSERT_TRUE(request);
    EXPECT_EQ(request->last<fty_event_diversion_activate>().diverted_to.number.digits(), "030");
    request->send(sig_event_conn{
        .facilities = {{event_to_packet(fty_event_diversion_activate_result{.error = 1})}}});
    EXPECT_LACKS(phone->received(), "SIG_DISC") << "the network has refused the diversion";
    // The relay places a call without a number, so that the user hears the dial tone.
    EXPECT_EQ(rig.network.take_call()->setup().cdpn.digits(), "");
    request->hang_up();
    phone->hang_up();

    rig.port->offer(rig.relay.setup_to("030"));
    const fake_call_ptr plain = rig.network.take_call();
    ASSERT_TRUE(plain);
    EXPECT_EQ(plain->setup().cdpn.digits(), "030");
}

TEST(feature_codes, a_phone_that_has_transferred_a_call_is_free_again) {
    phone_at_a_port rig;
    const fake_call_ptr held = rig.port->offer(rig.relay.setup_to("030"));
    const fake_call_ptr first = rig.network.take_call();
    first->answer();
    held->send(sig_event_hold{});
    const fake_call_ptr active = rig.port->offer(rig.relay.setup_to("040"));
    const fake_call_ptr second = rig.network.take_call();
    second->answer();
    for (const fake_call_ptr& leg : {active, held})
        leg->send(sig_event_cei{.reference = 7});
    for (const fake_call_ptr& leg : {active, held})
        leg->send(sig_event_rel{.transfer = true});
    second->send_facility(fty_event_ct_identify_result{.id = 1});
    // The gateway refuses, so the relay transfers the call itself.
    first->send_facility(fty_event_ct_initiate_result{.error = 1});
    ASSERT_TRUE(first->reconnected_with(*second));

    rig.network.offer(rig.relay.setup_to("20"));
    EXPECT_TRUE(rig.port->take_call());
    first->hang_up();
    EXPECT_TRUE(second->closed());
}

TEST(feature_codes, a_picked_up_call_replaces_the_call_that_dialled_the_code) {
    for (const bool refuses_dial_tone : {false, true}) {
        phone_at_a_port rig;
        kernel::set_date(1'000'000'000);
        const fake_call_ptr phone = rig.port->offer(rig.relay.setup_to("*0*21#"));
        const fake_call_ptr request = rig.network.take_call(), own = rig.network.take_call();
        ASSERT_TRUE(request && own);
        EXPECT_EQ(request->last<fty_event_cp_pick_req>().retrieve_address.number.digits(), "21");
        if (refuses_dial_tone)
            own->hang_up(cause_invalid_number);

        const fake_call_ptr picked =
            rig.network.offer(rig.relay.setup_to("20", event_list(fty_event_cp_pick_exe{})));
        ASSERT_TRUE(picked);
        EXPECT_TRUE(request->is_over() && own->is_over());
        EXPECT_HAS(picked->received(), "SIG_CONN");
        EXPECT_EQ(phone->last<sig_event_conn>().cn.digits(), "10");
        EXPECT_TRUE(phone->reconnected_with(*picked));
        kernel::set_date(1'000'000'060);
        phone->hang_up();
        const std::string records = rig.relay.recorded();
        EXPECT_HAS(records, "&src_cgpn=10&src_cdpn=*0*21%23&dst_cdpn=10&");
        EXPECT_HAS(records, "&connect_time=1000000000&disc_time=1000000060&");
        EXPECT_TRUE(picked->is_over());
        EXPECT_TRUE(mem_client_count_is("relay_entity", 0));
        EXPECT_TRUE(mem_client_count_is("relayfty_call", 0));
    }
}

TEST(feature_codes, a_call_is_parked_elsewhere_if_the_first_place_is_taken) {
    phone_at_a_port rig;
    const fake_call_ptr held = rig.port->offer(rig.relay.setup_to("030"));
    const fake_call_ptr party = rig.network.take_call();
    party->answer();
    held->send(sig_event_hold{});
    for (const unsigned position : {1u, 2u}) {
        const fake_call_ptr phone =
            rig.port->offer(rig.relay.setup_to(lib_string("*16%u", position)));
        EXPECT_EQ(party->last<fty_event_cp_park>().park_position, position);
        party->send_facility(fty_event_cp_park_result{.error = 1});
        phone->hang_up();
    }
}

TEST(feature_codes, a_call_picked_up_for_a_phone_that_has_gone_leaves_no_objects) {
    phone_at_a_port rig;
    const fake_call_ptr phone = rig.port->offer(rig.relay.setup_to("*0#"));
    phone->slow = true;
    const fake_call_ptr request = rig.network.take_call(), own = rig.network.take_call();
    ASSERT_TRUE(request && own);
    own->answer();
    own->hang_up();
    const fake_call_ptr picked =
        rig.network.offer(rig.relay.setup_to("20", event_list(fty_event_cp_pick_exe{})));
    phone->finish_release();
    for (const fake_call_ptr& each : {request, picked})
        each->hang_up();
    EXPECT_TRUE(mem_client_count_is("relay_entity", 0));
    EXPECT_TRUE(mem_client_count_is("relayfty_call", 0));
}

TEST(feature_codes, the_phone_is_called_back_when_an_absent_party_returns) {
    phone_at_a_port rig;
    const fake_call_ptr phone = rig.port->offer(rig.relay.setup_to("030"));
    rig.network.take_call()->alert();
    for (int presses = 0; presses < 2; ++presses)
        phone->send(sig_event_info{.keypad = octets(byte_view("5"))});
    const fake_call_ptr first_request = rig.network.take_call(), request = rig.network.take_call();
    ASSERT_TRUE(request);
    EXPECT_TRUE(first_request->is_over());
    request->answer();

    run_for(600 * ticks_per_second); // the party returns after ten minutes
    request->send_facility(fty_event_cc_exec_possible{});
    EXPECT_FALSE(rig.port->take_call()); // the user is still on the phone
    phone->hang_up();
    const fake_call_ptr recall = rig.port->take_call();
    ASSERT_TRUE(recall);
    EXPECT_EQ(recall->setup().cgpn.digits(), "030");
    recall->answer();
    const fake_call_ptr completed = rig.network.take_call();
    ASSERT_TRUE(completed);
    EXPECT_EQ(completed->setup().cdpn.digits(), "030");
    completed->answer();
    EXPECT_TRUE(recall->reconnected_with(*completed));
    run_for(60 * ticks_per_second); // only an unanswered callback ends after 30 seconds
    EXPECT_FALSE(recall->is_over());
    completed->hang_up();
    EXPECT_TRUE(recall->is_over());
    EXPECT_TRUE(mem_client_count_is("relay_entity", 0));
    EXPECT_TRUE(mem_client_count_is("relayfty_call", 0));
}

TEST(feature_codes, change_the_settings_and_the_pin_of_a_phone) {
    phone_at_a_port rig;
    const struct {
        const char* code;
        uint8_t signal; // 5: confirmed, 12: refused
        const char *settings, *pin;
    } codes[] = {{"*99**12*13#", 12, "(none)", "(none)"},
                 {"*99**12*12#", 5, "(none)", "12"},
                 {"*99*13*7*7#", 12, "(none)", "12"},
                 {"*99*12*34*34#", 5, "(none)", "34"},
                 {"*33*12#", 12, "(none)", "34"},
                 {"*33*34#", 5, "lock", "34"},
                 {"#33*12#", 12, "lock", "34"},
                 {"#33*34#", 5, "", "34"},
                 {"*421#", 5, "dnd-int", "34"},
                 {"*422#", 5, "dnd-int,dnd-ext", "34"},
                 {"#421#", 5, "dnd-ext", "34"},
                 {"*43#", 5, "dnd-ext,cw", "34"},
                 {"*00#", 5, "", "34"}};
    for (const auto& each : codes) {
        SCOPED_TRACE(each.code);
        const fake_call_ptr phone = rig.port->offer(rig.relay.setup_to(each.code));
        EXPECT_EQ(phone->last<sig_event_disc>().signal, element<1>{each.signal});
        EXPECT_EQ(rig.vars.value("RAB1", "FC"), each.settings);
        EXPECT_EQ(rig.vars.value("RAB1", "PIN"), each.pin);
        phone->hang_up();
        while (const fake_call_ptr request = rig.network.take_call())
            request->hang_up();
    }
}

TEST(feature_codes, a_caller_who_reaches_a_busy_party_can_request_a_callback) {
    phone_at_a_port rig;
    rig.port->is_analogue = true;
    const fake_call_ptr phone = rig.port->offer(rig.relay.setup_to("030"));
    rig.network.take_call()->hang_up(cause_user_busy);
    EXPECT_TRUE(phone->received().ends_with("SIG_DISC"));
    phone->send(sig_event_info{.keypad = octets(byte_view("5"))});
    const fake_call_ptr request = rig.network.take_call();
    ASSERT_TRUE(request);
    EXPECT_FALSE(request->last<fty_event_cc_request>().no_reply);
    phone->hang_up();
    request->answer();
    request->send_facility(fty_event_cc_exec_possible{});
    const fake_call_ptr recall = rig.port->take_call();
    ASSERT_TRUE(recall);
    run_for(30 * ticks_per_second); // the user doesn't answer the callback
    EXPECT_TRUE(recall->received().ends_with("SIG_DISC"));
    recall->hang_up();
    EXPECT_TRUE(mem_client_count_is("relay_entity", 0));
}

TEST(feature_codes, codes_at_a_registered_port_use_its_number) {
    phone_at_a_port rig;
    rig.relay.stack().reuses_signalings = true;
    const std::vector<std::string> with_codes = rig.relay.lines();
    rig.relay.update({"interface TEL1 - RAB1 !f /reg H323 /reg.addr 192.0.2.9 /reg.alias 20"});
    ras_event_registration_up up;
    alias_list_put_e164(up.alias, "20");
    rig.network.come_up(std::move(up));
    rig.network.take_call()->hang_up(); // the call that only identifies the port

    rig.relay.update(with_codes);
    const fake_call_ptr question = rig.network.take_call();
    ASSERT_TRUE(question);
    EXPECT_EQ(question->last<fty_event_diversion_interrogate>().served.number.digits(), "20");
    EXPECT_FALSE(rig.network.take_call()) << "asked twice";
    question->hang_up();
}

} // namespace
} // namespace tarv_os

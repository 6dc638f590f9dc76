#include "common/os/log_events.h"
#include "test/unit/dect/master/dect_call_rig.h"
#include "test/unit/expect_has.h"

#include <gtest/gtest.h>

namespace tarv_os {

TEST(master_call, the_first_radio_to_answer_gets_the_call) {
    dect_call_rig rig;
    rig.locate(rig.kitchen);
    rig.locate(rig.lobby);
    const fake_call_ptr pbx = rig.call_handset();
    ASSERT_TRUE(pbx);
    EXPECT_EQ(pbx->received(), "SIG_BIND SIG_CALL_PROC");

    const fake_call_ptr kitchen = rig.ringing_at(rig.kitchen);
    const fake_call_ptr lobby = rig.ringing_at(rig.lobby);
    ASSERT_TRUE(kitchen && lobby);
    EXPECT_EQ(kitchen->setup().cdpn.digits(), rig.ipei);
    EXPECT_EQ(kitchen->setup().cgpn.digits(), "20");
    kitchen->forget();

    lobby->alert();
    EXPECT_EQ(pbx->received(), "SIG_ALERT");
    EXPECT_EQ(kitchen->received(), "SIG_DISC");
    EXPECT_EQ(kitchen->last<sig_event_disc>().cause.value(), cause_answered_elsewhere);
    EXPECT_TRUE(kitchen->closed());

    lobby->answer();
    EXPECT_EQ(pbx->received(), "SIG_CONN");
    lobby->press('5');
    EXPECT_EQ(pbx->digits(), "5");
    pbx->hang_up();
    EXPECT_TRUE(lobby->closed() && pbx->closed());
}

TEST(master_call, shows_the_number_to_call_back_and_rings_differently_for_outsiders) {
    constexpr uint8_t unknown = party_number::unknown, international = party_number::international,
                      national = 0x80 | party_number::national_type;
    const struct {
        party_number caller;
        const char* shown;
        uint8_t ring;
    } rows[] = {{{unknown, "20"}, "20", call_signal::ring_internal},
                {{unknown, "711"}, "711", call_signal::ring_external},
                {{national, "30711"}, "0030711", call_signal::ring_external},
                {{international, "4930711"}, "0004930711", call_signal::ring_external}};
    dect_call_rig rig("/int-num-len 2 /prefix-nat 00 /prefix-int 000");
    rig.locate(rig.kitchen);
    for (const auto& [caller, shown, ring] : rows) {
        const fake_call_ptr pbx = rig.call_handset({.cgpn = caller});
        const fake_call_ptr handset = rig.ringing_at(rig.kitchen);
        ASSERT_TRUE(handset);
        EXPECT_EQ(lib_string("%n", handset->setup().cgpn), shown);
        EXPECT_EQ(handset->setup().signal, element<1>{ring});
        pbx->hang_up();
    }
}

TEST(master_call, a_handset_calls_the_pbx) {
    dect_call_rig rig;
    rig.locate(rig.kitchen);
    const fake_call_ptr handset = rig.call_pbx(rig.kitchen, "20");
    ASSERT_TRUE(handset);
    const fake_call_ptr pbx = rig.pbx_side().take_call();
    ASSERT_TRUE(pbx);
    EXPECT_EQ(pbx->setup().cdpn.digits(), "20");
    EXPECT_EQ(pbx->setup().cgpn.digits(), "10");
    EXPECT_EQ(pbx->setup().source_email.utf8(), "anna");

    pbx->alert();
    pbx->answer();
    EXPECT_EQ(handset->received(), "SIG_BIND SIG_ALERT SIG_CONN");
    handset->hang_up();
    EXPECT_TRUE(handset->closed() && pbx->closed());
}

// Radios accept media in a separate event. Faults reported by the PBX or a radio go to the log.
TEST(master_call, passes_on_early_media_and_faults) {
    dect_call_rig rig;
    rig.locate(rig.kitchen);
    const fake_call_ptr handset = rig.call_pbx(rig.kitchen, "20");
    const fake_call_ptr pbx = rig.pbx_side().take_call();
    handset->forget();
    pbx->send(sig_event_progress{.media = app_media(channels_command::select)});
    EXPECT_EQ(handset->received(), "SIG_CHANNELS SIG_PROGRESS");
    EXPECT_EQ(first_port_of(handset->last<sig_event_channels>().media), 4000);
    const call_media& left = handset->last<sig_event_progress>().media;
    EXPECT_TRUE(left.channel == any_channel && !left.channels);

    // Messages with which the two stacks negotiate pass in both directions.
    handset->send_from_channel(channel_event_msg{packet("to the PBX")});
    EXPECT_EQ(pbx->media().last<channel_event_msg>().data.str(), "to the PBX");
    pbx->send_from_channel(channel_event_msg{packet("to the radio")});
    EXPECT_EQ(handset->media().last<channel_event_msg>().data.str(), "to the radio");

    std::ignore = rig.alarms();
    handset->send(log_event_error{.code = 0x60001, .source = "radio"});
    pbx->send(log_event_error{.code = 0x60002, .source = "pbx"});
    EXPECT_EQ(rig.alarms(), "!60001 radio\n!60002 pbx\n");
    handset->hang_up();
}

// If one radio can't reach the handset, the others keep ringing. The call ends with a cause from
// the handset itself, or when the last radio fails.
TEST(master_call, is_cleared_with_the_cause_of_the_handset) {
    struct clearing {
        const char* options;
        enum : uint8_t { offered, ringing, connected } when;
        uint8_t cause;
        int at_pbx; // cause sent to the PBX; -1: the other radio keeps ringing
    };
    static constexpr clearing rows[] = {
        {"", clearing::offered, cause_no_circuit, -1},
        {"", clearing::offered, cause_user_busy, cause_user_busy},
        {"", clearing::offered, cause_call_rejected, cause_user_busy},
        {"/rejected-mode REJECTED", clearing::offered, cause_call_rejected, cause_call_rejected},
        {"/rejected-mode NO-RESPONSE", clearing::ringing, cause_call_rejected,
         cause_no_user_responding},
        {"", clearing::ringing, cause_no_circuit, cause_no_circuit},
        {"", clearing::connected, cause_normal, cause_normal},
    };
    for (const auto& [options, when, cause, at_pbx] : rows) {
        SCOPED_TRACE(lib_string("%s %u %u", options, when, cause));
        dect_call_rig rig(options);
        rig.locate(rig.kitchen);
        rig.locate(rig.lobby);
        const fake_call_ptr pbx = rig.call_handset();
        const fake_call_ptr kitchen = rig.ringing_at(rig.kitchen);
        const fake_call_ptr lobby = rig.ringing_at(rig.lobby);
        if (when != clearing::offered)
            kitchen->alert();
        if (when == clearing::connected)
            kitchen->answer();
        kitchen->hang_up(cause);
        EXPECT_EQ(pbx->cause(), at_pbx);
        EXPECT_EQ(lobby->closed(), at_pbx != -1);
        pbx->hang_up();
    }
}

TEST(master_call, is_offered_again_when_the_handset_has_moved) {
    dect_call_rig rig;
    rig.locate(rig.kitchen);
    const fake_call_ptr pbx = rig.call_handset();
    const fake_call_ptr first = rig.ringing_at(rig.kitchen);
    first->alert();
    first->send(sig_event_disc{.cause = cause_ie::of(cause_answered_elsewhere)});
    EXPECT_TRUE(first->closed());
    const fake_call_ptr again = rig.ringing_at(rig.kitchen);
    ASSERT_TRUE(again);
    again->answer();
    EXPECT_EQ(pbx->received(), "SIG_BIND SIG_CALL_PROC SIG_ALERT SIG_CONN");
    pbx->hang_up();
}

TEST(master_call, is_refused_when_the_handset_is_switched_off) {
    dect_call_rig rig;
    rig.locate(rig.kitchen);
    rig.kitchen.send(location_cancel{.ipei = rig.ipei});
    EXPECT_EQ(rig.call_handset()->cause(), cause_subscriber_absent);
}

TEST(master_call, is_refused_when_the_stack_has_no_capacity) {
    dect_call_rig rig;
    rig.locate(rig.kitchen);
    rig.pbx_side().full = true;
    EXPECT_FALSE(rig.call_handset());
    EXPECT_EQ(rig.pbx_side().refusal.value(), cause_temporary_failure);
    EXPECT_FALSE(rig.ringing_at(rig.kitchen));
}

TEST(master_call, is_refused_if_it_brings_a_text_that_nobody_would_see) {
    dect_call_rig rig;
    rig.locate(rig.kitchen);
    const fake_call_ptr message = rig.pbx_side().offer(
        {.facilities = {{event_to_packet(fty_event_tarvelonics_message{.data = packet("hi")})}}});
    EXPECT_EQ(message->cause(), cause_service_not_implemented);
}

TEST(master_call, ends_without_an_answer) {
    dect_call_rig rig("/response-timeout 5");
    rig.locate(rig.kitchen);
    const fake_call_ptr silent = rig.call_handset();
    rig.time.pass(5 * ticks_per_second - 1);
    EXPECT_FALSE(silent->closed());
    rig.time.pass(1);
    EXPECT_EQ(silent->last<sig_event_disc>().cause.value(), cause_no_user_responding);
    EXPECT_TRUE(silent->closed());
}

// A master that knows no other masters pages a handset at all radios. Calls that are paged in this
// way take turns.
TEST(paging, calls_all_radios_for_one_call_at_a_time) {
    dect_call_rig rig("", "0 TEST IP4 AIRSYNC");
    EXPECT_EQ(rig.call_handset()->cause(), cause_subscriber_absent) << "there is no radio";

    std::vector<dect_test_radio> radios;
    for (int n = 1; n <= 10; ++n)
        radios.push_back(rig.register_at("DECT+", lib_string("RADIO-BC:r-%u", n),
                                         {.addr = ip_addr::v4(192, 0, 2, 30), .authenticated = 1}));
    fake_signaling& stack = rig.radios().signaling_of("DECTMASTER-SIG-RADIO-BC");
    const fake_call_ptr first = rig.call_handset();
    const fake_call_ptr given_up = rig.call_handset();
    const fake_call_ptr second = rig.call_handset();
    EXPECT_FALSE(stack.take_call(radios[0].reference)) << "the turn of the first call has not come";
    given_up->hang_up();

    rig.time.pass(25);
    EXPECT_TRUE(stack.take_call(radios[0].reference));
    EXPECT_TRUE(stack.take_call(radios[8].reference));
    EXPECT_FALSE(stack.take_call(radios[9].reference)) << "ten start at a time";
    rig.time.pass(4);
    const fake_call_ptr ringing = stack.take_call(radios[9].reference);
    ASSERT_TRUE(ringing);
    ringing->answer();
    EXPECT_EQ(first->received(), "SIG_BIND SIG_CALL_PROC SIG_CONN");

    EXPECT_FALSE(stack.take_call(radios[0].reference));
    rig.time.pass(21);
    EXPECT_TRUE(stack.take_call(radios[0].reference));
    second->hang_up();
    first->hang_up();
}

TEST(master_call, is_shown_to_administrators_who_can_clear_it) {
    dect_call_rig rig;
    rig.locate(rig.kitchen);
    const fake_call_ptr pbx = rig.call_handset();
    pbx->conf_id = {1, 2, 3};
    rig.ringing_at(rig.kitchen)->answer();
    const std::string calls = rig.command("xml-calls");
    EXPECT_NE(calls.find("<call time=\"1\" dir=\"&lt;&lt;\" state=\"Connected\" "
                         "conf=\"01020300000000000000000000000000\">"
                         "<a-leg id=\"1\" dir=\"In\" e164=\"10\" h323=\"anna\">"
                         "<media addr=\"10.0.0.2\" port=\"4000\" coder=\"-\" flags=\"\"/></a-leg>"
                         "<b-leg id=\"1\" dir=\"Out\" state=\"Connected\" e164=\"20\">"
                         "<media addr=\"10.0.0.2\" port=\"4000\" coder=\"-\" flags=\"\"/></b-leg>"
                         "<radio name=\"ZB11-01\"/></call>"),
              calls.npos)
        << calls;
    rig.command("submit-call /id 1 /clear /conf 01020300000000000000000000000001");
    EXPECT_FALSE(pbx->closed());
    rig.command("submit-call /id 1 /clear /conf 01020300000000000000000000000000");
    EXPECT_TRUE(pbx->closed());
}

TEST(master_call, is_shown_with_its_protocol_after_new_statistics) {
    dect_call_rig rig;
    rig.locate(rig.kitchen);
    const fake_call_ptr pbx = rig.call_handset();
    pbx->send(sig_event_media_info{.recv = {.coder = coder::g711a}, .protocol = "H323"});
    pbx->send(sig_event_media_info{.recv = {.coder = coder::g711a, .packet_loss = 2}});
    const std::string calls = rig.command("xml-calls");
    EXPECT_HAS(calls, "prot=\"H323\"><rtp rt=\"0\" jitter=\"0\" loss=\"2\"/>");
    pbx->hang_up();
}

} // namespace tarv_os

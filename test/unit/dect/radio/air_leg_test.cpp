// The leg of a radio call towards its handset: states, causes, keys and media.
#include "test/unit/dect/radio/air_leg_rig.h"

#include <gtest/gtest.h>

namespace tarv_os {

template <class E>
event plain_event() {
    return E{};
}

static event air_event_of(std::string_view name) {
    static const std::map<std::string_view, event (*)()> known = {
        {"setup", plain_event<sig_event_setup>},
        {"ack", plain_event<sig_event_setup_ack>},
        {"proc", plain_event<sig_event_call_proc>},
        {"alert", plain_event<sig_event_alert>},
        {"conn", plain_event<sig_event_conn>},
        {"disc", plain_event<sig_event_disc>},
        {"rel", plain_event<sig_event_rel>},
        {"progress", plain_event<sig_event_progress>},
        {"uui", plain_event<sig_event_user_info>},
        {"info", plain_event<sig_event_info>},
        {"facility", plain_event<sig_event_facility>},
        {"conn-ack", plain_event<sig_event_conn_ack>}};
    return known.at(name)();
}

// Brings the leg into a state. In `steps`, "<alert" is an event from the handset, and ">alert" one
// from the radio's call.
static fake_call_ptr bring_to(air_leg_rig& rig, call_direction direction, std::string_view steps) {
    const fake_call_ptr handset =
        direction == call_direction::from_handset ? rig.call_from_handset() : rig.call_to_handset();
    handset->slow = true; // the handset answers SIG_DISC only at finish_release()
    while (!steps.empty()) {
        const std::string_view step = str::take_until(steps, " ");
        if (step[0] == '<')
            handset->send(air_event_of(step.substr(1)));
        else
            rig.send_to_handset(air_event_of(step.substr(1)));
    }
    return handset;
}

constexpr auto from_handset = call_direction::from_handset, to_handset = call_direction::to_handset;

TEST(dect_air_leg, passes_events_that_fit_its_state) {
    const struct {
        const char* state;
        call_direction direction;
        const char* steps;
        const char* passed; // events that pass in this state, and the new state if it changes
    } rows[] = {
        {"Setup-sent", to_handset, "", "disc:Disc-sent rel:Released progress uui"},
        {"Setup-ack-received", to_handset, "<ack", "disc:Disc-sent rel:Released progress uui"},
        {"Ringing", to_handset, "<alert", "disc:Disc-sent rel:Released progress uui"},
        {"Setup-received", from_handset, "",
         "ack:Setup-ack-sent proc:Call-proc-sent alert:Alerting conn:Connected disc:Disc-sent "
         "rel:Released progress uui"},
        {"Setup-ack-sent", from_handset, ">ack",
         "proc:Call-proc-sent alert:Alerting conn:Connected disc:Disc-sent rel:Released progress "
         "uui"},
        {"Call-proc-sent", from_handset, ">proc",
         "alert:Alerting conn:Connected disc:Disc-sent rel:Released progress uui"},
        {"Alerting", from_handset, ">alert",
         "conn:Connected disc:Disc-sent rel:Released progress uui"},
        {"Connected", from_handset, ">conn", "disc:Disc-sent rel:Released progress uui"},
        {"Disc-sent", from_handset, ">disc", "rel:Released progress uui"},
        {"Disc-received", from_handset, "<disc", "disc rel:Released progress uui"},
    };
    for (const auto& row : rows) {
        std::string passed;
        for (const char* name : {"setup", "ack", "proc", "alert", "conn", "disc", "rel", "progress",
                                 "uui", "info", "facility", "conn-ack"}) {
            air_leg_rig rig;
            const fake_call_ptr handset = bring_to(rig, row.direction, row.steps);
            ASSERT_EQ(rig.state(), row.state);
            std::ignore = handset->received();
            rig.send_to_handset(air_event_of(name));
            if (!handset->received().empty())
                passed += (passed.empty() ? "" : " ") + std::string(name);
            if (rig.state() != row.state)
                passed += ":" + rig.state();
        }
        EXPECT_EQ(passed, row.passed) << row.state;
    }
}

TEST(dect_air_leg, reports_the_cause_when_a_handset_clears) {
    constexpr uint8_t normal = 16, no_answer = 18, rejected = 21, busy = 17;
    const struct {
        call_direction direction;
        const char* steps;
        uint8_t cause;
        uint8_t reported;
    } releases[] = {{to_handset, "", normal, no_answer}, // the handset was paged but didn't answer
                    {to_handset, "<ack", busy, no_answer},
                    {to_handset, "<alert", busy, busy},
                    {to_handset, "<alert", 3, no_answer},
                    {to_handset, "<alert <disc", normal, no_answer},
                    {to_handset, "<alert <conn <disc", normal, normal},
                    {from_handset, "", normal, normal},
                    {from_handset, ">proc <disc", busy, busy}};
    for (const auto& row : releases) {
        SCOPED_TRACE(row.steps);
        air_leg_rig rig;
        const fake_call_ptr handset = bring_to(rig, row.direction, row.steps);
        handset->hang_up(row.cause);
        EXPECT_EQ(rig.to_call.last<sig_event_rel>().cause.value(), row.reported);
        EXPECT_FALSE(rig.leg);
        EXPECT_TRUE(rig.all_gone());
    }
    for (const bool knows_all_handsets : {false, true}) { // the handset rejects a ringing call
        air_leg_rig rig;
        rig.radio.context().system_argument_zero = knows_all_handsets;
        const fake_call_ptr handset = bring_to(rig, to_handset, "<alert");
        handset->send(sig_event_disc{.cause = cause_ie::of(normal)});
        EXPECT_EQ(rig.to_call.last<sig_event_disc>().cause.value(),
                  knows_all_handsets ? rejected : normal);
    }
}

TEST(dect_air_leg, reports_keys) {
    const struct {
        party_number dialled;
        std::string_view keypad;
        std::string_view reported;
    } rows[] = {{party_number(0x80, "123"), "9", "123"},
                {party_number(0x80, "+49 30x"), "", "+49 30x"},
                {party_number(0x90, "4930"), "", "4930"},
                {{}, "12\005", "12,"},
                {{}, "*21#", "*21#"},
                {{}, "12a", ""},
                {{}, "\x15", "\x15"}};
    air_leg_rig rig;
    const fake_call_ptr handset = rig.call_from_handset();
    for (const auto& row : rows) {
        handset->send(sig_event_info{.cdpn = row.dialled, .keypad = octets(byte_view(row.keypad))});
        const auto& info = rig.to_call.last<sig_event_info>();
        EXPECT_EQ(byte_view(info.keypad).characters(), row.reported);
        EXPECT_FALSE(info.cdpn);
    }
}

TEST(dect_air_leg, media_pass_through_the_forwarder) {
    air_leg_rig rig;
    const fake_call_ptr handset = rig.call_to_handset();
    EXPECT_FALSE(rig.leg->has_media());
    EXPECT_EQ(rig.attribute("coder"), "G729A");
    handset->alert();
    EXPECT_TRUE(rig.leg->has_media());
    const call_media& offered = rig.to_call.last<sig_event_alert>().media;
    EXPECT_EQ(channels::decode(offered.channels).coders.at(0).coder, coder::g729a);
    EXPECT_EQ(handset->media().received(), "CHANNEL_INIT CHANNEL_UNPAUSE_DONE");
    handset->answer();
    EXPECT_FALSE(rig.to_call.last<sig_event_conn>().media.channels);
    EXPECT_EQ(handset->received(), "SIG_SETUP SIG_CONN_ACK");

    rig.to_call.forget();
    handset->send_from_channel(ph_event_dtmf{.digit = '5'});
    handset->send_from_channel(channel_event_unpause_done{.ref = 7});
    EXPECT_EQ(rig.to_call.received(), "PH-DTMF CHANNEL_UNPAUSE_DONE");
    EXPECT_EQ(rig.to_call.last<channel_event_unpause_done>().channels.str(),
              rig.leg->channels().str());
    rig.leg->to_media(channel_event_init{{.coder = coder::g711a}});
    rig.leg->to_media(ph_event_dtmf{.digit = '6'});
    serial_queue_run();
    EXPECT_EQ(rig.attribute("coder"), "G711A");
    EXPECT_EQ(handset->digits(), "6");

    rig.leg->play(0x04);
    rig.leg->inband_digits({.keypad = octets("b", 1)});
    serial_queue_run();
    EXPECT_EQ(handset->media().received(), "CHANNEL_INIT PH-TONE-ON");
    EXPECT_EQ(handset->digits(), "6B");

    rig.send_to_handset(sig_event_rel{});
    EXPECT_EQ(rig.to_call.received(), "SIG_REL");
    EXPECT_TRUE(rig.all_gone());
}

TEST(dect_air_leg, a_call_without_media_is_refused_and_an_answer_dropped) {
    constexpr uint8_t no_circuit = 34;
    for (const size_t channels : {0, 1}) {
        air_leg_rig rig;
        rig.forwarder.capacity = channels;
        EXPECT_FALSE(rig.call_from_handset());
        EXPECT_TRUE(rig.air.refusal.is(no_circuit));
        EXPECT_EQ(rig.to_call.received(), "SIG_REL");
        const fake_call_ptr handset = rig.call_to_handset();
        handset->alert();
        handset->answer();
        EXPECT_EQ(rig.to_call.received(), "");
        // Now there are free channels, and the handset reports ringing again.
        rig.forwarder.capacity = 2;
        handset->alert();
        EXPECT_EQ(rig.to_call.received(), "SIG_ALERT CHANNEL_UNPAUSE_DONE");
        handset->hang_up();
        EXPECT_TRUE(rig.all_gone());
    }
}

TEST(dect_air_leg, a_single_cell_radio_gives_the_handset_its_ring_signal) {
    const sig_event_setup setup{.addr = ip_addr::v4(192, 0, 2, 1), .signal = {0x40}};
    for (const bool knows_all_handsets : {false, true}) {
        air_leg_rig rig;
        rig.radio.context().system_argument_zero = knows_all_handsets;
        const fake_call_ptr handset = rig.call_to_handset(setup, fty_event_call_waiting{});
        EXPECT_EQ(handset->received(), knows_all_handsets
                                           ? "SIG_SETUP(FTY_CALL_WAITING) SIG_USER_INFO"
                                           : "SIG_SETUP(FTY_CALL_WAITING)");
        EXPECT_EQ(handset->setup().addr, ip_addr());
    }
}

} // namespace tarv_os

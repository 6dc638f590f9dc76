// Tests how calls are offered, how their events are delayed, and how calls end.
#include "common/protocol/sip/call/sip_call.h"
#include "common/voip/channel_event.h"
#include "test/unit/expect_has.h"
#include "test/unit/protocol/sip/sip_rig.h"

#include <gtest/gtest.h>

namespace tarv_os {
namespace {

struct sip_call_life : testing::Test, sip_gateway_rig {
    void invite(const std::string& call_id = "c1", const char* callee = "200") {
        peer.call_id = call_id;
        peer.other = lib_string("<sip:%s@10.0.0.1>", callee);
        request("INVITE", {.body = sdp_of_peer()});
    }
    app_call& second_listener() {
        app_call& added = new_call();
        added.send(sig_event_listen{});
        return added;
    }
    // Closes the channel as the call layer must.
    static std::string received_after_channel(app_call& app) {
        EXPECT_EQ(app.channel.received(), "PH-DEACTIVATE");
        app.close_channel();
        return app.received();
    }
    static bool calls_alive(size_t count) { return mem_client_count_is("sip_call", count); }

    const sig_event_accept busy{.cause = cause_ie::of(cause_user_busy)};
};

TEST_F(sip_call_life, the_first_listener_to_accept_gets_the_call) {
    app_call& other = second_listener();
    invite();
    EXPECT_EQ(listener.received(), "SIG_SETUP");
    EXPECT_TRUE(other.last<sig_event_setup>().media.channels.equal(
        listener.last<sig_event_setup>().media.channels));

    app_call& first = accept_at(other);
    app_call& late = accept();
    EXPECT_FALSE(first.last<sig_event_accept_complete>().cancelled);
    EXPECT_TRUE(late.last<sig_event_accept_complete>().cancelled);
    EXPECT_EQ(received_after_channel(late), "SIG_ACCEPT_COMPLETE SIG_REL");
    first.send(sig_event_alert{});
    EXPECT_EQ(sent(), "180");
}

TEST_F(sip_call_life, only_the_last_refusal_counts) {
    app_call& other = second_listener();
    invite();
    other.send(sig_event_accept{.cause = cause_ie::of(cause_unallocated_number)});
    EXPECT_EQ(sent(), "");
    listener.send(busy);
    EXPECT_EQ(sent(), "486");
    EXPECT_TRUE(calls_alive(0));
}

TEST_F(sip_call_life, a_listener_is_offered_one_call_at_a_time) {
    invite("c1", "201");
    invite("c2", "202");
    EXPECT_EQ(listener.received(), "SIG_SETUP");
    EXPECT_EQ(listener.last<sig_event_setup>().cdpn.digits(), "201");
    listener.send(busy);
    EXPECT_EQ(last("486").header("Call-ID"), "c1");
    EXPECT_EQ(listener.last<sig_event_setup>().cdpn.digits(), "202");
}

TEST_F(sip_call_life, a_listener_that_stops_or_is_closed_refuses_its_calls) {
    invite("c1");
    invite("c2");
    listener.send(sig_event_listen_cancel{});
    EXPECT_EQ(listener.received(), "SIG_SETUP SIG_LISTEN_CANCEL_COMPLETE");
    EXPECT_EQ(sent(), "603 603");
    EXPECT_TRUE(calls_alive(0));

    listener.send(sig_event_listen{});
    invite("c3");
    listener.close();
    EXPECT_EQ(sent(), "603");
    EXPECT_TRUE(calls_alive(0));
}

TEST_F(sip_call_life, a_call_without_a_listener_is_refused) {
    listener.send(sig_event_listen_cancel{});
    // Requests no longer reach this interface, but the endpoint of a transfer can still offer it a
    // call.
    sip_signaling& sig_app = static_cast<sip_signaling&>(gateway);
    sip_call::create_incoming(sig_app, sip_route_kind::direct).process_net_event(sig_event_setup{});
    EXPECT_TRUE(calls_alive(1));
    serial_queue_run();
    EXPECT_TRUE(calls_alive(0));
}

TEST_F(sip_call_life, a_cancel_before_the_accept_waits_for_it) {
    invite();
    request("CANCEL");
    app_call& app = accept();
    EXPECT_TRUE(app.last<sig_event_accept_complete>().cancelled);
    app.send(sig_event_conn{.media = app_media(channels_command::select)});
    EXPECT_EQ(sent(), "");
    EXPECT_EQ(received_after_channel(app), "SIG_ACCEPT_COMPLETE SIG_REL");
    EXPECT_EQ(sent(), "487 200");
    app.close();
    EXPECT_TRUE(calls_alive(0));

    invite("c2");
    request("CANCEL");
    listener.send(busy);
    EXPECT_EQ(sent(), "487 200");
    EXPECT_TRUE(calls_alive(0));
}

TEST_F(sip_call_life, both_sides_release_at_once_and_the_call_layer_is_notified_once) {
    app_call& app = connect_incoming();
    request("BYE");
    app.send(sig_event_rel{});
    EXPECT_EQ(received_after_channel(app), "SIG_REL");
    app.send(sig_event_rel{});
    app.send(sig_event_setup{.cdpn = party_number::from_text("100")});
    EXPECT_EQ(app.received(), "");
    EXPECT_EQ(sent(), "200");
}

// ---- Delayed events

const sig_event_setup setup_without_offer{
    .cdpn = party_number::from_text("1"),
    .media = {.command = channels_command::proposal, .channel = any_channel}};
const sig_event_info digit_2{.cdpn = party_number::from_text("2")};

TEST_F(sip_call_life, a_setup_and_later_events_wait_for_the_offer) {
    app_call& app = dial(setup_without_offer);
    app.send(digit_2);
    EXPECT_EQ(sent(), "");
    app.send_media(app_media(channels_command::proposal));
    EXPECT_EQ(sent(), "INVITE INVITE");
    EXPECT_EQ(messages[0].line(), "INVITE sip:1@10.0.0.9;user=phone SIP/2.0");
    EXPECT_HAS(messages[0].body(), "m=audio 4000");
    EXPECT_EQ(messages[1].line(), "INVITE sip:12@10.0.0.9;user=phone SIP/2.0");
}

TEST_F(sip_call_life, the_wait_for_an_offer_ends_after_four_seconds) {
    dial(setup_without_offer);
    pass(4 * ticks_per_second - 1);
    EXPECT_EQ(sent(), "");
    pass(1);
    EXPECT_EQ(sent(), "INVITE");
    EXPECT_EQ(last("INVITE").body(), "");
}

TEST_F(sip_call_life, the_wait_for_a_paused_channel_is_limited) {
    dial(setup_without_offer).channel.send(channel_event_unpause{});
    pass(4 * ticks_per_second);
    EXPECT_EQ(sent(), "INVITE");
}

TEST_F(sip_call_life, a_release_discards_waiting_events) {
    app_call& app = dial(setup_without_offer);
    app.send(digit_2);
    app.send(sig_event_rel{});
    EXPECT_EQ(received_after_channel(app), "SIG_REL");
    pass(5 * ticks_per_second);
    EXPECT_EQ(sent(), "");
    app.close();
    EXPECT_TRUE(calls_alive(0));
}

// ---- State timers

TEST_F(sip_call_life, a_call_rings_here_for_three_minutes) {
    invite();
    app_call& app = accept();
    app.send(sig_event_alert{});
    pass(180 * ticks_per_second - 1);
    EXPECT_EQ(sent(), "180");
    pass(1);
    EXPECT_EQ(sent(), "408");
    EXPECT_EQ(received_after_channel(app), "SIG_ACCEPT_COMPLETE SIG_REL");
}

TEST_F(sip_call_life, a_peer_has_three_minutes_to_ring) {
    dial();
    respond("INVITE", 100);
    pass(180 * ticks_per_second - 1);
    EXPECT_EQ(sent(), "INVITE");
    pass(1);
    EXPECT_EQ(sent(), "CANCEL");
}

TEST_F(sip_call_life, an_announcement_ends_after_thirty_seconds) {
    invite();
    app_call& app = accept();
    app.send(
        sig_event_progress{.media = app_media(channels_command::select), .in_band_info = true});
    app.send(sig_event_disc{.cause = cause_ie::of(cause_user_busy), .in_band_info = true});
    pass(30 * ticks_per_second - 1);
    EXPECT_EQ(sent(), "183");
    pass(1);
    EXPECT_EQ(sent(), "486");
    EXPECT_EQ(received_after_channel(app), "SIG_ACCEPT_COMPLETE SIG_REL");
}

// ---- Owners that end early

TEST_F(sip_call_life, closing_a_call_object_releases_its_call) {
    connect_outgoing().close();
    EXPECT_EQ(sent(), "BYE");
    EXPECT_TRUE(calls_alive(1));
    respond("BYE", 200);
    EXPECT_TRUE(calls_alive(0));
}

TEST_F(sip_call_life, closing_an_interface_ends_its_calls) {
    connect_incoming();
    peer = {};
    invite("offered");
    dial();
    respond("INVITE", 180);
    dial(setup_without_offer);
    std::ignore = sent();
    ASSERT_TRUE(calls_alive(4));

    admin.send(serial_event_close{.closing = &gateway});
    const std::string sent_kinds = sent();
    for (const char* kind : {"BYE", "CANCEL"})
        EXPECT_HAS(sent_kinds, kind);
    EXPECT_EQ(std::ranges::count(messages, "offered", [](auto& m) { return m.header("Call-ID"); }),
              1);
    for (const char* name : {"sip_call", "sip_call_user", "sip_channel", "sip_client"})
        EXPECT_TRUE(mem_client_count_is(name, 0)) << name;
    pass(200 * ticks_per_second);
}

} // namespace
} // namespace tarv_os

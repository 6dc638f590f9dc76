// Holds and retrievals by the peer, by the call layer, and by programs of the peer's user.
#include "test/unit/expect_has.h"
#include "test/unit/protocol/sip/call/talking_rig.h"

#include <gtest/gtest.h>

namespace tarv_os {

namespace {

using enum channels_command;

// The direction of the last stream.
std::string direction_of(const sip_sent& message) {
    const std::string body = message.body();
    const size_t at = body.rfind("a=") + 2;
    return body.substr(at, body.find('\r', at) - at);
}

// ---- The call layer holds and retrieves the peer

TEST(sip_hold, the_peer_is_held_and_retrieved_with_a_new_port) {
    talking_rig rig;
    rig.app.send_facility(fty_event_remote_hold{});
    EXPECT_TRUE(rig.last("INVITE").body().ends_with("a=inactive\r\n"));
    // The retrieval waits for the answer to the hold.
    rig.app.send_facility(fty_event_remote_retrieve{});
    EXPECT_EQ(rig.app.received(), "");
    rig.peer_answers("inactive");
    EXPECT_EQ(rig.app.received(), "SIG_FACILITY(FTY_REMOTE_HOLD_RESULT) SIG_CHANNELS "
                                  "SIG_FACILITY(FTY_REMOTE_RETRIEVE_RESULT)");

    rig.app.send_media(app_media(proposal, 4002));
    const std::string offer = rig.last("INVITE").body();
    EXPECT_HAS(offer, "m=audio 4002 ");
    EXPECT_TRUE(offer.ends_with("a=sendrecv\r\n"));
    rig.peer_answers();
    EXPECT_EQ(rig.sent(), "INVITE ACK INVITE ACK");
    EXPECT_EQ(rig.app.received(), "SIG_FACILITY(FTY_REMOTE_RETRIEVE_RESULT) SIG_CHANNELS");
    EXPECT_EQ(rig.app.last<sig_event_channels>().media.command, select);
}

TEST(sip_hold, the_peer_is_notified_of_a_hold_as_configured) {
    const struct {
        const char *options, *answer, *directions;
    } cases[] = {
        {"", "recvonly", "sendonly sendrecv "},
        {"/hold-notify-as-inactive", "inactive", "inactive sendrecv "},
        {"/no-hr-notify", "", ""},
    };
    for (const auto& c : cases) {
        talking_rig rig(c.options);
        rig.app.send_facility(fty_event_hold_notify{});
        if (*c.answer)
            rig.peer_answers(c.answer);
        rig.app.send_facility(fty_event_retrieve_notify{});
        if (str::contains(rig.app.received(), "SIG_CHANNELS"))
            rig.app.send_media(app_media(proposal));
        std::ignore = rig.sent();
        std::string directions;
        for (const sip_sent& message : rig.messages)
            if (message.kind() == "INVITE")
                directions += message.data.substr(message.data.rfind("a=") + 2, 8) + " ";
        EXPECT_EQ(directions, c.directions) << c.options;
    }
}

TEST(sip_hold, the_offer_for_a_retrieval_may_answer_an_offerless_invite) {
    talking_rig rig;
    rig.begin_retrieval();
    rig.request("INVITE");
    rig.app.send_media(app_media(proposal, 4002));
    const std::string offer = rig.last("200").body();
    EXPECT_HAS(offer, "m=audio 4002 ");
    EXPECT_TRUE(offer.ends_with("a=sendrecv\r\n"));
    std::ignore = rig.app.received();
    rig.request("ACK", rig.peer.changed_media());
    rig.pass(7 * ticks_per_second);
    EXPECT_EQ(rig.sent(), "INVITE ACK 200");
    EXPECT_EQ(rig.app.received(), "SIG_CHANNELS");
    EXPECT_EQ(rig.app.last<sig_event_channels>().media.command, select);
}

TEST(sip_hold, a_hold_ends_even_without_a_new_offer_from_the_call_layer) {
    talking_rig rig;
    rig.begin_retrieval();
    rig.pass(6 * ticks_per_second);
    EXPECT_EQ(rig.sent(), "INVITE ACK INVITE");
    const std::string offer = rig.last("INVITE").body();
    EXPECT_HAS(offer, "m=audio 4000 ");
    EXPECT_TRUE(offer.ends_with("a=sendrecv\r\n")) << offer;
}

// After a transfer, the new party may answer just before the time for its offer is over.
TEST(sip_hold, a_late_request_for_an_offer_ends_a_hold_like_an_offer) {
    for (const auto asked : {request, proposal}) {
        talking_rig rig;
        rig.begin_retrieval();
        rig.pass(6 * ticks_per_second - 1);
        rig.app.send_media(asked == request ? media_of("", request) : app_media(proposal, 4002));
        rig.pass(5);
        rig.peer_answers("", 6100);
        EXPECT_EQ(rig.app.last<sig_event_channels>().media.command,
                  asked == request ? proposal : select);
        if (asked == request)
            rig.app.send_media(app_media(select, 4002));
        EXPECT_EQ(rig.sent(), "INVITE ACK INVITE ACK");
        const sip_sent& description = rig.last(asked == request ? "ACK" : "INVITE");
        EXPECT_HAS(description.body(), "m=audio 4002 ") << description.data;
    }
}

// While the peer answers, the retrieval replaces the second hold, which was never signalled.
TEST(sip_hold, a_retrieval_ends_both_holds_of_the_call_layer) {
    talking_rig rig;
    rig.app.send_facility(fty_event_hold_notify{});
    rig.app.send_facility(fty_event_remote_hold{});
    rig.app.send_facility(fty_event_remote_retrieve{});
    rig.peer_answers("recvonly");
    rig.app.send_media(app_media(proposal, 4002));
    EXPECT_EQ(rig.sent(), "INVITE ACK INVITE");
    EXPECT_EQ(direction_of(rig.last("INVITE")), "sendrecv");
}

TEST(sip_hold, a_delayed_hold_notice_and_a_delayed_hold_both_end) {
    talking_rig rig;
    rig.app.send_facility(fty_event_hold_notify{});
    rig.app.send_facility(fty_event_retrieve_notify{});
    rig.app.send_facility(fty_event_remote_hold{});
    rig.app.send_facility(fty_event_remote_retrieve{});
    rig.peer_answers("recvonly");
    EXPECT_TRUE(rig.last("INVITE").body().ends_with("a=sendrecv\r\n"));
}

// The other party changes from "inactive" to "sendonly" while the peer answers.
TEST(sip_hold, a_hold_by_notice_follows_the_retrieval_before_it) {
    talking_rig rig;
    rig.app.send_media(app_media(proposal, 4002));
    rig.app.send_facility(fty_event_remote_retrieve{});
    rig.app.send_facility(fty_event_hold_notify{});
    rig.peer_answers();
    EXPECT_EQ(rig.sent(), "INVITE ACK");
    rig.app.send_media(app_media(proposal, 4004));
    rig.peer_answers();
    EXPECT_EQ(rig.sent(), "INVITE ACK INVITE");
    EXPECT_EQ(direction_of(rig.last("INVITE")), "sendonly");
}

// The new hold ends before it could be signalled, so it must not be signalled later.
TEST(sip_hold, a_hold_that_waits_ends_with_its_retrieval) {
    for (const bool by_client : {false, true}) {
        SCOPED_TRACE(by_client ? "a client of the peer's user" : "the other party");
        talking_rig rig;
        if (by_client) {
            rig.begin_retrieval();
            rig.app.channel.send(channel_event_pause{});
        } else {
            rig.app.send_media({.command = request});
            rig.app.send_facility(fty_event_hold_notify{});
            rig.app.channel.send(channel_event_pause{});
            rig.app.send_facility(fty_event_retrieve_notify{});
        }
        rig.end_pause();
        rig.peer_answers();
        rig.peer_answers();
        EXPECT_EQ(direction_of(rig.last("INVITE")), "sendrecv");
    }
}

// The call layer answers an offer of the held peer, which ends the hold before the retrieval is
// signalled.
TEST(sip_hold, a_retrieval_signalled_in_an_answer_is_not_offered_again) {
    talking_rig rig;
    rig.app.send_facility(fty_event_hold_notify{});
    rig.peer_answers("recvonly");
    rig.app.send_media({.command = request});
    rig.peer_answers();
    rig.app.send_media(app_media(select, 4002));
    EXPECT_TRUE(rig.last("ACK").body().ends_with("a=sendrecv\r\n"));
    rig.app.send_facility(fty_event_retrieve_notify{});
    EXPECT_EQ(rig.sent(), "INVITE ACK INVITE ACK");
}

// A phone on hold may refresh its session with its last SDP, which describes the hold.
TEST(sip_hold, a_refresh_during_the_retrieval_does_not_prolong_the_hold) {
    for (const bool by_notice : {false, true}) {
        SCOPED_TRACE(by_notice ? "its refresh has met the notice" : "the call layer is asked");
        talking_rig rig;
        const sip_extra held = rig.peer.changed_media(by_notice ? "recvonly" : "inactive");
        rig.app.send_facility(by_notice ? event(fty_event_hold_notify{})
                                        : event(fty_event_remote_hold{}));
        rig.respond("INVITE", 200, held);
        rig.app.send_facility(by_notice ? event(fty_event_retrieve_notify{})
                                        : event(fty_event_remote_retrieve{}));
        if (by_notice)
            rig.respond("INVITE", 491);
        std::ignore = rig.sent();
        rig.request("INVITE", held);
        EXPECT_EQ(rig.sent(), "491");
        rig.request("ACK");
        if (by_notice)
            rig.pass(ticks_per_second / 2);
        else
            rig.app.send_media(app_media(proposal, 4002));
        EXPECT_EQ(rig.sent(), "INVITE");
        EXPECT_EQ(direction_of(rig.last("INVITE")), "sendrecv");
    }
}

// Devices of the same vendor don't retry over TCP, so their refresh isn't rejected.
TEST(sip_hold, a_refresh_that_repeats_the_hold_does_not_stop_the_retrieval) {
    for (const char* direction : {"inactive", "recvonly", "sendonly"}) {
        SCOPED_TRACE(direction);
        sip_gateway_rig rig("", {}, sip_protocol::tcp);
        const sip_extra held = rig.peer.changed_media(direction);
        app_call& app = rig.connect_incoming();
        app.send_facility(fty_event_remote_hold{});
        rig.respond("INVITE", 200, held);
        app.send_facility(fty_event_remote_retrieve{});
        std::ignore = app.received();
        rig.request("INVITE", held);
        app.send_media(app_media(proposal));
        EXPECT_EQ(app.received(), "SIG_CHANNELS SIG_CHANNELS"); // no hold
        std::ignore = rig.sent();
        rig.request("ACK");
        EXPECT_EQ(rig.sent(), "INVITE");
        EXPECT_EQ(direction_of(rig.last("INVITE")), "sendrecv");
    }
}

// The call layer still has to tell the peer that its hold is over.
TEST(sip_hold, a_cancelled_offer_does_not_stop_the_retrieval) {
    talking_rig rig;
    rig.begin_retrieval();
    rig.peer_offers();
    std::ignore = rig.sent();
    rig.request("CANCEL");
    rig.request("ACK");
    EXPECT_EQ(rig.sent(), "487 200 INVITE");
    EXPECT_EQ(direction_of(rig.last("INVITE")), "sendrecv");
}

// The peer holds the call, too. While it is retrieved, the peer's description of its hold gets 491.
TEST(sip_hold, another_hold_ends_a_retrieval_that_waits_for_an_offer) {
    for (const bool media_end_first : {true, false}) {
        SCOPED_TRACE(media_end_first);
        talking_rig rig;
        rig.begin_retrieval();
        if (media_end_first)
            rig.app.send_media({.command = close});
        rig.app.send_facility(fty_event_remote_hold{});
        if (!media_end_first)
            rig.app.send_media({.command = close});
        std::ignore = rig.sent();
        rig.peer_offers("sendonly");
        rig.app.send_media({.command = close});
        EXPECT_EQ(rig.sent(), "200");
    }
}

TEST(sip_hold, a_call_that_ends_during_its_retrieval_is_not_retrieved) {
    talking_rig rig;
    rig.begin_retrieval();
    rig.app.send(sig_event_rel{});
    rig.pass(7 * ticks_per_second); // a retrieval sends its INVITE after six seconds at the latest
    EXPECT_LACKS(rig.sent(), "BYE INVITE");
}

// The peer's user may transfer the held party to a phone that still rings. This ends the hold, but
// new media come only with the answer.
TEST(sip_hold, a_held_call_does_not_end_without_media) {
    const std::vector<std::string> cases[] = {
        {}, {"sendonly"}, {"inactive"}, {"sendonly", "sendrecv"}, {"inactive", "sendrecv"}};
    for (const std::vector<std::string>& offers : cases) {
        talking_rig rig;
        for (const std::string& direction : offers) {
            rig.peer_offers(direction);
            rig.request("ACK");
        }
        std::ignore = rig.sent();
        rig.app.channel.send(channel_event_media_config_failed{});
        EXPECT_EQ(rig.sent(), offers.empty() ? "BYE" : "");
    }
}

// During a hold, the other party may have chosen the codecs already. It then gets no answer.
TEST(sip_hold, a_port_that_the_other_party_missed_reaches_it_with_the_next_offer) {
    talking_rig rig;
    rig.app.send_facility(fty_event_hold_notify{});
    rig.peer_answers("recvonly");
    rig.app.send_media(app_media(select, 4002));
    std::ignore = rig.app.received();
    const sip_extra moved = rig.peer.changed_media("recvonly", 6100);
    rig.respond("INVITE", 200, moved);
    EXPECT_EQ(rig.app.received(), "");
    rig.request("INVITE", moved);
    EXPECT_EQ(rig.app.received(), "SIG_CHANNELS");
}

// The answer to the held phone's new port comes from the holding party, and says "sendonly".
TEST(sip_hold, a_phone_held_as_inactive_is_retrieved_after_it_has_changed_its_port) {
    talking_rig rig("/hold-notify-as-inactive");
    rig.app.send_facility(fty_event_hold_notify{});
    rig.peer_answers("inactive");
    rig.peer_offers("", 6100);
    rig.app.send_media(sdp_media("m=audio 4000 RTP/AVP 8;a=sendonly", select));
    rig.request("ACK");
    std::ignore = rig.sent();
    rig.app.send_facility(fty_event_retrieve_notify{});
    rig.app.send_media(app_media(proposal));
    ASSERT_EQ(rig.sent(), "INVITE");
    EXPECT_HAS(rig.last("INVITE").body(), "a=sendrecv");
}

// An offer of "sendrecv" would make a held peer with ICE check closed ports, and then end the call.
TEST(sip_hold, with_ice_an_offer_that_a_held_peer_has_requested_keeps_the_hold) {
    for (const bool with_ice : {false, true}) {
        SCOPED_TRACE(with_ice);
        talking_rig rig;
        rig.app.send_facility(fty_event_hold_notify{});
        rig.peer_answers("recvonly");
        rig.request("INVITE");
        call_media offer = app_media(proposal, 4002);
        if (with_ice) {
            channels own = channels::decode(offer.channels);
            own.audio.candidates = {{.addr = ip_addr::v4(10, 0, 0, 2), .rtp_port = 4002}};
            offer.channels = own.encode();
        }
        rig.app.send_media(offer);
        EXPECT_EQ(direction_of(rig.last("200")), with_ice ? "sendonly" : "sendrecv");
    }
}

// ---- A program holds by pausing the media

// The client holds the call again before its last retrieval is complete.
TEST(sip_hold, a_pause_during_an_offerless_invite_answers_with_a_hold) {
    for (const bool peer_has_offered : {false, true}) {
        talking_rig rig;
        rig.app.send_media({.command = request});
        if (peer_has_offered)
            rig.peer_answers();
        rig.app.channel.send(channel_event_pause{});
        if (!peer_has_offered)
            rig.peer_answers();
        rig.pass(7 * ticks_per_second);
        EXPECT_EQ(rig.sent(), "INVITE ACK");
        EXPECT_EQ(direction_of(rig.last("ACK")), "sendonly");
    }
}

// Without the second INVITE, the peer's user would be heard.
TEST(sip_hold, a_pause_after_our_offer_is_signalled_when_the_peer_has_answered) {
    for (const bool still_paused : {true, false}) {
        talking_rig rig;
        rig.app.send_media(app_media(proposal, 4002));
        rig.app.channel.send(channel_event_pause{});
        if (!still_paused)
            rig.end_pause();
        std::ignore = rig.sent();
        rig.peer_answers();
        EXPECT_EQ(rig.sent(), "ACK INVITE");
        EXPECT_EQ(direction_of(rig.last("INVITE")), still_paused ? "sendonly" : "sendrecv");
    }
}

// The call layer hasn't made its offer yet after the retrieval by a client, which holds again.
TEST(sip_hold, a_pause_right_after_a_retrieval_is_signalled_with_the_earlier_media) {
    talking_rig rig;
    rig.app.channel.send(channel_event_pause{});
    rig.app.channel.send(channel_event_unpause{});
    rig.peer_answers("recvonly");
    rig.app.channel.send(channel_event_pause{});
    EXPECT_EQ(rig.sent(), "INVITE ACK INVITE");
    EXPECT_EQ(direction_of(rig.last("INVITE")), "sendonly");
}

// The call layer's next offer tells the peer of the new media.
TEST(sip_hold, a_pause_that_ends_before_the_ack_is_not_signalled) {
    talking_rig rig;
    rig.peer_offers({}, 6006);
    rig.app.send_media(app_media(select, 4002));
    rig.app.channel.send(channel_event_pause{});
    rig.app.channel.send(channel_event_unpause{});
    std::ignore = rig.sent();
    rig.request("ACK");
    EXPECT_EQ(rig.sent(), "");
}

// The other party has ended its hold, but a program of the user still holds the call. A phone may
// refuse an offer that lacks its streams, and the refusal would end the call.
TEST(sip_hold, a_paused_call_is_refreshed_with_an_offer_after_a_retrieval) {
    const std::string print = ";a=fingerprint:sha-256 " + std::string(95, 'A');
    channels with_dtls = record_of("G711A");
    with_dtls.audio = {.fingerprint = {byte_view("0123456789abcdef0123456789abcdef")},
                       .usr = "user"};
    const struct {
        call_media offer;
        std::string answer, refresh;
    } cases[] = {
        {sdp_media("m=audio 4002 RTP/SAVP 8;" + crypto_line + ";m=audio 4004 RTP/AVP 8", proposal),
         "m=audio 0 RTP/SAVP 8;m=audio 6000 RTP/AVP 8",
         "m=audio 4002 RTP/SAVP 8;a=inactive;m=audio 4004 RTP/AVP 8;a=inactive"},
        {{.channels = with_dtls.encode(), .command = proposal, .channel = any_channel},
         "m=audio 6000 UDP/TLS/RTP/SAVP 8;a=setup:active" + print,
         "m=audio 4000 UDP/TLS/RTP/SAVP 8;a=inactive;a=ice-ufrag:user;a=setup:actpass"},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.refresh);
        sip_gateway_rig rig;
        sip_extra answer = offering(c.answer);
        answer.headers = "Session-Expires: 90;refresher=uac\r\n";
        app_call& app = rig.connect_outgoing(c.offer, answer);
        app.send_facility(fty_event_remote_hold{});
        rig.respond("INVITE", 200, offering(c.answer + ";a=inactive", 2));
        app.channel.send(channel_event_pause{});
        app.send_facility(fty_event_remote_retrieve{});
        std::ignore = rig.sent();
        rig.pass(45 * ticks_per_second);
        EXPECT_EQ(rig.sent(), "INVITE");
        EXPECT_EQ(lines_of(rig.last("INVITE").body(), {"m=", "a=inactive", "a=ice", "a=setup"}),
                  c.refresh);
    }
}

// The client retrieves the call before the peer has answered the offer of the music.
TEST(sip_hold, offers_keep_the_streams_of_an_answer_that_is_ignored) {
    talking_rig rig;
    rig.app.send_media(sdp_media("m=audio 4002 RTP/AVP 8;m=audio 4004 RTP/AVP 0", proposal));
    rig.app.channel.send(channel_event_unpause{});
    rig.respond("INVITE", 200, offering("m=audio 6000 RTP/AVP 8;m=audio 0 RTP/AVP 0", 2));
    const uint32_t ref = rig.app.channel.last<channel_event_unpause_ack>().ref;
    rig.app.channel.send(channel_event_unpause_done{ref, record_of("G711A").encode()});
    EXPECT_EQ(lines_of(rig.last("INVITE").body()), "m=audio 4000 RTP/AVP 8 13;m=audio 0 RTP/AVP 0");
}

// ---- The peer holds and retrieves

// The phone's INVITE, or its vendor, shows that programs can steer the phone.
TEST(sip_hold, a_phone_that_has_dialled_retrieves_its_own_hold_on_request) {
    for (const std::string headers :
         {"Allow-Events: talk, hold\r\n", "User-Agent: tarvelonics\r\n", ""}) {
        SCOPED_TRACE(headers);
        talking_rig rig("", headers);
        rig.app.send_facility(fty_event_tarvelonics_remote_control{});
        EXPECT_EQ(rig.sent(), "");
        rig.peer_offers("sendonly");
        rig.request("ACK");
        std::ignore = rig.sent();
        rig.app.send_facility(fty_event_tarvelonics_remote_control{});
        EXPECT_EQ(rig.sent(), headers.empty() ? "" : "NOTIFY");
    }
}

TEST(sip_hold, a_holding_peer_can_close_its_media_in_an_answer) {
    talking_rig rig;
    rig.peer_offers("sendonly");
    rig.request("ACK");
    rig.app.send_media(app_media(proposal, 4002));
    std::ignore = rig.app.received();
    rig.peer_answers("inactive");
    EXPECT_EQ(rig.app.received(), "SIG_FACILITY(FTY_REMOTE_HOLD) SIG_CHANNELS");
}

TEST(sip_hold, a_holding_peer_can_retrieve_by_the_offer_that_it_is_asked_for) {
    talking_rig rig;
    rig.peer_offers("inactive");
    rig.request("ACK");
    rig.app.send_media({.command = request});
    std::ignore = rig.app.received();
    rig.peer_answers();
    EXPECT_EQ(rig.app.received(), "SIG_FACILITY(FTY_REMOTE_RETRIEVE) SIG_CHANNELS");
}

// The peer has refused our own retrieval before, so it wasn't clear whether it still held the call.
TEST(sip_hold, a_holding_peer_can_retrieve_by_the_answer_in_its_ack) {
    talking_rig rig;
    rig.peer_offers("sendonly");
    rig.request("ACK");
    rig.begin_retrieval();
    rig.app.send_media(app_media(proposal, 4002));
    rig.respond("INVITE", 504);
    rig.request("INVITE");
    rig.app.send_media(app_media(proposal, 4002));
    std::ignore = rig.app.received();
    rig.request("ACK", rig.peer.changed_media());
    EXPECT_EQ(rig.app.received(), "SIG_FACILITY(FTY_RETRIEVE_NOTIFY) SIG_CHANNELS");
}

// Some parties close their media while they are on hold, and others while they hold.
TEST(sip_hold, a_retrieval_needs_no_answer_of_a_party_that_holds_with_closed_media) {
    for (const bool both_hold : {false, true}) {
        SCOPED_TRACE(both_hold);
        talking_rig rig;
        rig.peer_offers("inactive");
        rig.request("ACK");
        if (both_hold) {
            rig.app.send_facility(fty_event_hold_notify{});
            rig.peer_answers("inactive");
        }
        rig.app.send_media({.command = close});
        std::ignore = rig.sent();
        std::ignore = rig.app.received();
        rig.peer_offers("", 6100);
        EXPECT_EQ(rig.sent(), both_hold ? "200" : "");
        EXPECT_EQ(rig.app.received(), both_hold ? "SIG_FACILITY(FTY_REMOTE_RETRIEVE)"
                                                : "SIG_FACILITY(FTY_REMOTE_RETRIEVE) SIG_CHANNELS");
        if (both_hold) {
            EXPECT_EQ(direction_of(rig.last("200")), "sendonly");
        }
    }
}

// A relay may hold with the SDP of one party and retrieve with the SDP of another. Both can have
// the same version.
TEST(sip_hold, a_retrieval_with_another_origin_is_no_repetition_of_the_hold) {
    talking_rig rig;
    std::ignore = rig.app.received();
    for (const auto& [id, direction, told] :
         {std::tuple('5', "sendonly", "SIG_FACILITY(FTY_HOLD_NOTIFY)"),
          {'7', "sendrecv", "SIG_FACILITY(FTY_RETRIEVE_NOTIFY)"}}) {
        std::string offer = sdp_of_peer(3, lib_string("a=%s\r\n", direction));
        offer[offer.find("o=- ") + 4] = id;
        rig.receive(rig.peer.request("INVITE", {.body = offer}));
        rig.request("ACK");
        EXPECT_EQ(rig.app.received(), told);
    }
}

// If the other party went on with the former credentials, the call would end.
TEST(sip_hold, new_ice_credentials_in_a_hold_reach_the_other_party) {
    for (const auto& [ice_user, received] :
         {std::pair("first", "SIG_FACILITY(FTY_HOLD_NOTIFY)"),
          {"second", "SIG_FACILITY(FTY_HOLD_NOTIFY) SIG_CHANNELS"}}) {
        talking_rig rig;
        rig.request("INVITE", {.body = sdp_of_peer(2, "a=ice-ufrag:first\r\n")});
        call_media answer = app_media(select);
        channels own = channels::decode(answer.channels);
        own.audio.usr = "own";
        answer.channels = own.encode();
        rig.app.send_media(answer);
        rig.request("ACK");
        std::ignore = rig.app.received();
        rig.request("INVITE", {.body = sdp_of_peer(
                                   3, lib_string("a=sendonly\r\na=ice-ufrag:%s\r\n", ice_user))});
        EXPECT_EQ(rig.app.received(), received);
    }
}

// The phone knows that it was retrieved, so now it limits its audio for a reason of its own.
TEST(sip_hold, a_phone_can_stop_sending_after_an_earlier_hold) {
    sip_gateway_rig rig;
    app_call& app = rig.connect_incoming();
    app.send_facility(fty_event_hold_notify{});
    rig.peer_answers("recvonly");
    app.send_facility(fty_event_retrieve_notify{});
    rig.peer_answers("sendrecv");
    rig.peer_offers("recvonly", 6100);
    const packet_list& passed_on = app.last<sig_event_channels>().media.faststart;
    EXPECT_EQ(direction_of({passed_on.begin()->str()}), "recvonly");
    app.send_media(app_media(select));
    std::ignore = rig.sent();
    rig.request("ACK");
    EXPECT_EQ(rig.sent(), "");
}

// ---- Both sides hold

// The end of each hold is signalled, even while the other hold lasts.
TEST(sip_hold, both_sides_hold_and_each_ends_its_own_hold) {
    for (const bool peer_first : {true, false}) {
        SCOPED_TRACE(peer_first ? "the peer retrieves first" : "the call layer retrieves first");
        talking_rig rig;
        std::string directions;
        const auto peer_says = [&](const char* direction) {
            rig.peer_offers(direction);
            directions += direction_of(rig.last("200")) + " ";
            rig.request("ACK");
        };
        const auto app_says = [&](event notice, const char* answer) {
            rig.app.send_facility(std::move(notice));
            directions += direction_of(rig.last("INVITE")) + " ";
            rig.peer_answers(answer);
        };
        peer_says("sendonly");
        app_says(fty_event_hold_notify{}, "sendonly");
        if (peer_first)
            peer_says("sendrecv");
        app_says(fty_event_retrieve_notify{}, peer_first ? "sendrecv" : "sendonly");
        if (!peer_first)
            peer_says("sendrecv");
        EXPECT_EQ(directions, peer_first ? "recvonly recvonly sendrecv sendrecv "
                                         : "recvonly recvonly recvonly sendrecv ");
        EXPECT_EQ(rig.app.received(),
                  "SIG_FACILITY(FTY_HOLD_NOTIFY) SIG_FACILITY(FTY_RETRIEVE_NOTIFY)");
    }
}

// A phone's own hold counts even if the other party, or a client of its user, holds the call.
TEST(sip_hold, a_peer_on_hold_can_hold_and_retrieve) {
    enum class holder : uint8_t { other_party, by_request, client, client_after_both };
    for (const holder who :
         {holder::other_party, holder::by_request, holder::client, holder::client_after_both}) {
        SCOPED_TRACE(static_cast<int>(who));
        talking_rig rig;
        if (who == holder::other_party)
            rig.app.send_facility(fty_event_hold_notify{});
        else if (who == holder::by_request)
            rig.app.send_facility(fty_event_remote_hold{});
        else
            rig.app.channel.send(channel_event_pause{});
        rig.peer_answers(who == holder::by_request ? "inactive" : "recvonly");
        if (who == holder::client_after_both)
            rig.begin_retrieval();
        std::ignore = rig.app.received();
        for (const auto& [direction, event] :
             {std::pair("sendonly", "SIG_FACILITY(FTY_HOLD_NOTIFY)"),
              {"sendonly", ""},
              {"sendrecv", "SIG_FACILITY(FTY_RETRIEVE_NOTIFY)"}}) {
            rig.peer_offers(direction);
            const std::string events = rig.app.received();
            EXPECT_EQ(events.substr(0, events.find(" SIG_CHANNELS")), event);
            if (who == holder::client_after_both)
                rig.app.send_media({.command = close}); // there are no media to offer
            rig.request("ACK");
        }
    }
}

// A phone on hold may limit its media to "inactive". If it has offered "sendrecv" before, it holds
// the call, even if it has given the same description in an answer.
TEST(sip_hold, a_peer_on_hold_can_hold_with_inactive) {
    talking_rig rig;
    rig.app.send_facility(fty_event_remote_hold{});
    rig.peer_answers("inactive");
    std::ignore = rig.app.received();
    const auto offers = [&](const sip_extra& description) {
        rig.request("INVITE", description);
        rig.request("ACK");
        return rig.app.received();
    };
    EXPECT_EQ(offers(rig.peer.changed_media("inactive")), "");
    EXPECT_EQ(offers(rig.peer.changed_media()), "");
    const sip_extra inactive = rig.peer.changed_media("inactive");
    rig.app.send_media(app_media(proposal, 4002));
    rig.respond("INVITE", 200, inactive);
    EXPECT_EQ(rig.app.received(), "SIG_CHANNELS");
    EXPECT_EQ(offers(inactive), "SIG_FACILITY(FTY_HOLD_NOTIFY)");
    EXPECT_EQ(offers(inactive), "");
    EXPECT_EQ(offers(rig.peer.changed_media()), "SIG_FACILITY(FTY_RETRIEVE_NOTIFY)");
}

TEST(sip_hold, a_peer_on_hold_can_hold_by_the_offer_that_it_is_asked_for) {
    talking_rig rig;
    rig.app.send_facility(fty_event_hold_notify{});
    rig.peer_answers("recvonly");
    rig.app.send_media({.command = request});
    std::ignore = rig.app.received();
    rig.peer_answers("sendonly");
    EXPECT_HAS(rig.app.received(), "SIG_FACILITY(FTY_HOLD_NOTIFY)");
}

// Some phones fall silent on hold, and then repeat that description to refresh the session. Without
// a session timer, the phone holds, too. Here the call has no DTMF, which is removed from their
// SDP.
TEST(sip_hold, a_silent_peer_on_hold_does_not_hold_by_refreshing_the_session) {
    for (const bool has_timer : {true, false}) {
        sip_gateway_rig rig;
        rig.request("INVITE",
                    {has_timer ? "Supported: timer\r\nSession-Expires: 90;refresher=uac\r\n" : "",
                     sdp_of_peer()});
        app_call& app = rig.accept();
        app.channel.send(channel_event_init{{.coder = coder::g711a, .no_rtp_dtmf = true}});
        app.send(sig_event_conn{.media = app_media(channels_command::select)});
        rig.peer.join(rig.last("200"));
        rig.request("ACK");
        app.send_facility(fty_event_hold_notify{});
        const sip_extra silence{.body =
                                    sdp_at("10.0.0.9", "m=audio 6000 RTP/AVP 8 101;a=inactive", 2)};
        rig.respond("INVITE", 200, silence);
        std::ignore = app.received();
        rig.request("INVITE", silence);
        EXPECT_EQ(app.received(), has_timer ? "" : "SIG_FACILITY(FTY_REMOTE_HOLD)");
        rig.request("ACK");
        app.send_facility(fty_event_retrieve_notify{});
        EXPECT_EQ(direction_of(rig.last("INVITE")), "sendrecv");
    }
}

// Some phones never change the version of their SDP, so a hold may repeat an earlier answer.
TEST(sip_hold, a_silent_peer_on_hold_can_hold_after_it_has_offered_to_talk) {
    talking_rig rig;
    rig.app.send_facility(fty_event_hold_notify{});
    const sip_extra silence = rig.peer.changed_media("inactive");
    rig.respond("INVITE", 200, silence);
    rig.peer_offers("sendrecv");
    rig.request("ACK");
    std::ignore = rig.app.received();
    rig.request("INVITE", silence);
    EXPECT_EQ(rig.app.received(), "SIG_FACILITY(FTY_REMOTE_HOLD)");
}

// Some phones on hold describe what they would like even if our offer is "inactive", and others
// fall silent. The same description counts if it comes as an offer.
TEST(sip_hold, answers_of_a_peer_on_hold_neither_hold_nor_retrieve) {
    const std::string retrieves = "SIG_FACILITY(FTY_REMOTE_RETRIEVE)";
    const struct {
        const char *held, *answered;
        std::string events;
    } cases[] = {
        {"inactive", "sendonly", retrieves + " SIG_FACILITY(FTY_HOLD_NOTIFY) SIG_CHANNELS"},
        {"inactive", "sendrecv", retrieves + " SIG_CHANNELS"},
        {"sendonly", "inactive", ""}};
    for (const auto& [held, answered, events] : cases) {
        talking_rig rig;
        rig.app.send_facility(fty_event_hold_notify{});
        rig.peer_answers("recvonly");
        rig.peer_offers(held);
        rig.request("ACK");
        std::ignore = rig.app.received();
        rig.app.send_media(app_media(proposal, 4002));
        const sip_extra description = rig.peer.changed_media(answered);
        rig.respond("INVITE", 200, description);
        EXPECT_EQ(rig.app.received(), "SIG_CHANNELS") << answered;
        rig.request("INVITE", description);
        EXPECT_EQ(rig.app.received(), events) << answered;
    }
}

// The other party holds, too, and plays music to the peer.
TEST(sip_hold, a_peer_that_held_with_inactive_can_answer_with_sendonly) {
    talking_rig rig;
    rig.peer_offers("inactive");
    rig.request("ACK");
    rig.app.send_facility(fty_event_hold_notify{});
    rig.peer_answers("inactive");
    rig.app.send_media(sdp_media("m=audio 4002 RTP/AVP 8", proposal));
    std::ignore = rig.app.received();
    rig.peer_answers("sendonly");
    EXPECT_EQ(rig.app.received(), "SIG_FACILITY(FTY_REMOTE_RETRIEVE) SIG_FACILITY(FTY_HOLD_NOTIFY) "
                                  "SIG_CHANNELS");
}

// A phone that is on hold offers to receive only, even if it ends its own hold.
TEST(sip_hold, a_held_peer_retrieves_with_recvonly) {
    const auto retrieve = [](talking_rig& rig) {
        std::ignore = rig.app.received();
        rig.peer_offers("recvonly");
        EXPECT_EQ(direction_of(rig.last("200")), "sendonly");
        std::ignore = rig.sent();
        rig.request("ACK");
    };
    {
        SCOPED_TRACE("the call layer still holds");
        talking_rig rig;
        rig.peer_offers("sendonly");
        rig.request("ACK");
        rig.app.send_facility(fty_event_hold_notify{});
        rig.peer_answers("sendonly");
        retrieve(rig);
        EXPECT_EQ(rig.app.received(), "SIG_FACILITY(FTY_RETRIEVE_NOTIFY)");
        EXPECT_EQ(rig.sent(), "");
    }
    {
        SCOPED_TRACE("the call layer has retrieved");
        talking_rig rig;
        rig.app.send_facility(fty_event_hold_notify{});
        rig.peer_answers("recvonly");
        rig.peer_offers("inactive");
        rig.request("ACK");
        rig.app.send_facility(fty_event_retrieve_notify{});
        rig.peer_answers("inactive");
        retrieve(rig);
        EXPECT_EQ(rig.sent(), "INVITE");
        EXPECT_EQ(direction_of(rig.last("INVITE")), "sendrecv");
    }
}

// The other party has closed its media, so the peer must not expect any.
TEST(sip_hold, the_call_layer_still_holds_after_the_peer_has_retrieved) {
    const std::pair<event, const char*> holds[] = {{fty_event_remote_hold{}, "inactive"},
                                                   {fty_event_hold_notify{}, "sendonly"}};
    for (const auto& [hold, answer] : holds) {
        SCOPED_TRACE(answer);
        talking_rig rig;
        rig.peer_offers("inactive");
        rig.request("ACK");
        rig.app.send_facility(hold.clone());
        rig.peer_answers("inactive");
        rig.peer_offers();
        EXPECT_EQ(direction_of(rig.last("200")), answer);
    }
}

// A peer on hold may offer "inactive" without holding the call itself.
TEST(sip_hold, a_retrieval_asks_a_peer_with_inactive_media_whether_it_holds) {
    talking_rig rig;
    rig.app.send_facility(fty_event_hold_notify{});
    rig.peer_answers("inactive");
    rig.peer_offers("inactive");
    rig.request("ACK");
    std::ignore = rig.app.received();
    rig.app.send_facility(fty_event_retrieve_notify{});
    EXPECT_EQ(direction_of(rig.last("INVITE")), "sendrecv");
    rig.peer_answers();
    EXPECT_EQ(rig.app.received(), "SIG_FACILITY(FTY_REMOTE_RETRIEVE)");
}

// The call layer has retrieved the peer, but not made an offer yet. If it weren't notified that the
// peer ends its own hold, the other party would remain on hold.
TEST(sip_hold, a_peer_retrieves_while_the_retrieval_of_the_call_layer_waits_for_an_offer) {
    for (const auto& [direction, hold, retrieval] :
         {std::tuple("sendonly", "SIG_FACILITY(FTY_HOLD_NOTIFY)",
                     "SIG_FACILITY(FTY_RETRIEVE_NOTIFY) SIG_CHANNELS"),
          {"inactive", "SIG_FACILITY(FTY_REMOTE_HOLD)",
           "SIG_FACILITY(FTY_REMOTE_RETRIEVE) SIG_CHANNELS"}}) {
        talking_rig rig;
        rig.peer_offers(direction);
        rig.request("ACK");
        rig.begin_retrieval();
        std::ignore = rig.app.received();
        rig.peer_offers();
        EXPECT_EQ(rig.app.received(), retrieval);
        rig.request("CANCEL"); // the peer still holds
        EXPECT_EQ(rig.app.received(), hold);
    }
}

// Over TCP, the refused re-INVITE isn't sent again. The peer then only ends its own hold, so it
// would remain on hold.
TEST(sip_hold, a_held_peer_whose_retrieval_crosses_ours_is_notified_of_ours) {
    sip_gateway_rig rig("", {}, sip_protocol::tcp);
    app_call& app = rig.connect_incoming();
    app.send_facility(fty_event_hold_notify{});
    rig.peer_answers("recvonly");
    app.send_facility(fty_event_retrieve_notify{});
    rig.respond("INVITE", 491);
    rig.peer_offers("recvonly");
    std::ignore = rig.sent();
    rig.request("ACK");
    EXPECT_EQ(rig.sent(), "INVITE");
    EXPECT_EQ(direction_of(rig.last("INVITE")), "sendrecv");
}

// The peer has moved its audio when it held the call, so the other side knows of that hold. The
// holding party has answered "inactive", and a source of music "recvonly".
TEST(sip_hold, a_source_of_music_gets_an_offer_when_the_held_peer_ends_its_own_hold) {
    for (const std::string answer : {"recvonly", "inactive"}) {
        SCOPED_TRACE(answer);
        talking_rig rig;
        rig.app.send_facility(fty_event_hold_notify{});
        rig.peer_answers("recvonly");
        rig.peer_offers("sendonly", 6100);
        rig.app.send_media(sdp_media("m=audio 4000 RTP/AVP 8;a=" + answer, select));
        rig.request("ACK");
        std::ignore = rig.app.received();
        rig.peer_offers("sendrecv", 6100);
        EXPECT_EQ(rig.app.received(), answer == "recvonly"
                                          ? "SIG_FACILITY(FTY_RETRIEVE_NOTIFY) SIG_CHANNELS"
                                          : "SIG_FACILITY(FTY_RETRIEVE_NOTIFY)");
    }
}

// We still hold the phone when it offers new media: it has refused our retrieval, or it ends a hold
// of its own. If its "recvonly" were passed on, the other party would seem to be held as well.
TEST(sip_hold, the_offer_of_a_phone_that_seems_to_be_on_hold_is_passed_on_with_both_directions) {
    for (const bool by_client : {false, true}) {
        SCOPED_TRACE(by_client);
        talking_rig rig;
        if (by_client) {
            rig.app.channel.send(channel_event_pause{});
            rig.peer_answers("recvonly");
            for (const char* direction : {"recvonly", "sendonly"}) { // a refresh, then a hold
                rig.peer_offers(direction);
                rig.request("ACK");
            }
        } else {
            rig.begin_retrieval();
            rig.app.send_media(app_media(proposal, 4002));
            rig.respond("INVITE", 488);
        }
        std::ignore = rig.app.received();
        rig.peer_offers("recvonly", 6100);
        EXPECT_EQ(rig.app.received(),
                  by_client ? "SIG_FACILITY(FTY_RETRIEVE_NOTIFY) SIG_CHANNELS" : "SIG_CHANNELS");
        const packet_list& passed_on = rig.app.last<sig_event_channels>().media.faststart;
        EXPECT_EQ(direction_of({passed_on.begin()->str()}), "sendrecv");
        if (by_client)
            rig.end_pause();
        rig.app.send_media(app_media(select));
        EXPECT_EQ(direction_of(rig.last("200")), "sendonly");
        rig.request("ACK");
        EXPECT_EQ(direction_of(rig.last("INVITE")), "sendrecv");
    }
}

// Over TCP, that phone doesn't retry after a 491.
TEST(sip_hold, an_offer_during_the_retrieval_is_passed_on_with_both_directions) {
    sip_gateway_rig rig({}, {}, sip_protocol::tcp);
    app_call& app = rig.connect_incoming();
    app.send_facility(fty_event_remote_hold{});
    rig.peer_answers("inactive");
    app.send_facility(fty_event_remote_retrieve{});
    rig.peer_offers("recvonly", 6100);
    const packet_list& passed_on = app.last<sig_event_channels>().media.faststart;
    EXPECT_EQ(direction_of({passed_on.begin()->str()}), "sendrecv");
}

// ---- A party on hold is transferred

// The party that held the peer has transferred it, and the new party hasn't answered yet.
TEST(sip_hold, without_another_party_the_retrieval_waits_for_an_offer) {
    talking_rig rig;
    rig.begin_retrieval();
    rig.app.send_media({.command = close});
    rig.pass(7 * ticks_per_second);
    EXPECT_EQ(rig.sent(), "INVITE ACK");
    rig.app.send_media(app_media(proposal, 4002));
    EXPECT_EQ(rig.sent(), "INVITE");
    EXPECT_EQ(direction_of(rig.last("INVITE")), "sendrecv");
}

// A transfer alone doesn't retrieve the peer. But the new party doesn't hold it, so the peer can
// retrieve the call, too.
TEST(sip_hold, a_held_peer_stays_on_hold_after_a_transfer_until_either_side_retrieves) {
    for (const bool peer_retrieves : {false, true}) {
        SCOPED_TRACE(peer_retrieves);
        talking_rig rig("", "Session-Expires: 90;refresher=uas\r\n");
        rig.app.send_facility(fty_event_hold_notify{});
        rig.peer_answers("recvonly");
        rig.app.send_facility(fty_event_ct_complete{});
        rig.pass(45 * ticks_per_second);
        EXPECT_EQ(direction_of(rig.last("INVITE")), "sendonly");
        rig.peer_answers("recvonly");
        if (peer_retrieves) {
            rig.peer_offers("recvonly");
            rig.request("ACK");
        } else {
            rig.app.send_facility(fty_event_retrieve_notify{});
        }
        EXPECT_EQ(direction_of(rig.last("INVITE")), "sendrecv");
    }
}

// A client holds the call, too, so no offer follows the retrieval.
TEST(sip_hold, the_peer_is_told_of_a_new_party_that_holds_it) {
    talking_rig rig("", "Allow: UPDATE\r\nSupported: from-change\r\n");
    rig.app.send_facility(fty_event_remote_hold{});
    rig.peer_answers("inactive");
    rig.app.channel.send(channel_event_pause{});
    rig.app.send_facility(fty_event_remote_retrieve{});
    rig.app.send_facility(fty_event_ct_complete{});
    EXPECT_EQ(rig.sent(), "INVITE ACK UPDATE");
}

// The peer's offer ends the old hold. Otherwise each new hold would count as a repetition of it,
// and get 491.
TEST(sip_hold, a_peer_that_offers_before_its_new_party_can_hold_again) {
    talking_rig rig;
    rig.begin_retrieval();
    rig.app.send_media({.command = close});
    rig.peer_offers("", 6100);
    rig.app.send_media(app_media(select));
    rig.request("ACK");
    std::ignore = rig.sent();
    rig.peer_offers("inactive", 6100);
    EXPECT_EQ(rig.sent(), "200");
}

TEST(sip_hold, a_transfer_by_a_holding_peer_includes_the_retrieval) {
    talking_rig rig;
    rig.peer_offers("inactive");
    EXPECT_TRUE(rig.last("200").body().ends_with("a=inactive\r\n"));
    rig.request("ACK");
    rig.refer("<sip:300@a>");
    EXPECT_EQ(rig.app.received(), "SIG_FACILITY(FTY_REMOTE_HOLD) SIG_FACILITY(FTY_REMOTE_RETRIEVE) "
                                  "SIG_FACILITY(FTY_CT_INITIATE)");
}

// The peer closed its media when it held the call. So the call layer at once gets an offer without
// an address, and can connect the transfer target.
TEST(sip_hold, a_peer_that_transfers_a_held_party_gets_no_offerless_invite) {
    talking_rig rig;
    rig.peer_offers("inactive");
    rig.request("ACK");
    rig.refer("<sip:300@a>");
    std::ignore = rig.sent();
    rig.app.send_media({.command = request});
    EXPECT_EQ(rig.sent(), "");
    const call_media& offered = rig.app.last<sig_event_channels>().media;
    EXPECT_EQ(offered.command, proposal);
    EXPECT_TRUE(ip_addr_is_any(channels::decode(offered.channels).coders.front().addr));

    // The transfer fails, so the call goes on.
    rig.app.send_media(app_media(proposal, 4002));
    rig.app.send_facility(fty_event_hold_notify{});
    EXPECT_EQ(rig.sent(), "INVITE");
}

} // namespace

} // namespace tarv_os

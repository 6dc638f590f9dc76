// Offer and answer in whole calls whose media end in another device.
#include "common/os/log_events.h"
#include "common/protocol/sip/description/sip_media_events.h"
#include "common/voip/channel_event.h"
#include "test/unit/expect_has.h"
#include "test/unit/protocol/sip/call/sip_media_texts.h"
#include "test/unit/protocol/sip/sip_rig.h"

#include <gtest/gtest.h>

namespace tarv_os {

namespace {

using enum channels_command;

TEST(sip_media, sdp_becomes_a_descriptor_and_its_answer_becomes_sdp) {
    const std::string dtmf = ";a=rtpmap:101 telephone-event/8000";
    const struct {
        const char* options;
        std::string offer;
        const char *events, *answer, *sent;
    } cases[] = {
        {"", "m=audio 6000 RTP/AVP 0 8 101" + dtmf, "G711u G711A DTMF", "G711A G711u DTMF",
         "m=audio 4000 RTP/AVP 0 101 13;a=sendrecv"}, // the order of the peer's codecs decides
        {"/rem-cn-capability", "m=audio 6000 RTP/AVP 8;a=sendonly", "G711A", "G711A DTMF",
         "m=audio 4000 RTP/AVP 8;a=sendrecv"},
        {"", "m=video 6002 RTP/AVP 99;a=rtpmap:99 H264/90000;m=audio 6000 RTP/AVP 8", "H264 G711A",
         "G711A", "m=video 0 RTP/AVP 99;m=audio 4000 RTP/AVP 8 13;a=sendrecv"},
        {"",
         "m=text 7 RTP/AVP 98;m=audio 6000 RTP/AVP 8;m=video 6002 RTP/AVP 99;a=rtpmap:99 VP8/90000",
         "G711A UNKNOWN-VIDEO", "G711A",
         "m=text 0 RTP/AVP 98;m=audio 4000 RTP/AVP 8 13;a=sendrecv;m=video 0 RTP/AVP 99"},
        {"",
         "m=video 0 RTP/AVP 99;a=rtpmap:99 H264/90000;m=audio 6000 RTP/AVP 8;m=text 7 RTP/AVP 98",
         "H264 G711A", "G711A",
         "m=video 0 RTP/AVP 99;m=audio 4000 RTP/AVP 8 13;a=sendrecv;m=text 0 RTP/AVP 98"},
        {"",
         "m=video 6002 RTP/AVP 98;a=rtpmap:98 VP8/90000;m=video 6004 RTP/AVP 99;"
         "a=rtpmap:99 H264/90000;m=audio 6000 RTP/AVP 8",
         "UNKNOWN-VIDEO H264 G711A", "G711A H264",
         "m=video 0 RTP/AVP 98;m=video 4000 RTP/AVP 102;m=audio 4000 RTP/AVP 8 13;a=sendrecv"},
        {"", "m=image 6002 udptl t38;m=audio 6000 RTP/AVP 8", "T38UDP G711A", "T38UDP G711A",
         "m=image 4000 udptl t38;m=audio 0 RTP/AVP 8 13"},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.offer);
        sip_gateway_rig rig(c.options);
        rig.request("INVITE", offering(c.offer));
        EXPECT_EQ(coders_of(channels::decode(rig.listener.last<sig_event_setup>().media.channels)),
                  c.events);
        rig.accept().send(sig_event_conn{.media = media_of(c.answer, select)});
        const std::string answer = rig.last("200").body();
        EXPECT_EQ(lines_of(answer, {"m=", "a=send"}), c.sent);
        EXPECT_TRUE(lines_of(answer, {"o="}).ends_with(" 2 IN IP4 10.0.0.1"));
    }
}

TEST(sip_media, the_origin_line_does_not_name_a_party_that_withholds_its_number) {
    for (const auto& [caller, origin] :
         {std::pair{"200", "o=100 7 1 IN IP4 10.0.0.8"}, {"R200", "o=- 7 1 IN IP4 10.0.0.8"}}) {
        sip_gateway_rig rig;
        rig.dial({.cgpn = party_number::from_text(caller),
                  .cdpn = party_number::from_text("100"),
                  .media = sdp_media("m=audio 4000 RTP/AVP 8", proposal)});
        EXPECT_EQ(lines_of(rig.last("INVITE").body(), {"o="}), origin);
    }
}

TEST(sip_media, without_a_common_codec_the_call_ends) {
    sip_gateway_rig rig;
    rig.request("INVITE", offering("m=audio 6000 RTP/AVP 8"));
    app_call& app = rig.accept();
    std::ignore = rig.sent();
    app.send(sig_event_conn{.media = media_of("G722", select)});
    EXPECT_EQ(rig.sent(), "415");
    EXPECT_EQ(app.last<log_event_error>().code, 0x70004u);
    EXPECT_EQ(app.channel.received(), "PH-DEACTIVATE");
}

TEST(sip_media, the_peer_changes_the_direction) {
    const std::tuple<const char*, const char*, const char*> steps[] = {
        {"a=sendonly", "SIG_FACILITY(FTY_HOLD_NOTIFY)", "a=recvonly"},
        {"a=sendrecv", "SIG_FACILITY(FTY_RETRIEVE_NOTIFY)", "a=sendrecv"},
        {"a=inactive", "SIG_FACILITY(FTY_REMOTE_HOLD)", "a=inactive"},
        {"a=sendonly", "SIG_FACILITY(FTY_REMOTE_RETRIEVE) SIG_FACILITY(FTY_HOLD_NOTIFY)",
         "a=recvonly"},
        {"a=recvonly", "", "a=sendonly"},
        {"a=inactive", "SIG_FACILITY(FTY_REMOTE_HOLD)", "a=inactive"},
        {"a=recvonly", "SIG_FACILITY(FTY_REMOTE_RETRIEVE)", "a=sendonly"},
    };
    sip_gateway_rig rig;
    app_call& app = rig.connect_incoming();
    unsigned version = 1;
    for (const auto& [offered, events, answered] : steps) {
        rig.request("INVITE",
                    offering(std::string("m=audio 6000 RTP/AVP 8;") + offered, ++version));
        EXPECT_EQ(app.received(), events) << offered;
        EXPECT_EQ(lines_of(rig.last("200").body(), {"a=send", "a=recv", "a=inactive"}), answered);
        rig.request("ACK");
    }
}

TEST(sip_media, refused_streams_keep_their_line_in_later_offers) {
    sip_gateway_rig rig;
    app_call& app = rig.connect_incoming(offering("m=text 7 RTP/AVP 98;m=audio 6000 RTP/AVP 8"),
                                         media_of("G711A", select));
    app.send_facility(fty_event_remote_hold{});
    EXPECT_EQ(lines_of(rig.last("INVITE").body()), "m=text 0 RTP/AVP 98;m=audio 4000 RTP/AVP 8 13");
    rig.peer_answers("inactive");
    app.send_facility(fty_event_remote_retrieve{});
    app.send_media(media_of("G711A H264", proposal));
    EXPECT_EQ(lines_of(rig.last("INVITE").body()),
              "m=text 0 RTP/AVP 98;m=audio 4000 RTP/AVP 8 13;m=video 4000 RTP/AVP 102");
    rig.respond("INVITE", 200,
                offering("m=text 0 RTP/AVP 98;m=audio 6000 RTP/AVP 8;"
                         "m=video 0 RTP/AVP 102",
                         3));
    app.send_media(media_of("G711A", proposal, channels_type::remote, 4002));
    EXPECT_EQ(lines_of(rig.last("INVITE").body()),
              "m=text 0 RTP/AVP 98;m=audio 4002 RTP/AVP 8 13;m=video 0 RTP/AVP 102");
}

// The INVITE has the streams of the other leg. The callee refuses the text stream, but keeps its
// line in later offers.
TEST(sip_media, refused_streams_keep_their_line_in_outgoing_calls) {
    const std::string text_line = "m=text 0 RTP/AVP 98;";
    for (const char* way : {"a=sendonly", "a=inactive"}) {
        SCOPED_TRACE(way);
        sip_gateway_rig rig;
        app_call& app =
            rig.connect_outgoing(sdp_media("m=text 7 RTP/AVP 98;m=audio 4000 RTP/AVP 8", proposal),
                                 offering(text_line + "m=audio 6000 RTP/AVP 8"));
        rig.request("INVITE", offering(text_line + "m=audio 6000 RTP/AVP 8;" + way, 2));
        EXPECT_EQ(lines_of(rig.last("200").body()), text_line + "m=audio 4000 RTP/AVP 8 13");
        rig.request("ACK");
        app.send_media(media_of("T38UDP", proposal));
        EXPECT_EQ(lines_of(rig.last("INVITE").body()), text_line + "m=image 4000 udptl t38");
    }
}

TEST(sip_media, a_refused_offer_leaves_the_streams_unchanged) {
    for (const char* offer : {"m=text 7 RTP/AVP 98", "m=image 6000 udptl t38"}) {
        SCOPED_TRACE(offer);
        sip_gateway_rig rig;
        app_call& app = rig.connect_incoming();
        rig.request("INVITE", offering(offer, 2));
        if (!app.received().empty()) // some offers never reach the call layer
            app.send_media(media_of("G711A", select));
        EXPECT_EQ(rig.sent(), "488");
        rig.request("ACK");
        app.send_facility(fty_event_hold_notify{});
        EXPECT_EQ(lines_of(rig.last("INVITE").body()), "m=audio 4000 RTP/AVP 8 13");
    }
}

TEST(sip_media, a_new_port_of_a_held_party_is_reported_to_the_other_side) {
    for (const std::string refused : {"", "m=audio 0 RTP/SAVP 8;"})
        for (const unsigned port : {6000, 6002}) {
            SCOPED_TRACE(refused + std::to_string(port));
            const auto at = [&](unsigned where) {
                return refused + lib_string("m=audio %u RTP/AVP 8", where);
            };
            sip_gateway_rig rig;
            app_call& app = rig.connect_incoming(offering(at(6000)), app_media(select));
            app.send_facility(fty_event_hold_notify{});
            rig.peer_answers("recvonly");
            app.send_facility(fty_event_retrieve_notify{});
            std::ignore = app.received();
            rig.respond("INVITE", 200, offering(at(port), 3));
            EXPECT_EQ(str::contains(app.received(), "SIG_CHANNELS"), port == 6002);
        }
}

// A phone has its previous party on hold when it is connected to a new party. The new party then
// receives SDP with "a=sendonly", and must be notified when the phone ends the hold.
TEST(sip_media, new_party_is_notified_when_the_holder_retrieves) {
    const auto of_holder = [](channels_command command) {
        return sdp_media("m=audio 4000 RTP/AVP 8;a=sendonly", command);
    };
    const sip_extra of_peer = offering("m=audio 6000 RTP/AVP 8");
    for (const std::string told_in : {"INVITE", "ACK", "200"}) {
        SCOPED_TRACE(told_in);
        sip_gateway_rig rig;
        app_call& app =
            told_in == "200"
                ? rig.connect_incoming(of_peer, of_holder(select))
                : rig.connect_outgoing(
                      told_in == "INVITE" ? of_holder(proposal) : app_media(request), of_peer);
        if (told_in == "ACK")
            app.send_media(of_holder(select));
        ASSERT_EQ(lines_of(rig.last(told_in).body(), {"a=send"}), "a=sendonly");
        std::ignore = rig.sent();
        app.send_facility(fty_event_retrieve_notify{});
        EXPECT_EQ(rig.sent(), "INVITE");
    }
}

TEST(sip_media, a_held_party_is_notified_of_its_retrieval_whatever_it_has_offered) {
    for (const bool in_answer : {true, false}) {
        SCOPED_TRACE(in_answer ? "an answer notifies it of the hold" : "it was notified before");
        sip_gateway_rig rig;
        app_call& app = rig.connect_incoming();
        if (!in_answer) {
            app.send_facility(fty_event_hold_notify{});
            rig.peer_answers("recvonly");
        }
        // The peer has changed its port.
        rig.peer_offers("", 6100);
        app.send_media(sdp_media("m=audio 4000 RTP/AVP 8;a=sendonly", select));
        rig.request("ACK");
        std::ignore = rig.sent();
        app.send_facility(fty_event_retrieve_notify{});
        ASSERT_EQ(rig.sent(), "INVITE");
        EXPECT_EQ(lines_of(rig.last("INVITE").body(), {"a=send"}), "a=sendrecv");
    }
}

// The peer answers the hold with "inactive". If that counted as a hold by the peer, the call would
// stay silent after the retrieval.
TEST(sip_media, a_held_party_that_wants_no_music_does_not_hold) {
    sip_gateway_rig rig;
    app_call& app = rig.connect_incoming();
    app.send_facility(fty_event_hold_notify{});
    rig.peer_answers("inactive");
    rig.peer_offers("", 6100); // the peer has changed its port
    const auto held = [](uint16_t port, channels_command command) {
        const std::string audio = lib_string("m=audio %u RTP/AVP 8;a=sendonly", port);
        return sig_event_channels{.media = sdp_media(audio, command)};
    };
    app.send(held(4000, select));
    rig.request("ACK");
    std::ignore = app.received();
    app.send(held(4002, proposal));
    rig.peer_answers("inactive", 6100);
    EXPECT_EQ(app.received(), "SIG_CHANNELS");
}

// The other party holds the call, and its offer says so.
TEST(sip_media, a_peer_that_is_offered_no_audio_does_not_hold) {
    sip_gateway_rig rig;
    app_call& app = rig.connect_incoming();
    std::ignore = app.received();
    app.send_media(sdp_media("m=audio 4000 RTP/AVP 8;a=inactive", proposal));
    rig.peer_answers("inactive");
    EXPECT_EQ(app.received(), "SIG_CHANNELS");
}

TEST(sip_media, a_refresh_neither_holds_nor_retrieves) {
    sip_gateway_rig rig;
    app_call& app = rig.connect_incoming({"Session-Expires: 90;refresher=uas\r\n", sdp_of_peer()},
                                         sdp_media("m=audio 4000 RTP/AVP 8;a=sendrecv", select));
    app.send_facility(fty_event_hold_notify{});
    rig.peer_answers("recvonly");
    std::ignore = rig.sent();
    rig.pass(45 * ticks_per_second);
    ASSERT_EQ(rig.sent(), "INVITE");
    EXPECT_EQ(lines_of(rig.last("INVITE").body(), {"a=send"}), "a=sendonly");
}

// An H.323 phone without extended fast connect describes its new media only after the retrieval.
TEST(sip_media, a_party_that_has_closed_its_media_can_retrieve_the_peer) {
    for (const bool by_notice : {false, true}) {
        SCOPED_TRACE(by_notice);
        sip_gateway_rig rig;
        app_call& app = rig.connect_incoming();
        app.send_media(media_of("G711A", proposal, channels_type::h323, 4002));
        rig.peer_answers();
        app.send_facility(by_notice ? event(fty_event_hold_notify{})
                                    : event(fty_event_remote_hold{}));
        app.send_media({.channels = packet_from_type(channels_type::remote), .command = select});
        rig.peer_answers(by_notice ? "recvonly" : "inactive");
        app.send_facility(by_notice ? event(fty_event_retrieve_notify{})
                                    : event(fty_event_remote_retrieve{}));
        EXPECT_EQ(lines_of(rig.last("INVITE").body(), {"a=send", "a=inactive"}), "a=sendrecv");
    }
}

TEST(sip_media, a_held_peer_that_gets_no_audio_and_offers_none_does_not_hold) {
    sip_gateway_rig rig;
    app_call& app = rig.connect_incoming();
    app.send_media(media_of("G711A", proposal, channels_type::h323, 4002));
    rig.peer_answers();
    app.send_facility(fty_event_hold_notify{});
    rig.peer_answers("recvonly");
    app.send_media({.channels = packet_from_type(channels_type::remote), .command = select});
    std::ignore = app.received();
    for (const char* offered : {"recvonly", "inactive"}) {
        rig.peer_offers(offered);
        EXPECT_EQ(lines_of(rig.last("200").body(), {"a=send", "a=inactive"}), "a=inactive");
        rig.request("ACK");
    }
    EXPECT_EQ(app.received(), "");
    app.send_facility(fty_event_retrieve_notify{});
    EXPECT_EQ(lines_of(rig.last("INVITE").body(), {"a=send", "a=inactive"}), "a=sendrecv");
}

TEST(sip_media, a_party_that_still_holds_has_not_retrieved) {
    for (const char* still : {"sendonly", "inactive"}) {
        SCOPED_TRACE(still);
        sip_gateway_rig rig;
        app_call& app = rig.connect_incoming();
        rig.peer_offers("sendonly");
        rig.request("ACK");
        app.send_facility(fty_event_remote_hold{});
        rig.peer_answers("inactive");
        app.send_facility(fty_event_remote_retrieve{});
        app.send_media(media_of("G711A", proposal));
        std::ignore = app.received();
        rig.peer_answers(still);
        EXPECT_LACKS(app.received(), "FTY_RETRIEVE_NOTIFY");
    }
}

// While both sides hold, the peer's SDP can't show that it has retrieved the call. Its answer to
// our retrieval does. After a transfer a second INVITE follows, and only the answer to that one
// counts.
TEST(sip_media, after_a_transfer_the_next_answer_tells_whether_the_peer_still_holds) {
    for (const bool holds : {true, false}) {
        sip_gateway_rig rig;
        app_call& app = rig.connect_incoming();
        app.send_media(media_of("G711A", proposal, channels_type::h323efc, 4002));
        rig.peer_answers();
        rig.peer_offers("sendonly");
        rig.request("ACK");
        app.send_facility(fty_event_remote_hold{});
        app.send_media({.command = close});
        rig.peer_answers("inactive");
        app.send_facility(fty_event_remote_retrieve{});
        app.channel.send(channel_event_unpause{});
        const uint32_t ref = app.channel.last<channel_event_unpause_ack>().ref;
        app.channel.send(channel_event_unpause_done{ref, record_of("G711A").encode()});
        rig.peer_answers();
        std::ignore = app.received();
        rig.peer_answers(holds ? "sendonly" : "sendrecv");
        EXPECT_EQ(str::contains(app.received(), "FTY_RETRIEVE_NOTIFY"), !holds);
    }
}

// An H.323 phone has closed its media to hold the call. The peer refuses our request for an offer,
// because it requests one itself.
TEST(sip_media, during_a_hold_an_offerless_invite_gets_silence_even_after_glare) {
    sip_gateway_rig rig;
    app_call& app = rig.connect_incoming();
    app.send_media(
        {.channels = channels{.type = channels_type::remote}.encode(), .command = select});
    rig.respond("INVITE", 491);
    rig.request("INVITE");
    app.send_media({.command = close});
    EXPECT_EQ(rig.sent(), "INVITE ACK 200");
    EXPECT_EQ(lines_of(rig.last("200").body()), "m=audio 9 RTP/AVP 8 13");
}

TEST(sip_media, the_peers_offer_comes_before_an_unsent_one) {
    for (const bool is_retrieved : {true, false}) {
        SCOPED_TRACE(is_retrieved ? "the call layer is asked for it" : "it was refused with keys");
        sip_gateway_rig rig;
        app_call& app = rig.connect_incoming();
        if (is_retrieved) {
            app.send_facility(fty_event_remote_hold{});
            rig.peer_answers("inactive");
            app.send_facility(fty_event_remote_retrieve{});
        } else {
            app.send_media(protected_media_of("G711A", proposal));
            rig.respond("INVITE", 488);
        }
        std::ignore = rig.sent();
        rig.peer_offers("", 6100);
        app.send_media(media_of("G711A", select));
        EXPECT_EQ(rig.sent(), "200");
        rig.request("ACK");
        rig.pass(7 * ticks_per_second);
        EXPECT_EQ(rig.sent(), "");
    }
}

TEST(sip_media, closed_streams_are_not_offered) {
    sip_gateway_rig rig;
    app_call& app = rig.connect_incoming();
    channels closed = record_of("G711A");
    closed.coders.front().port = 0;
    app.send_media({.channels = closed.encode(), .command = proposal});
    EXPECT_EQ(rig.sent(), "");
}

// Both sides requested an offer at the same time. The call layer first got the peer's old media as
// an offer.
TEST(sip_media, an_offer_that_arrives_before_an_answer_is_reported) {
    sip_gateway_rig rig;
    app_call& app = rig.connect_incoming();
    app.send_media({.command = request, .channel = any_channel});
    rig.respond("INVITE", 488);
    const auto port = [&] {
        return channels::decode(app.last<sig_event_channels>().media.channels).coders.front().port;
    };
    const uint16_t before = port();
    rig.peer_offers("", 6100);
    EXPECT_NE(before, 6100);
    EXPECT_EQ(port(), 6100);
}

TEST(sip_media, an_offerless_invite_gets_the_unchanged_offer_of_the_other_phone) {
    const std::string offer = "m=audio 4000 RTP/AVP 96 8;a=rtpmap:96 opus/48000/2";
    sip_gateway_rig rig;
    app_call& app = rig.connect_incoming();
    rig.request("INVITE");
    app.send_media(sdp_media(offer, proposal));
    EXPECT_EQ(rig.last("200").body(), sdp_at("10.0.0.8", offer));
}

// The peer and the call layer both want an offer from each other.
TEST(sip_media, a_response_to_an_offerless_invite_always_has_an_offer) {
    const auto asks = [](app_call& app) {
        app.send_media({.command = request, .channel = any_channel});
    };
    for (const char* answer : {"with media", "without", "without, after a request"}) {
        SCOPED_TRACE(answer);
        const bool has_asked = str::contains(answer, "after");
        sip_gateway_rig rig;
        rig.request("INVITE");
        app_call& app = rig.accept(); // plays a conference
        if (has_asked)
            asks(app);
        app.send(sig_event_conn{.media = str::contains(answer, "without") ? call_media()
                                                                          : media_of("", select)});
        if (!has_asked)
            asks(app);
        EXPECT_EQ(lines_of(rig.last("200").body(), {"m=", "a=inactive"}),
                  "m=audio 9 RTP/AVP 8 0;a=inactive");
        rig.peer.join(rig.last("200"));
        rig.pass(5 * ticks_per_second); // the ACK may take long
        std::ignore = rig.sent();
        rig.request("ACK", offering("m=audio 6000 RTP/AVP 8;a=inactive"));

        for (const char* sent : {"INVITE", "491 INVITE"}) {
            EXPECT_EQ(rig.sent(), sent);
            EXPECT_EQ(rig.last("INVITE").body(), "");
            rig.peer_answers("", 6100);
            EXPECT_EQ(media_text(app.last<sig_event_channels>().media), "PROPOSAL G711A");
            app.send_media(media_of("G711A", select));
            EXPECT_EQ(rig.sent(), "ACK");
            EXPECT_EQ(lines_of(rig.last("ACK").body()), "m=audio 4000 RTP/AVP 8 13");
            rig.request("INVITE");
            asks(app);
        }
    }
}

// An H.323 phone on a slow line needs several seconds to open its media.
TEST(sip_media, an_answered_call_waits_for_the_media_of_a_slow_phone) {
    for (const bool comes : {true, false}) {
        sip_gateway_rig rig;
        rig.request("INVITE", {.body = sdp_of_peer()});
        app_call& app = rig.accept();
        app.send(sig_event_conn{});
        rig.pass(11 * ticks_per_second);
        comes ? app.send_media(app_media(select)) : rig.pass(ticks_per_second);
        EXPECT_EQ(rig.sent(), comes ? "100 200" : "100 504");
    }
}

TEST(sip_media, an_offer_after_the_answer_waits_for_the_ack) {
    sip_gateway_rig rig;
    rig.request("INVITE");
    app_call& app = rig.accept();
    app.send(sig_event_conn{});
    rig.peer.join(rig.last("200"));
    app.send_media(media_of("G711A", proposal));
    EXPECT_EQ(rig.sent(), "200");
    rig.request("ACK", offering("m=audio 6000 RTP/AVP 8;a=inactive"));
    EXPECT_EQ(rig.sent(), "INVITE");
    EXPECT_EQ(lines_of(rig.last("INVITE").body()), "m=audio 4000 RTP/AVP 8 13");
}

// One phone plays a tone, and another one answers. If that one has an H.323 line, its media follow
// SIG_CONN.
TEST(sip_media, a_caller_with_early_media_is_notified_of_the_media_of_the_phone_that_answers) {
    sip_gateway_rig rig;
    rig.request("INVITE", {.body = sdp_of_peer()});
    app_call& app = rig.accept();
    app.send(sig_event_progress{.media = app_media(select), .in_band_info = true});
    app.send(sig_event_conn{});
    app.send_media({.command = request, .channel = any_channel});
    EXPECT_EQ(rig.sent(), "183 200");
    rig.peer.join(rig.last("200"));
    rig.request("ACK");
    rig.peer_answers("", 6000);
    app.send_media(media_of("G711A", select, channels_type::remote, 4100));
    EXPECT_EQ(rig.sent(), "INVITE ACK");
    EXPECT_EQ(lines_of(rig.last("ACK").body()), "m=audio 4100 RTP/AVP 8 13");
}

// The offer of the other leg usually follows SIG_CONN at once, so the 200 waits for it.
TEST(sip_media, a_late_offer_does_not_end_an_answered_call) {
    sip_gateway_rig rig;
    rig.request("INVITE");
    app_call& app = rig.accept();
    app.send(sig_event_conn{.media = {.channel = any_channel}});
    EXPECT_EQ(rig.sent(), "");
    rig.pass(2 * ticks_per_second);
    EXPECT_EQ(lines_of(rig.last("200").body(), {"m=", "a=inactive"}),
              "m=audio 9 RTP/AVP 8 0;a=inactive");
    rig.peer.join(rig.last("200"));
    std::ignore = rig.sent();
    rig.request("ACK", offering("m=audio 6000 RTP/AVP 8;a=inactive"));
    app.send_media(media_of("G711A", proposal));
    EXPECT_EQ(rig.sent(), "INVITE");
    EXPECT_EQ(lines_of(rig.last("INVITE").body()), "m=audio 4000 RTP/AVP 8 13");
}

// The peer would otherwise be offered the older key again.
TEST(sip_media, an_answer_replaces_older_channels_that_wait) {
    for (const channels_command older : {proposal, select}) {
        SCOPED_TRACE(channel_command_name(older));
        sip_gateway_rig rig;
        app_call& app = rig.connect_incoming();
        const auto media_in = [](unsigned version, channels_command command) {
            return sig_event_channels{.media =
                                          sdp_media("m=audio 4002 RTP/AVP 8", command, version)};
        };
        app.send_media({.command = request});
        app.send(media_in(1, older));
        rig.peer_answers("", 6100);
        app.send(media_in(2, select));
        EXPECT_EQ(rig.sent(), "INVITE ACK");
    }
}

// A phone that is on hold only offers to listen. If a transfer has ended the hold, its new party
// must hear it. Later the phone may limit its audio again.
TEST(sip_media, the_first_offer_to_a_new_party_has_both_directions) {
    for (const bool is_transferred : {false, true})
        for (const bool is_requested : {false, true}) {
            SCOPED_TRACE(lib_string("%i %i", is_transferred, is_requested));
            sip_gateway_rig rig;
            app_call& app = rig.connect_incoming();
            if (is_transferred)
                app.send_facility(fty_event_ct_complete{});
            const auto offers_to_listen = [&](const std::string& port) {
                app.send_media(sdp_media("m=audio " + port + " RTP/AVP 8;a=recvonly", proposal));
            };
            if (is_requested)
                rig.request("INVITE");
            offers_to_listen("4002");
            EXPECT_EQ(lines_of(rig.last(is_requested ? "200" : "INVITE").body(), {"a="}),
                      is_transferred ? "a=sendrecv" : "a=recvonly");
            const sip_extra answer = offering("m=audio 6000 RTP/AVP 8", 2);
            is_requested ? rig.request("ACK", answer) : rig.respond("INVITE", 200, answer);
            std::ignore = rig.sent();
            offers_to_listen("4004");
            EXPECT_EQ(rig.sent(), "INVITE");
            EXPECT_EQ(lines_of(rig.last("INVITE").body(), {"a="}), "a=recvonly");
        }
}

TEST(sip_media, a_call_without_media_has_no_deadline_for_an_offer) {
    for (const bool has_channel : {false, true}) {
        SCOPED_TRACE(has_channel);
        sip_gateway_rig rig;
        rig.request("INVITE");
        app_call& app = has_channel ? rig.new_call() : rig.new_control_call();
        rig.listener.send(sig_event_accept{.taker = app.its_call()});
        app.send(sig_event_conn{});
        // With a channel, the 200 offers inactive audio.
        EXPECT_EQ(rig.last("200").body().empty(), !has_channel);
        rig.peer.join(rig.last("200"));
        rig.request("ACK");
        std::ignore = app.received();
        rig.pass(10 * ticks_per_second);
        EXPECT_EQ(app.received(), "");
    }
}

// Without a refresh, the peer would end the call when its session expires.
TEST(sip_media, a_call_without_media_is_refreshed) {
    for (const bool has_channel : {false, true}) {
        SCOPED_TRACE(has_channel);
        sip_gateway_rig rig;
        rig.request("INVITE", {"Session-Expires: 90;refresher=uas\r\n"});
        app_call& app = has_channel ? rig.new_call() : rig.new_control_call();
        rig.listener.send(sig_event_accept{.taker = app.its_call()});
        app.send(sig_event_conn{});
        rig.peer.join(rig.last("200"));
        rig.request("ACK");
        std::ignore = app.received();
        std::ignore = rig.sent();
        for (const char* round : {"first", "second"}) {
            SCOPED_TRACE(round);
            rig.pass(45 * ticks_per_second + 5);
            ASSERT_EQ(rig.sent(), "INVITE");
            EXPECT_EQ(lines_of(rig.last("INVITE").body(), {"m=", "a=inactive"}),
                      "m=audio 9 RTP/AVP 8 0;a=inactive");
            rig.respond("INVITE", 200, offering("m=audio 6000 RTP/AVP 8;a=inactive"));
            EXPECT_EQ(rig.sent(), "ACK");
        }
        EXPECT_EQ(app.received(), "");
        if (!has_channel)
            continue;
        app.send_media(media_of("G711A", proposal));
        EXPECT_EQ(rig.sent(), "INVITE");
        EXPECT_EQ(lines_of(rig.last("INVITE").body()), "m=audio 4000 RTP/AVP 8 13");
    }
}

TEST(sip_media, a_call_with_opus_can_be_held) {
    const std::string opus = "m=audio 6000 RTP/AVP 96 97;c=IN IP4 10.0.0.8;a=rtpmap:96 "
                             "opus/48000/2;a=rtpmap:97 telephone-event/48000";
    sip_gateway_rig rig;
    app_call& app = rig.connect_incoming(offering(opus), sdp_media(opus, select));

    rig.request("INVITE", offering(opus + ";a=sendonly", 2));
    EXPECT_EQ(lines_of(rig.last("200").body(), {"m=", "c=", "a="}),
              "c=IN IP4 10.0.0.8;" + opus + ";a=recvonly");
    rig.request("ACK");
    rig.request("INVITE", offering(opus, 3));
    rig.request("ACK");
    app.send_facility(fty_event_hold_notify{});
    EXPECT_EQ(lines_of(rig.last("INVITE").body(), {"m=", "c=", "a="}),
              "c=IN IP4 10.0.0.8;" + opus + ";a=sendonly");
}

// Only SDP text describes Opus here, and the text of the other leg is an offer, too.
TEST(sip_media, crossing_offers_of_opus_answer_each_other) {
    const std::string opus = " RTP/AVP 96;a=rtpmap:96 opus/48000/2";
    sip_gateway_rig rig;
    app_call& app = rig.connect_incoming(offering("m=audio 6000" + opus),
                                         sdp_media("m=audio 4000" + opus, select));

    rig.request("INVITE", offering("m=audio 6002" + opus, 2));
    app.send_media(sdp_media("m=audio 4002" + opus, proposal));
    EXPECT_EQ(lines_of(rig.last("200").body()), "m=audio 4002 RTP/AVP 96");
}

// An H.323 phone without fast start answers a new call with an offer. That isn't a crossing.
TEST(sip_media, an_offer_that_answers_a_new_call_leaves_the_caller_its_codec) {
    sip_gateway_rig rig;
    rig.connect_incoming(offering("m=audio 6000 RTP/AVP 0 8"),
                         sdp_media("m=audio 4000 RTP/AVP 8 0", proposal));
    EXPECT_HAS(rig.last("200").body(), "m=audio 4000 RTP/AVP 0 ");
}

// The other leg answers its phone in the same way. Both phones then use the same codec, although
// they prefer different ones.
TEST(sip_media, crossing_offers_select_one_codec) {
    for (const auto& [of_peer, of_app, common] : {std::tuple("0 18 8", "8 0", 8),
                                                  {"8 0", "0 18 8", 8},
                                                  {"9 0 8", "18 0 8", 0},
                                                  {"9 8", "8 9", 9},
                                                  {"8 9", "9 8", 9}}) {
        sip_gateway_rig rig;
        app_call& app = rig.connect_incoming(offering("m=audio 6000 RTP/AVP 8"),
                                             sdp_media("m=audio 4000 RTP/AVP 8", select));
        rig.request("INVITE", offering(lib_string("m=audio 6002 RTP/AVP %s", of_peer), 2));
        app.send_media(sdp_media(lib_string("m=audio 4002 RTP/AVP %s", of_app), proposal));
        EXPECT_HAS(rig.last("200").body(), lib_string("m=audio 4002 RTP/AVP %i ", common));
    }
}

// A phone that has refused a stream may still list the other side's codecs there. If the two legs
// selected different codecs, each would ask its phone for another offer, without end.
TEST(sip_media, a_refused_stream_has_no_say_in_the_codec_of_crossing_offers) {
    const auto offer = [](unsigned port, const char* codecs) {
        return lib_string("m=audio 0 RTP/AVP 8 0;m=audio %u RTP/SAVP %s;", port, codecs) +
               crypto_line;
    };
    sip_gateway_rig rig;
    app_call& app =
        rig.connect_incoming(offering(offer(6000, "8")), sdp_media(offer(4000, "8"), select));
    rig.request("INVITE", offering(offer(6002, "0 8"), 2));
    app.send_media(sdp_media(offer(4002, "8 0"), proposal));
    EXPECT_HAS(rig.last("200").body(), "m=audio 4002 RTP/SAVP 8 ");
}

// The last description of the call layer may lack the codecs of a new offer.
TEST(sip_media, a_hold_is_answered_with_an_offered_codec) {
    for (const auto& [offered, answered] :
         {std::pair("18 8", " 18 "), {"9 18", " 18 "}, {"9", " 9 "}}) {
        sip_gateway_rig rig;
        rig.connect_outgoing(sdp_media("m=audio 4000 RTP/AVP 0 18", proposal),
                             offering("m=audio 6000 RTP/AVP 0"));
        rig.request("INVITE",
                    offering(lib_string("m=audio 6000 RTP/AVP %s;a=inactive", offered), 2));
        EXPECT_HAS(rig.last("200").body(), lib_string("m=audio 4000 RTP/AVP%s", answered));
    }
}

// A phone that has refused a stream may still list the other side's codecs there.
TEST(sip_media, a_hold_is_not_answered_with_a_codec_of_a_refused_stream) {
    const std::string plain = "m=audio 4000 RTP/AVP 9 8;",
                      secure = "m=audio 4002 RTP/SAVP 9 8;" + crypto_line,
                      chosen = "m=audio 0 RTP/AVP 9 8;m=audio 6002 RTP/SAVP 8;" + crypto_line;
    sip_gateway_rig rig;
    rig.connect_outgoing(sdp_media(plain + secure, proposal), offering(chosen));
    rig.request("INVITE", offering(chosen + ";a=sendonly", 2));
    EXPECT_HAS(rig.last("200").body(), "m=audio 4002 RTP/SAVP 8 ");
}

// The other phone has closed its plain RTP. If that counted as a change, each leg would ask its
// phone for another offer, and these would cross again, without end.
TEST(sip_media, after_crossing_offers_a_closed_stream_is_no_change) {
    const std::string secure = " RTP/SAVP 8;" + crypto_line;
    sip_gateway_rig rig;
    app_call& app = rig.connect_incoming(offering("m=audio 6000" + secure),
                                         sdp_media("m=audio 4002" + secure, select));
    rig.request("INVITE", offering("m=audio 6000 RTP/AVP 8;m=audio 6002" + secure, 2));
    const call_media offer = sdp_media("m=audio 0 RTP/AVP 8;m=audio 4002" + secure, proposal);
    app.send_media(offer);
    rig.request("ACK");
    EXPECT_EQ(rig.sent(), "200");
    const channels running = channels_without_closed_audio(channels::decode(offer.channels));
    app.send_media({.channels = running.encode(), .command = select});
    EXPECT_EQ(rig.sent(), "");
}

// Audio can't be the answer to an offer of fax: such an answer would close all streams.
TEST(sip_media, crossing_offers_of_fax_and_audio_are_separate_changes) {
    const char *const fax = "m=image 6002 udptl t38", *const audio = "m=audio 6002 RTP/AVP 8";
    const struct {
        const char *of_peer, *of_app, *sent, *line;
    } cases[] = {{audio, "T38UDP", "491 INVITE", "m=image 4002 "},
                 {fax, "G711A", "488 INVITE", "m=audio 4002 "}};
    for (const auto& each : cases) {
        SCOPED_TRACE(each.of_app);
        sip_gateway_rig rig;
        app_call& app = rig.connect_incoming();
        rig.request("INVITE", offering(each.of_peer, 2));
        app.send_media(media_of(each.of_app, proposal, channels_type::remote, 4002));
        EXPECT_EQ(rig.sent(), each.sent);
        EXPECT_HAS(rig.last("INVITE").body(), each.line);
    }
}

TEST(sip_media, media_wait_for_the_open_invite_and_the_newest_are_sent) {
    sip_gateway_rig rig;
    app_call& app = rig.connect_outgoing();
    app.send_media(media_of("G711A", proposal)); // the same media as before
    EXPECT_EQ(rig.sent(), "");
    EXPECT_EQ(media_text(app.last<sig_event_channels>().media), "SELECT G711A");

    for (const uint16_t port : {4002, 4004, 4006})
        app.send_media(media_of("G711A", proposal, channels_type::remote, port));
    EXPECT_EQ(rig.sent(), "INVITE");
    rig.peer_answers();
    EXPECT_EQ(rig.sent(), "ACK INVITE");
    EXPECT_EQ(lines_of(rig.last("INVITE").body()), "m=audio 4006 RTP/AVP 8 13");
}

// The call layer has requested an offer while the peer held the call. The hold is that offer.
TEST(sip_media, a_hold_that_crosses_a_request_for_an_offer_is_answered) {
    sip_gateway_rig rig;
    app_call& app = rig.connect_incoming();
    app.send_media({.command = request});
    rig.respond("INVITE", 491);
    std::ignore = rig.sent();
    rig.peer_offers("inactive");
    EXPECT_EQ(app.received(), "SIG_FACILITY(FTY_REMOTE_HOLD) SIG_CHANNELS");
    app.send_media(app_media(select));
    ASSERT_EQ(rig.sent(), "200");
    EXPECT_HAS(rig.last("200").body(), "a=inactive");
}

// If the call layer is asked for an offer while its own offer is on the way, it makes the same
// offer again.
TEST(sip_media, an_offer_that_arrives_twice_is_sent_once) {
    sip_gateway_rig rig;
    app_call& app = rig.connect_incoming();
    for (int times = 0; times < 2; ++times)
        app.send_media(sdp_media("m=audio 4002 RTP/AVP 8", proposal));
    rig.peer_answers();
    EXPECT_EQ(rig.sent(), "INVITE ACK");
}

// After a transfer, both other legs may ask for an offer.
TEST(sip_media, an_offer_that_is_requested_twice_is_made_once) {
    sip_gateway_rig rig;
    app_call& app = rig.connect_incoming();
    for (int times = 0; times < 2; ++times)
        app.send_media({.command = request});
    rig.peer_answers("", 6002);
    EXPECT_EQ(first_port_of(app.last<sig_event_channels>().media), 6002);
    app.send_media(app_media(select, 4002));
    EXPECT_EQ(rig.sent(), "INVITE ACK");
}

TEST(sip_media, a_missing_answer_fails_the_reinvite_but_not_the_call) {
    sip_gateway_rig rig;
    app_call& app = rig.connect_incoming();
    rig.request("INVITE", offering("m=audio 6100 RTP/AVP 0", 2));
    EXPECT_EQ(media_text(app.last<sig_event_channels>().media), "PROPOSAL G711u");
    rig.pass(99);
    std::ignore = rig.sent();
    rig.pass(1);
    EXPECT_EQ(rig.sent(), "504");
    EXPECT_EQ(app.last<log_event_error>().code, 0x70007u);
    rig.request("ACK");

    app.send_facility(fty_event_remote_hold{});
    EXPECT_EQ(lines_of(rig.last("INVITE").body(), {"m=", "a=inactive"}),
              "m=audio 4000 RTP/AVP 8 13;a=inactive");
}

// A phone may cancel its pending re-INVITE in order to hold the call at once.
TEST(sip_media, a_cancelled_reinvite_leaves_a_call_that_can_be_held) {
    for (const bool by_peer : {true, false}) {
        sip_gateway_rig rig;
        app_call& app = rig.connect_incoming();
        rig.peer_offers("", 6100);
        rig.request("CANCEL");
        rig.request("ACK");
        EXPECT_EQ(rig.sent(), "487 200");
        if (by_peer)
            rig.peer_offers("inactive");
        else
            app.send_facility(fty_event_remote_hold{});
        ASSERT_EQ(rig.sent(), by_peer ? "200" : "INVITE");
        EXPECT_EQ(lines_of(rig.messages.back().body(), {"m=", "a=inactive"}),
                  "m=audio 4000 RTP/AVP 8 13;a=inactive");
    }
}

// Only SDP text describes a codec that is unknown here. Without the text, the other leg would
// refuse the audio of its phone.
TEST(sip_media, an_unknown_codec_stays_after_a_refused_offer) {
    const std::string opus = " RTP/AVP 111;a=rtpmap:111 opus/48000/2";
    sip_gateway_rig rig;
    app_call& app = rig.connect_outgoing(sdp_media("m=audio 4000" + opus, proposal),
                                         offering("m=audio 6000" + opus));
    app.send_media(sdp_media("m=audio 4002" + opus, proposal, 2));
    rig.respond("INVITE", 500);
    const packet_list& told = app.last<sig_event_channels>().media.faststart;
    ASSERT_EQ(std::ranges::distance(told), 1);
    EXPECT_EQ(lines_of(told.begin()->str()), "m=audio 6000 RTP/AVP 111");
}

// The two phones would otherwise speak in different codecs after the hold.
TEST(sip_media, a_hold_offers_the_unknown_codec_in_use) {
    const std::string opus = ";a=rtpmap:111 opus/48000/2";
    sip_gateway_rig rig;
    app_call& app = rig.connect_outgoing(sdp_media("m=audio 4000 RTP/AVP 111 8" + opus, proposal),
                                         offering("m=audio 6000 RTP/AVP 111" + opus));
    app.send_facility(fty_event_hold_notify{});
    EXPECT_EQ(lines_of(rig.last("INVITE").body(), {"m=", "a=sendonly"}),
              "m=audio 4000 RTP/AVP 111 8;a=sendonly");
}

// Phones repeat all formats of a refused line, such as comfort noise. Left alone in the record,
// they would later become a line of their own.
TEST(sip_media, a_refused_audio_stream_is_left_out_as_a_whole) {
    sip_gateway_rig rig;
    const std::string srtp = "m=audio 4000 RTP/SAVP 8 13;" + crypto_line;
    app_call& app =
        rig.connect_outgoing(sdp_media(srtp + ";m=audio 4002 RTP/AVP 8 13", proposal),
                             offering("m=audio 0 RTP/SAVP 8 13;m=audio 6002 RTP/AVP 8"));
    EXPECT_EQ(media_text(app.last<sig_event_conn>().media), "SELECT G711A");

    // The other leg gets the same answer when it repeats its offer.
    channels same =
        channels::decode(sdp_media(srtp + ";m=audio 4002 RTP/AVP 8 13", proposal).channels);
    app.send_media({.channels = same.encode(), .command = proposal});
    EXPECT_EQ(media_text(app.last<sig_event_channels>().media), "SELECT G711A");
}

// The other party's phone has a new key in each description. It may have moved its audio since the
// offer that waits, and on hold it may answer without an address.
TEST(sip_media, an_answer_replaces_an_older_offer_that_waits) {
    const std::string srtp = "RTP/SAVP 8;" + crypto_line;
    for (const std::string& answer :
         {"m=audio 4002 " + srtp, "m=audio 4002 " + srtp + ";c=IN IP4 0.0.0.0;a=inactive",
          "m=audio 4004 " + srtp}) {
        SCOPED_TRACE(answer);
        sip_gateway_rig rig;
        app_call& app = rig.connect_outgoing();
        app.send_media(media_of("", request));
        app.send_media(sdp_media("m=audio 4000 RTP/AVP 8;m=audio 4002 " + srtp, proposal));
        rig.respond("INVITE", 200, offering("m=audio 6000 RTP/AVP 8;m=audio 6002 " + srtp, 2));
        app.send_media(sdp_media("m=audio 0 RTP/AVP 8;" + answer, select, 2));
        EXPECT_EQ(rig.sent(), "INVITE ACK");
    }
}

// After a transfer, the new party asks for the peer's media. Its answer to the former party comes
// later, and must not leave it without them.
TEST(sip_media, an_answer_does_not_replace_a_request_that_waits) {
    sip_gateway_rig rig;
    app_call& app = rig.connect_outgoing();
    app.send_facility(fty_event_hold_notify{});
    app.send_media(media_of("", request));
    app.send_media(sdp_media("m=audio 4002 RTP/AVP 8", select));
    rig.peer_answers("recvonly");
    EXPECT_EQ(rig.sent(), "INVITE ACK INVITE");
    EXPECT_EQ(rig.last("INVITE").body(), "");
}

// Some phones answer even a session refresh with a new port or SRTP key.
TEST(sip_media, the_answer_to_a_session_refresh_may_move_the_media) {
    const std::string plain = "m=audio 6000 RTP/AVP 8", secure = "m=audio 6000 RTP/SAVP 8;",
                      ice = ";a=ice-ufrag:peer;a=ice-pwd:secret;"
                            "a=candidate:1 1 UDP 2130706431 10.0.0.9 6000 typ host";
    std::string new_key = crypto_line;
    new_key.back() = 'M';
    const struct {
        std::string offer, own_answer, refreshed;
        const char* events;
    } cases[] = {
        {plain, "m=audio 4000 RTP/AVP 8", plain, ""},
        {plain + ice, "m=audio 4000 RTP/AVP 8", plain, ""},
        {"m=audio 6002 RTP/SAVP 8;" + crypto_line + ";" + plain,
         "m=audio 0 RTP/SAVP 8;m=audio 4000 RTP/AVP 8", "m=audio 0 RTP/SAVP 8;" + plain, ""},
        {plain, "m=audio 4000 RTP/AVP 8", "m=audio 6002 RTP/AVP 8", "SIG_CHANNELS"},
        {secure + crypto_line, "m=audio 4000 RTP/SAVP 8;" + crypto_line, secure + new_key,
         "SIG_CHANNELS"},
    };
    for (const auto& each : cases) {
        SCOPED_TRACE(each.offer + " then " + each.refreshed);
        sip_gateway_rig rig("/session-expires 90");
        app_call& app =
            rig.connect_incoming(offering(each.offer), sdp_media(each.own_answer, select));
        for (int i = 0; i < 2; ++i) {
            rig.pass(45 * ticks_per_second);
            ASSERT_EQ(rig.sent(), "INVITE");
            rig.respond("INVITE", 200, offering(each.refreshed, 2));
            EXPECT_EQ(rig.sent(), "ACK");
            EXPECT_EQ(app.received(), i ? "" : each.events);
        }
    }
}

// The call layer has offered its audio with and without SRTP, and the peer has taken one of them.
TEST(sip_media, after_a_missing_answer_only_the_agreed_audio_stays_open) {
    const std::string protected_audio = "m=audio 4000 RTP/SAVP 8;" + crypto_line;
    sip_gateway_rig rig;
    app_call& app =
        rig.connect_outgoing(sdp_media(protected_audio + ";m=audio 4002 RTP/AVP 8", proposal),
                             offering(protected_audio + ";m=audio 0 RTP/AVP 8"));

    const sip_extra hold = offering("a=sendonly;" + protected_audio + ";m=audio 4002 RTP/AVP 8", 2);
    rig.request("INVITE", hold);
    EXPECT_EQ(media_text(app.last<sig_event_channels>().media), "PROPOSAL G711A G711A");
    rig.pass(2 * ticks_per_second);
    EXPECT_EQ(rig.last("504").body(), "");
    rig.request("ACK");

    rig.request("INVITE", hold);
    EXPECT_EQ(lines_of(rig.last("200").body()),
              "m=audio 4000 RTP/SAVP 8 13;m=audio 0 RTP/AVP 8 13");
}

// The answer comes from another phone, which may take three seconds. If the ACK didn't wait for it,
// both phones would get re-INVITEs again and again.
TEST(sip_media, an_ack_waits_for_the_answer_of_a_slow_phone) {
    for (const bool is_on_hold : {false, true}) {
        SCOPED_TRACE(is_on_hold);
        sip_gateway_rig rig;
        app_call& app = rig.connect_outgoing();
        if (is_on_hold) {
            app.send_facility(fty_event_remote_hold{});
            rig.peer_answers("recvonly");
            std::ignore = rig.sent();
        }
        app.send_media(media_of("", request));
        rig.peer_answers("", 6100);
        rig.pass(3 * ticks_per_second);
        EXPECT_EQ(rig.sent(), "INVITE");
        app.send_media(media_of("G711A", select));
        EXPECT_EQ(rig.sent(), "ACK");
        EXPECT_EQ(lines_of(rig.last("ACK").body()), "m=audio 4000 RTP/AVP 8 13");
    }
}

TEST(sip_media, after_an_unpause_the_references_decide_which_side_acts) {
    const struct {
        bool own_offer;    // the peer's INVITE with an offer is still open
        const char* other; // codecs offered by the other leg
        uint32_t other_ref;
        const char *events, *sent;
    } cases[] = {
        {false, "G711A", 1, "", "INVITE with SDP"},
        {false, "", 1, "", ""},
        {false, "", 100, "", "INVITE"},
        {true, "", 100, "", ""},
        {true, "G711A", 100, "", ""},
        {true, "G711A", 1, "SIG_CHANNELS", ""},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(lib_string("%u '%s' %u", c.own_offer, c.other, c.other_ref));
        sip_gateway_rig rig;
        if (c.own_offer)
            rig.request("INVITE", {.body = sdp_of_peer()});
        app_call& app = c.own_offer ? rig.accept() : rig.connect_incoming();
        std::ignore = app.received();
        std::ignore = rig.sent();

        app.channel.send(channel_event_unpause{});
        const uint32_t ref = app.channel.last<channel_event_unpause_ack>().ref;
        app.channel.send(channel_event_unpause_ack{c.other_ref});
        app.channel.send(channel_event_unpause_start{ref + 1});
        EXPECT_EQ(app.channel.received(), "CHANNEL_UNPAUSE_ACK CHANNEL_UNPAUSE_START");
        app.channel.send(channel_event_unpause_start{ref});
        const auto& done = app.channel.last<channel_event_unpause_done>();
        EXPECT_EQ(done.ref, c.other_ref);
        EXPECT_EQ(coders_of(channels::decode(done.channels)), c.own_offer ? "G711A" : "");

        app.channel.send(channel_event_unpause_done{ref, record_of(c.other).encode()});
        EXPECT_EQ(app.received(), c.events);
        std::string sent = rig.sent();
        if (!sent.empty() && !rig.last(sent).body().empty())
            sent += " with SDP";
        EXPECT_EQ(sent, c.sent);
    }
}

TEST(sip_media, a_transfer_does_not_wait_for_an_answer_missing_in_the_ack) {
    sip_gateway_rig rig;
    app_call& app = rig.connect_outgoing();
    app.send_media(media_of("", request));
    rig.respond("INVITE", 200, offering("m=audio 6100 RTP/AVP 0 8", 2));
    EXPECT_EQ(rig.sent(), "INVITE");
    app.send_facility(fty_event_ct_initiate{.rerouting = party_number::from_text("300")});
    EXPECT_EQ(rig.sent(), "ACK REFER");
    EXPECT_EQ(lines_of(rig.last("ACK").body()), "m=audio 4000 RTP/AVP 0 13");
}

TEST(sip_media, an_ack_without_the_awaited_answer_keeps_the_audio_open) {
    const std::string audio = "m=audio 6100 RTP/AVP 8",
                      video = " RTP/AVP 99;a=rtpmap:99 H264/90000;";
    for (const std::string& first :
         {"m=audio 0 RTP/SAVP 8;" + audio, "m=video 6102" + video + audio,
          "m=audio 6102 RTP/SAVP 8;" + crypto_line + ";" + audio}) {
        sip_gateway_rig rig;
        rig.connect_outgoing().send_media(media_of("", request));
        rig.respond("INVITE", 200, offering(first, 2));
        rig.pass(6 * ticks_per_second);
        EXPECT_TRUE(lines_of(rig.last("ACK").body()).ends_with(";m=audio 4000 RTP/AVP 8 13"))
            << first;
    }
}

TEST(sip_media, a_call_is_secure_while_both_sides_report_it) {
    sip_gateway_rig rig("", sip_option::secure_call_type, sip_protocol::tls);
    sip_extra offer = offering("m=audio 6000 RTP/SAVP 8;" + crypto_line);
    offer.headers = "X-Siemens-Call-Type: ST-secure\r\n";
    rig.request("INVITE", offer);
    app_call& app = rig.accept();
    channels answer = record_of("G711A");
    answer.key = srtp_key_generate(3, srtp_suite::aes128_80);
    app.send(sig_event_conn{.media = {.channels = answer.encode(), .command = select}});
    EXPECT_EQ(rig.last("200").header("X-Siemens-Call-Type"), "ST-secure");
    EXPECT_TRUE(app.last<sig_event_security_info>().st_secure);
    rig.peer.join(rig.last("200"));
    rig.request("ACK");

    app.send(sig_event_security_info{.st_secure = false});
    EXPECT_EQ(rig.last("INVITE").header("X-Siemens-Call-Type"), "ST-insecure");
}

// ---- Two calls connected by the call layer

class sip_joined_media : public testing::TestWithParam<bool> {
protected:
    // Passes on media events of both calls and their channels until there are no more.
    void pass_on() {
        for (bool any = true; std::exchange(any, false);)
            for (const auto& [from, to] : {std::pair{a, b}, std::pair{b, a}})
                any |= forward(*from, *to) | forward(from->channel, to->channel);
    }
    void unpause() { // the test's parameter selects the call with the higher reference
        for (app_call* app : {GetParam() ? a : b, GetParam() ? b : a}) {
            ++rig.kernel.unique_id;
            app->channel.send(channel_event_unpause{});
        }
        pass_on();
    }

    sip_gateway_rig rig;
    app_call *a = nullptr, *b = nullptr;

private:
    static bool forward(event_recorder<>& from, event_recorder<>& to) {
        std::vector<event> events = std::move(from.events);
        from.forget();
        for (event& e : events)
            if (e.is<sig_event_channels, sig_event_conn, channel_event_unpause_ack,
                     channel_event_unpause_start, channel_event_unpause_done>())
                to.send(std::move(e));
        return !events.empty();
    }
};
INSTANTIATE_TEST_SUITE_P(sip, sip_joined_media, testing::Bool());

TEST_P(sip_joined_media, one_peer_gets_an_offerless_invite_and_the_answer_of_the_other) {
    a = &rig.connect_outgoing();
    b = &rig.connect_outgoing();
    a->forget();
    b->forget();
    unpause();
    ASSERT_EQ(rig.sent(), "INVITE");
    const sip_sent asked = rig.last("INVITE");
    EXPECT_EQ(asked.body(), "");

    const sip_extra offer = offering("m=audio 6100 RTP/AVP 0 8", 2);
    rig.respond("INVITE", 200, offer);
    pass_on();
    ASSERT_EQ(rig.sent(), "INVITE");
    EXPECT_NE(rig.last("INVITE").header("Call-ID"), asked.header("Call-ID"));
    EXPECT_EQ(rig.last("INVITE").body(), offer.body);

    const sip_extra answer = offering("m=audio 6200 RTP/AVP 0", 2);
    rig.respond("INVITE", 200, answer);
    pass_on();
    EXPECT_EQ(rig.sent(), "ACK ACK");
    EXPECT_EQ(rig.last("ACK").header("Call-ID"), asked.header("Call-ID"));
    EXPECT_EQ(rig.last("ACK").body(), answer.body);
}

TEST_P(sip_joined_media, each_peer_gets_the_streams_of_its_own_session) {
    const std::string audio = "m=audio 6000 RTP/AVP 8",
                      refused_video = audio + ";m=video 0 RTP/AVP 96";
    a = &rig.connect_incoming(offering(audio + ";m=video 6002 RTP/AVP 96;a=rtpmap:96 H264/90000"),
                              media_of("G711A", select));
    const std::string call_with_video(rig.last("200").header("Call-ID"));
    b = &rig.connect_outgoing();
    const auto has_video = [&](const char* request) {
        return rig.last(request).header("Call-ID") == call_with_video;
    };
    a->forget();
    b->forget();
    std::ignore = rig.sent();

    unpause();
    // The first INVITE asks its peer for an offer, which the second one passes on.
    for (const bool has_offer : {false, true}) {
        ASSERT_EQ(rig.sent(), "INVITE");
        EXPECT_EQ(lines_of(rig.last("INVITE").body()), has_offer ? refused_video : "");
        rig.respond("INVITE", 200,
                    offering(has_offer || has_video("INVITE") ? refused_video : audio, 3));
        pass_on();
    }
    EXPECT_EQ(rig.sent(), "ACK ACK");
    EXPECT_EQ(lines_of(rig.last("ACK").body()), has_video("ACK") ? refused_video : audio);
}

TEST_P(sip_joined_media, streams_keep_their_order_in_each_session) {
    const std::string audio = "m=audio 6000 RTP/AVP 8", video = "m=video 6002 RTP/AVP 96";
    const std::string audio_first = audio + ";" + video, video_first = video + ";" + audio;
    rig.request("INVITE", offering(audio_first));
    a = &rig.accept();
    a->send(sig_event_conn{.media = media_of("G711A H264", select)});
    const std::string first_call(rig.last("200").header("Call-ID"));
    rig.request("ACK");
    b = &rig.connect_outgoing();
    a->forget();
    b->forget();
    std::ignore = rig.sent();

    unpause();
    const bool asks_first_call = rig.last("INVITE").header("Call-ID") == first_call;
    const std::string& offer = asks_first_call ? audio_first : video_first;
    rig.respond("INVITE", 200, offering(offer, 3));
    pass_on();
    EXPECT_EQ(lines_of(rig.last("INVITE").body()), audio_first);
    rig.respond("INVITE", 200, offering(audio_first, 3));
    pass_on();
    EXPECT_EQ(lines_of(rig.last("ACK").body()), offer);
}

TEST_P(sip_joined_media, an_offerless_invite_is_passed_on_without_an_offer) {
    rig.request("INVITE");
    a = &rig.accept();
    b = &rig.dial({.cdpn = party_number::from_text("300"), .media = {.channel = any_channel}});
    unpause();
    ASSERT_EQ(rig.sent(), "INVITE");
    EXPECT_EQ(rig.last("INVITE").body(), "");

    const sip_extra offer = offering("m=audio 6100 RTP/AVP 0 8");
    rig.respond("INVITE", 200, offer);
    pass_on();
    ASSERT_EQ(rig.sent(), "200");
    EXPECT_EQ(rig.last("200").body(), offer.body);

    const sip_extra answer = offering("m=audio 6200 RTP/AVP 8");
    rig.peer.join(rig.last("200"));
    rig.request("ACK", answer);
    pass_on();
    ASSERT_EQ(rig.sent(), "ACK");
    EXPECT_EQ(rig.last("ACK").body(), answer.body);
}

TEST_P(sip_joined_media, a_new_call_gets_the_offer_of_a_formerly_held_peer) {
    a = &rig.connect_incoming();
    a->channel.send(channel_event_pause{});
    rig.peer_answers("recvonly");
    a->forget();
    std::ignore = rig.sent();
    b = &rig.dial({.cdpn = party_number::from_text("300"), .media = {.channel = any_channel}});
    unpause();
    for (const unsigned port : {6100, 6200}) { // the peer that is asked first makes the offer
        ASSERT_EQ(rig.sent(), "INVITE");
        EXPECT_EQ(lines_of(rig.last("INVITE").body()),
                  port == 6100 ? "" : "m=audio 6100 RTP/AVP 8");
        rig.peer_answers("", port);
        pass_on();
    }
    EXPECT_EQ(rig.sent(), "ACK ACK");
    EXPECT_EQ(lines_of(rig.last("ACK").body()), "m=audio 6200 RTP/AVP 8");
}

} // namespace

} // namespace tarv_os

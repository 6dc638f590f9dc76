// Calls with SRTP keys and fingerprints whose media end in another device.
#include "common/protocol/sip/description/sip_channels_record.h"
#include "test/unit/expect_has.h"
#include "test/unit/protocol/sip/call/sip_media_texts.h"
#include "test/unit/protocol/sip/sip_rig.h"

#include <gtest/gtest.h>

namespace tarv_os {

namespace {

using enum channels_command;

const std::string video_key =
    crypto_line.substr(0, crypto_line.find("S0tL")) + std::string(40, 'V');

TEST(sip_srtp, an_encrypted_call_can_be_held_by_a_plain_offer) {
    sip_gateway_rig rig;
    rig.connect_incoming(offering("m=audio 6000 RTP/SAVP 8;" + crypto_line),
                         protected_media_of("G711A"));
    rig.peer_offers("inactive", 6100);
    EXPECT_EQ(lines_of(rig.last("200").body(), {"m=", "a=inactive"}),
              "m=audio 4000 RTP/AVP 8 13;a=inactive");
}

// H.323 phones send their key once. If a later answer lacks it, the peer can't decrypt the audio.
TEST(sip_srtp, a_party_that_sends_its_key_only_once_stays_encrypted) {
    const std::string secure = "m=audio 6000 RTP/SAVP 8;" + crypto_line;
    sip_gateway_rig rig;
    app_call& app = rig.connect_incoming(offering(secure), protected_media_of("G711A"));
    const std::string before = lines_of(rig.last("200").body(), {"m=", "a=crypto"});
    rig.request("INVITE", offering("m=audio 6100 RTP/SAVP 8;" + crypto_line, 2));
    app.send_media(media_of("G711A", select));
    EXPECT_EQ(rig.sent(), "200");
    EXPECT_EQ(lines_of(rig.last("200").body(), {"m=", "a=crypto"}), before);
}

TEST(sip_srtp, an_offer_without_plain_rtp_gets_a_key_or_a_refusal) {
    const std::string plain = "m=audio 6000 RTP/AVP 8;", secure = "m=audio 6002 RTP/SAVP 8;",
                      unknown_suite = "a=crypto:1 AEAD_AES_256_GCM inline:" + std::string(59, 'a');
    const struct {
        std::string offer;
        call_media answer;
        const char *code, *lines, *headers = "";
    } cases[] = {
        {secure + crypto_line, protected_media_of("G711A"), "200", "m=audio 4000 RTP/SAVP 8 13"},
        {secure + crypto_line, media_of("G711A", select), "488", ""},
        {secure + crypto_line, media_of("G711A", select), "200", "m=audio 4000 RTP/SAVP 8 13",
         "P-Sig-Options: Sending-Complete\r\n"}, // devices of the same vendor accept plain RTP
        {secure + crypto_line + ";m=audio 0 RTP/AVP 8", media_of("G711A", select), "200",
         "m=audio 4000 RTP/SAVP 8 13;m=audio 0 RTP/AVP 8 13",
         "P-Sig-Options: Sending-Complete\r\n"},
        {secure + unknown_suite, media_of("G711A", select), "488", ""},
        {"m=audio 6002 UDP/TLS/RTP/SAVP 8", media_of("G711A", select), "488", ""},
        {plain + "m=video 6002 UDP/TLS/RTP/SAVP 99;a=rtpmap:99 H264/90000",
         media_of("G711A", select), "200", "m=audio 4000 RTP/AVP 8 13;m=video 0 RTP/AVP 99"},
        {secure + unknown_suite, sdp_media(secure + unknown_suite, select), "200",
         "m=audio 6002 RTP/SAVP 8"},
        {plain + crypto_line, media_of("G711A", select), "200", "m=audio 4000 RTP/AVP 8 13"},
        {"m=text 7 RTP/AVP 98;" + secure + crypto_line, protected_media_of("G711A"), "200",
         "m=text 0 RTP/AVP 98;m=audio 4000 RTP/SAVP 8 13"},
        {plain + secure + crypto_line, media_of("G711A", select), "200",
         "m=audio 4000 RTP/AVP 8 13;m=audio 0 RTP/SAVP 8 13"},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.offer);
        sip_gateway_rig rig;
        rig.request("INVITE", {c.headers, offering(c.offer).body});
        app_call& app = rig.accept();
        std::ignore = rig.sent();
        app.send(sig_event_conn{.media = c.answer});
        ASSERT_EQ(rig.sent(), c.code);
        EXPECT_EQ(lines_of(rig.last(c.code).body()), c.lines);
    }
}

TEST(sip_srtp, only_an_offer_that_allows_it_is_repeated_without_srtp) {
    for (const char* const profile : {"RTP/AVP", "RTP/SAVP", "UDP/TLS/RTP/SAVP"}) {
        const bool insists = profile != std::string("RTP/AVP");
        const std::string offer = lib_string("m=audio 6000 %s 8;%s", profile, crypto_line);
        sip_gateway_rig rig;
        app_call& app =
            rig.dial({.cdpn = party_number::from_text("100"), .media = sdp_media(offer, proposal)});
        EXPECT_EQ(rig.last("INVITE").body(), sdp_at("10.0.0.8", offer));
        std::ignore = rig.sent();
        rig.respond("INVITE", 488);
        EXPECT_EQ(rig.sent(), insists ? "ACK" : "ACK INVITE");
        EXPECT_EQ(str::contains(app.received_until_release(), "SIG_REL"), insists);
    }
}

// The other leg supports encryption, but the peer has answered without it.
TEST(sip_srtp, a_plain_call_stays_plain_when_refreshed_or_held) {
    const std::string plain = "m=audio 6100 RTP/AVP 8;";
    sip_gateway_rig rig;
    app_call& app = rig.connect_outgoing(
        sdp_media("m=audio 6000 RTP/AVP 8;" + crypto_line, proposal), offering(plain));
    for (const auto& [direction, version] :
         {std::pair("", 1u), {"a=sendonly", 2u}, {"a=sendrecv", 3u}, {"a=sendrecv", 3u}}) {
        SCOPED_TRACE(version);
        rig.request("INVITE", offering(plain + direction, version));
        EXPECT_EQ(lines_of(rig.last("200").body(), {"m=", "a=crypto"}),
                  "m=audio 6000 RTP/AVP 8 13");
        rig.request("ACK");
    }
    app.send_facility(fty_event_hold_notify{});
    EXPECT_EQ(lines_of(rig.last("INVITE").body(), {"m=", "a=send"}),
              "m=audio 6000 RTP/AVP 8 13;a=sendonly");

    // The other party has closed its media, so the peer gets the earlier ones.
    rig.peer_answers("recvonly");
    app.send_media({.channels = packet_from_type(channels_type::remote), .command = select});
    rig.request("INVITE");
    EXPECT_EQ(lines_of(rig.last("200").body(), {"m=", "a=crypto"}), "m=audio 6000 RTP/AVP 8 13");
}

// Phones with our own stack offer this when they retrieve a call, and also accept plain RTP.
TEST(sip_srtp, an_offer_of_srtp_alone_does_not_end_a_plain_call) {
    sip_gateway_rig rig;
    app_call& app = rig.connect_outgoing();
    rig.request("INVITE", offering("m=audio 6100 RTP/SAVP 8;" + crypto_line, 2));
    app.send_media(media_of("G711A", select));
    EXPECT_EQ(rig.sent(), "200");
}

TEST(sip_srtp, a_key_offered_with_plain_rtp_is_answered_likewise) {
    const std::string optional_key = "m=audio 6000 RTP/AVP 8;" + crypto_line;
    const std::string h264 = ";a=rtpmap:99 H264/90000";
    for (const std::string video : {"", ";m=video 6002 RTP/AVP 99"}) { // has no key
        SCOPED_TRACE(video);
        const std::string media = optional_key + video + h264;
        sip_gateway_rig rig;
        rig.connect_incoming(offering(media), sdp_media(media, select));
        rig.request("INVITE", offering(optional_key + ";a=sendonly" + video + h264, 2));
        EXPECT_EQ(lines_of(rig.last("200").body(), {"m=", "a=crypto"}),
                  "m=audio 6000 RTP/AVP 8 13;" + crypto_line + "|2^31" + video);
    }
}

// Returns SDP lines for audio with a key, and for video.
std::string protected_audio_and(const std::string& video, unsigned audio_port = 6000) {
    return lib_string("m=audio %u RTP/SAVP 8;%s;m=video 6002 %s;a=rtpmap:99 H264/90000", audio_port,
                      crypto_line, video);
}

// With the key of the audio, the video couldn't be decrypted.
TEST(sip_srtp, the_video_never_gets_the_key_of_the_audio) {
    for (const std::string& video : {"RTP/SAVP 99;" + video_key, std::string("RTP/AVP 99")})
        for (const bool is_early : {false, true}) {
            SCOPED_TRACE(video + (is_early ? " early" : ""));
            const auto of_other_leg = [&](channels_command command, unsigned port = 6000) {
                return sdp_media(protected_audio_and(video, port), command);
            };
            sip_gateway_rig rig;
            const auto expect_both_streams_in = [&](const char* message) {
                EXPECT_EQ(lines_of(rig.last(message).body(), {"m=", "a=crypto"}),
                          "m=audio 6000 RTP/SAVP 8 13;" + crypto_line + "|2^31;m=video 6002 " +
                              video);
            };
            const sip_extra offer = offering(protected_audio_and(video));
            rig.request("INVITE", offer);
            app_call& app = rig.accept();
            if (is_early) { // the other phone moves its audio before it answers
                app.send(
                    sig_event_progress{.media = of_other_leg(select, 7000), .in_band_info = true});
                app.send_media(of_other_leg(proposal));
                app.send(sig_event_conn{});
                expect_both_streams_in("200");
            } else {
                app.send(sig_event_conn{.media = of_other_leg(select)});
            }
            rig.peer.join(rig.last("200"));
            rig.request("ACK");
            rig.request("INVITE", offer); // refreshes the session
            expect_both_streams_in("200");
            rig.request("ACK");
            app.send_facility(fty_event_hold_notify{});
            expect_both_streams_in("INVITE");
        }
}

// The other leg finds the key of the video only in the SDP text.
TEST(sip_srtp, crossing_and_refused_exchanges_give_the_other_leg_the_key_of_the_video) {
    const std::string video = "RTP/SAVP 99;" + video_key, others = "RTP/SAVP 99;" + crypto_line;
    for (const bool is_refused : {false, true}) {
        SCOPED_TRACE(is_refused);
        sip_gateway_rig rig;
        app_call& app = rig.connect_incoming(offering(protected_audio_and(video)),
                                             sdp_media(protected_audio_and(others), select));
        if (is_refused) {
            app.send_media({.command = request});
            rig.respond("INVITE", 488);
        } else {
            rig.request("INVITE", offering(protected_audio_and(video, 6004), 2));
            app.send_media(sdp_media(protected_audio_and(others, 7004), proposal));
        }
        const call_media& told = app.last<sig_event_channels>().media;
        EXPECT_EQ(told.command, is_refused ? proposal : select);
        ASSERT_FALSE(told.faststart.empty());
        EXPECT_HAS(told.faststart.begin()->str(), video_key);
    }
}

// A phone without SRTP refuses each offer with SRTP.
TEST(sip_srtp, a_peer_that_refuses_srtp_is_retrieved_with_plain_rtp) {
    sip_gateway_rig rig;
    app_call& app = rig.connect_incoming();
    app.send_facility(fty_event_remote_hold{});
    rig.peer_answers("inactive");
    app.send_facility(fty_event_remote_retrieve{});
    app.send_media(protected_media_of("G711A", proposal));
    ASSERT_EQ(lines_of(rig.last("INVITE").body()), "m=audio 4000 RTP/SAVP 8 13");
    rig.respond("INVITE", 488);
    rig.pass(ticks_per_second);
    EXPECT_EQ(lines_of(rig.last("INVITE").body(), {"m=", "a=send"}),
              "m=audio 4000 RTP/AVP 8 13;a=sendrecv");
}

// The other phone offers only SRTP, and H.323 on the way can't tell it of the refusal.
TEST(sip_srtp, a_plain_call_goes_on_without_srtp_if_the_refusal_cannot_be_passed_on) {
    const std::string plain = "m=audio 6000 RTP/AVP 8",
                      secure = "m=audio 6000 RTP/SAVP 8;" + crypto_line;
    for (const bool was_secure : {false, true}) {
        SCOPED_TRACE(was_secure);
        sip_gateway_rig rig;
        app_call& app = rig.connect_incoming(offering(was_secure ? secure : plain),
                                             was_secure ? protected_media_of("G711A")
                                                        : media_of("G711A", select));
        std::ignore = rig.sent();
        app.send_media(sdp_media("m=audio 4002 RTP/SAVP 8;" + crypto_line, proposal));
        rig.respond("INVITE", 488);
        rig.pass(ticks_per_second);
        EXPECT_EQ(rig.sent(), was_secure ? "INVITE ACK" : "INVITE ACK INVITE");
        if (was_secure)
            continue;
        EXPECT_EQ(lines_of(rig.last("INVITE").body()), "m=audio 4002 RTP/AVP 8 13");
        rig.respond("INVITE", 488);
        rig.pass(2 * ticks_per_second);
        EXPECT_EQ(rig.sent(), "ACK"); // it is offered only once
    }
}

// The peer can't refuse an offer that it gets in a response.
TEST(sip_srtp, in_a_plain_call_an_offerless_invite_gets_a_plain_offer) {
    for (const bool holds_on : {false, true}) { // the peer, after the call layer has retrieved it
        SCOPED_TRACE(holds_on);
        sip_gateway_rig rig;
        app_call& app = rig.connect_incoming();
        if (holds_on) {
            app.send_facility(fty_event_remote_hold{});
            rig.peer_answers("inactive");
            rig.peer_offers("inactive");
            rig.request("ACK");
            app.send_facility(fty_event_remote_retrieve{});
            app.send_media(media_of("G711A", proposal));
            rig.peer_answers("inactive");
        }
        rig.request("INVITE");
        app.send_media(protected_media_of("G711A", proposal));
        EXPECT_EQ(lines_of(rig.last("200").body()), "m=audio 4000 RTP/AVP 8 13");
    }
}

// The other party has no media yet, because the target of its transfer still rings.
TEST(sip_srtp, in_an_encrypted_call_silence_is_offered_with_srtp) {
    sip_gateway_rig rig;
    app_call& app = rig.connect_incoming(offering("m=audio 6000 RTP/SAVP 8;" + crypto_line),
                                         protected_media_of("G711A"));
    rig.request("INVITE");
    const channels silence{.type = channels_type::remote,
                           .coders = {silent_entry(coder::g711a, 20)}};
    app.send(sig_event_channels{.media = {.channels = silence.encode(), .command = proposal}});
    EXPECT_EQ(lines_of(rig.last("200").body()), "m=audio 9 RTP/SAVP 8 13");
}

// Our offer had SRTP and plain RTP, both with the same codec, and DTMF. The peer offers new media
// while a client holds the call, so the other party has none for the answer.
TEST(sip_srtp, silence_fits_the_offer_of_a_peer_with_plain_rtp) {
    const std::string dtmf = " 101;a=rtpmap:101 telephone-event/8000";
    const std::string refused = "m=audio 0 RTP/SAVP 8;", plain = "m=audio 6002 RTP/AVP ";
    for (const std::string& media : {
             refused + plain + "8" + dtmf,
             refused + plain + "0" + dtmf,
             plain + "8;" + crypto_line, // some phones forget refused streams
             "m=audio 6002 RTP/SAVP 0;" + crypto_line + ";" + plain + "8",
         }) {
        SCOPED_TRACE(media);
        sip_gateway_rig rig;
        app_call& app = rig.connect_incoming();
        app.send_media(sdp_media(
            "m=audio 4002 RTP/SAVP 8;" + crypto_line + ";m=audio 4004 RTP/AVP 8" + dtmf, proposal));
        rig.respond("INVITE", 200, offering(refused + "m=audio 6000 RTP/AVP 8" + dtmf, 2));
        std::ignore = rig.sent();
        rig.request("INVITE", offering(media, 3));
        app.send_media({.command = close});
        EXPECT_EQ(rig.sent(), "200");
    }
}

// The peer has refused our stream with SRTP, but offers a key on the plain one.
TEST(sip_srtp, an_unused_key_leaves_the_plain_stream_open) {
    sip_gateway_rig rig;
    app_call& app = rig.connect_incoming();
    rig.request("INVITE",
                offering("m=audio 0 RTP/SAVP 8;m=audio 6002 RTP/AVP 8;" + crypto_line, 2));
    app.send_media(sdp_media("m=audio 0 RTP/SAVP 8;m=audio 4004 RTP/AVP 8", select));
    EXPECT_EQ(lines_of(rig.last("200").body()),
              "m=audio 0 RTP/SAVP 8 13;m=audio 4004 RTP/AVP 8 13");
}

// The same peer holds the call. Our offer had both streams, and only the plain one is in use.
TEST(sip_srtp, an_unused_key_in_a_hold_leaves_the_plain_stream_open) {
    const std::string answer = "m=audio 0 RTP/SAVP 8;m=audio 6000 RTP/AVP 8";
    sip_gateway_rig rig;
    rig.connect_outgoing(
        sdp_media("m=audio 4000 RTP/SAVP 8;" + crypto_line + ";m=audio 4002 RTP/AVP 8", proposal),
        offering(answer));
    rig.request("INVITE", offering(answer + ";a=inactive;" + crypto_line, 2));
    EXPECT_EQ(lines_of(rig.last("200").body()),
              "m=audio 0 RTP/SAVP 8 13;m=audio 4002 RTP/AVP 8 13");
}

// The peer refuses the stream with SRTP. For the other party, that stream must stay closed. If that
// party is a SIP phone whose offer was only assumed, it learns of the hold from the peer's SDP.
TEST(sip_srtp, a_peer_that_still_holds_gives_silence_on_its_own_stream_only) {
    for (const media_refusal refusal : {media_refusal::none, media_refusal::refused_now}) {
        sip_gateway_rig rig;
        app_call& app = rig.connect_incoming();
        app.send_facility(fty_event_hold_notify{});
        rig.peer_answers("recvonly");
        rig.peer_offers("inactive");
        rig.request("ACK");
        channels both{.type = channels_type::remote};
        channels_from_sdp(sdp_at("10.0.0.8", "m=audio 4000 RTP/SAVP 8;" + crypto_line +
                                                 ";m=audio 4002 RTP/AVP 8"),
                          both);
        app.send_media({.channels = both.encode(), .command = proposal, .refusal = refusal});
        rig.respond("INVITE", 200,
                    offering("m=audio 0 RTP/SAVP 8;m=audio 6002 RTP/AVP 8;a=inactive", 9));
        std::string ports;
        for (const coder_entry& each :
             channels::decode(app.last<sig_event_channels>().media.channels).coders)
            ports += lib_string("%u ", each.port);
        EXPECT_EQ(ports, refusal == media_refusal::none ? "9 " : "6002 ");
    }
}

// A phone may offer other codecs with SRTP than without it.
TEST(sip_srtp, plain_rtp_is_accepted_in_a_codec_that_has_no_srtp) {
    sip_gateway_rig rig;
    app_call& app = rig.connect_incoming();
    app.send_media({.command = request});
    rig.respond("INVITE", 200,
                offering("m=audio 6000 RTP/SAVP 8;" + crypto_line + ";m=audio 6002 RTP/AVP 0"));
    app.send_media(sdp_media("m=audio 0 RTP/SAVP 8;m=audio 4002 RTP/AVP 0", select));
    EXPECT_EQ(lines_of(rig.last("ACK").body()),
              "m=audio 0 RTP/SAVP 8 13;m=audio 4002 RTP/AVP 0 13");
}

// The peer has declined the SDES key of our offer, so later answers must not have a key.
TEST(sip_srtp, a_peer_that_has_chosen_dtls_gets_it_when_it_holds_or_changes_ports) {
    const std::string print = "a=fingerprint:sha-256 " + std::string(95, 'A');
    channels own = record_of("G711A");
    own.key = {.tag = 3, .suite = srtp_suite::aes128_80, .material = {1}};
    own.audio.fingerprint = {byte_view("0123456789abcdef0123456789abcdef")};
    sip_gateway_rig rig;
    app_call& app = rig.connect_outgoing(
        {.channels = own.encode(), .command = proposal, .channel = any_channel},
        offering("m=audio 6000 RTP/SAVP 8;a=setup:active;" + print));
    const auto answer_to = [&](unsigned port, const char* direction, unsigned version) {
        rig.request("INVITE",
                    offering(lib_string("m=audio %u UDP/TLS/RTP/SAVP 8;a=setup:actpass;", port) +
                                 print + direction,
                             version));
        if (port != 6000)
            app.send_media({.channels = own.encode(), .command = select, .channel = any_channel});
        const std::string answer = lines_of(rig.last("200").body(), {"m=", "a=crypto", "a=setup"});
        rig.request("ACK");
        return answer;
    };
    const std::string media = "m=audio 4000 UDP/TLS/RTP/SAVP 8 13;a=setup:";
    EXPECT_EQ(answer_to(6000, ";a=sendonly", 2), media + "passive"); // both keep their DTLS roles
    EXPECT_EQ(answer_to(6000, ";a=sendrecv", 3), media + "passive");
    own.key = {};
    EXPECT_EQ(answer_to(6002, "", 4), media + "active"); // a new port may change the roles
}

// The peer retrieves the call in two steps. The second one offers DTLS, and must not be refused.
TEST(sip_srtp, a_dtls_offer_during_a_plain_hold_keeps_the_call) {
    const std::string print = "a=fingerprint:sha-256 " + std::string(95, 'A');
    sip_gateway_rig rig;
    rig.connect_outgoing(
        sdp_media("m=audio 4000 RTP/SAVP 8;" + crypto_line + ";m=audio 4000 RTP/AVP 8", proposal),
        offering("m=audio 0 RTP/SAVP 8;m=audio 6000 RTP/AVP 8"));
    rig.request("INVITE", offering("m=audio 0 RTP/SAVP 8;m=audio 6000 RTP/AVP 8;a=inactive", 2));
    rig.request("ACK");
    rig.request(
        "INVITE",
        offering("m=audio 6002 RTP/SAVP 8;a=inactive;" + print + ";m=audio 0 RTP/AVP 8", 3));
    EXPECT_HAS(lines_of(rig.last("200").body()), "m=audio 4000 ");
}

} // namespace

} // namespace tarv_os

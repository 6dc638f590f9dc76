// Offer and answer in whole calls whose media end in this device or are relayed.
#include "common/media/stun_client.h"
#include "common/os/log_events.h"
#include "common/voip/ph_event.h"
#include "test/unit/expect_has.h"
#include "test/unit/media/fake_channel.h"
#include "test/unit/protocol/sip/call/sip_media_texts.h"
#include "test/unit/protocol/sip/sip_rig.h"

namespace tarv_os {

namespace {

using enum channels_command;
constexpr auto local = channels_type::local, relay = channels_type::relay;

class sip_local_media : public testing::Test {
protected:
    explicit sip_local_media(const std::string& options = {}) : rig(options) {
        const char* const line[] = {"MEDIA"};
        media_.reset(module::find("media")->create(line));
        rtp_channels = fake_channel::make;
        rig.add_gateway();
    }
    ~sip_local_media() {
        for (app_call& app : rig.calls)
            app.close();
        for (const auto& channel : fake_channel::all)
            EXPECT_TRUE(channel->closed);
        rtp_channels = make_rtp_channel;
        fake_channel::all.clear();
    }

    void ports_come(app_call& app, uint16_t port = 16384, const candidate_section& ice = {}) {
        fake_channel::all.back()->reports_to->initialized({.addr = ip_addr::v4(10, 0, 0, 1),
                                                           .rtp_port = port,
                                                           .rtcp_port = uint16_t(port + 1),
                                                           .t38_port = uint16_t(port + 2),
                                                           .audio = ice});
        serial_queue_run();
        // The call layer doesn't take over the media channel.
        app.channel.send(channel_event_media_reject{});
    }
    // Returns the settings that the media engine has received since the last call.
    std::string engine() {
        std::string settings, last;
        std::istringstream all(std::exchange(rig.kernel.debug, {}));
        for (std::string line; std::getline(all, line);)
            if (line.ends_with(';') && (line != last || line.starts_with("media_config")))
                settings += last = line;
        return settings;
    }
    app_call& answer(const std::string& offer, const coder_config& preferences,
                     const char* coders = "G711u G711A DTMF T38UDP", channels_type type = local,
                     const candidate_section& ice = {}) {
        rig.request("INVITE", offering(offer));
        app_call& app = rig.accept();
        app.channel.send(channel_event_init{preferences});
        app.send(sig_event_conn{.media = media_of(coders, select, type, 0)});
        ports_come(app, 16384, ice);
        rig.peer.join(rig.last("200"));
        rig.request("ACK");
        std::ignore = rig.sent();
        std::ignore = app.received();
        return app;
    }

    sip_rig rig;

private:
    std::unique_ptr<module_entity> media_;
};

TEST_F(sip_local_media, an_incoming_call_gets_ports_a_codec_and_a_key) {
    app_call& app = answer(
        "m=audio 6000 RTP/SAVP 0 8 96;a=rtpmap:96 telephone-event/8000;" + crypto_line,
        {.coder = coder::g711a, .frame = 30, .exclusive = true, .srtp = srtp_suite::aes128_32});
    const std::string sdp = rig.last("200").body();
    EXPECT_EQ(lines_of(sdp, {"m=", "c="}), "m=audio 16384 RTP/SAVP 8 96 13;c=IN IP4 10.0.0.1");
    const std::string key = lines_of(sdp, {"a=crypto"});
    EXPECT_TRUE(key.starts_with("a=crypto:3 AES_CM_128_HMAC_SHA1_80 inline:")) << key;
    EXPECT_LACKS(key, "S0tLS0tL");
    EXPECT_EQ(engine(), "sendrecv;media_config 16 10.0.0.9:6000;sendrecv;");
    EXPECT_EQ(app.channel.last<channel_event_init>().config.coder, coder::g711a);
    EXPECT_STREQ(app.last<sig_event_media_info>().mode, "LOCAL");
    EXPECT_STREQ(app.last<sig_event_media_info>().security, "SDES");

    app.channel.send(ph_event_dtmf{.digit = '5'});
    EXPECT_EQ(engine(), "rtp_dtmf 5;");
    app.channel.send(ph_event_dtmf_near{'7'});
    EXPECT_EQ(app.channel.last<ph_event_dtmf>().digit, '7');

    ++rig.kernel.random;
    rig.admin.send(module_event_cmd{.data = packet("re_keying")});
    const std::string renewed = lines_of(rig.last("INVITE").body(), {"a=crypto"});
    EXPECT_EQ(renewed.size(), key.size());
    EXPECT_NE(renewed, key);
}

// Callers that don't know our media yet answer no connectivity checks.
TEST_F(sip_local_media, media_that_fail_while_a_call_rings_begin_again_with_the_answer) {
    for (const bool sends_tone : {false, true}) {
        SCOPED_TRACE(sends_tone);
        rig.peer = {.call_id = sends_tone ? "tone" : "no tone"};
        rig.request("INVITE", offering("m=audio 6000 RTP/AVP 8"));
        app_call& app = rig.accept();
        app.channel.send(channel_event_init{{.coder = coder::g711a}});
        app.send(sig_event_progress{.in_band_info = sends_tone});
        app.send(sig_event_channels{media_of("G711A", select, local, 0)});
        ports_come(app);
        EXPECT_HAS(engine(), "media_config 16 10.0.0.9:6000;");
        std::ignore = rig.sent();
        app.channel.send(channel_event_media_config_failed{.reason = 2});
        EXPECT_EQ(engine() + rig.sent(), "");
        app.send(sig_event_conn{});
        EXPECT_HAS(engine(), "media_config 16 10.0.0.9:6000;");
        rig.peer.join(rig.last("200"));
        rig.request("ACK");
        std::ignore = rig.sent();
        app.channel.send(channel_event_media_config_failed{.reason = 2});
        EXPECT_EQ(rig.sent(), "BYE");
    }
}

// A caller may learn of the media of a ringing phone only with the answer.
TEST_F(sip_local_media, media_that_began_before_the_answer_begin_again_if_they_fail_after_it) {
    for (const bool begins_early : {false, true}) {
        SCOPED_TRACE(begins_early);
        rig.peer = {.call_id = begins_early ? "early" : "late"};
        rig.request("INVITE", offering("m=audio 6000 RTP/AVP 8"));
        app_call& app = rig.accept();
        app.channel.send(channel_event_init{{.coder = coder::g711a}});
        if (begins_early) {
            app.send(sig_event_channels{media_of("G711A", select, local, 0)});
            ports_come(app);
            app.send(sig_event_conn{});
        } else {
            app.send(sig_event_conn{.media = media_of("G711A", select, local, 0)});
            ports_come(app);
        }
        rig.peer.join(rig.last("200"));
        rig.request("ACK");
        const auto after_failure = [&] {
            std::ignore = engine() + rig.sent();
            app.channel.send(channel_event_media_config_failed{.reason = 2});
            return engine() + rig.sent();
        };
        if (begins_early) {
            EXPECT_EQ(after_failure(), "media_config 16 10.0.0.9:6000;");
        }
        EXPECT_HAS(after_failure(), "BYE");
    }
}

TEST_F(sip_local_media, an_encrypted_call_gets_its_key_back_after_an_unencrypted_hold) {
    const std::string offer = "m=audio 6000 RTP/SAVP 8;" + crypto_line;
    answer(offer, {.coder = coder::g711a, .srtp = srtp_suite::aes128_32});
    rig.peer_offers("inactive");
    EXPECT_EQ(lines_of(rig.last("200").body(), {"m=", "a=crypto"}), "m=audio 16384 RTP/AVP 8 13");
    rig.request("ACK");
    rig.request("INVITE", offering(offer, 3));
    const std::string back = lines_of(rig.last("200").body(), {"m=", "a=crypto"});
    EXPECT_TRUE(back.starts_with("m=audio 16384 RTP/SAVP 8 13;a=crypto:3 ")) << back;
}

TEST_F(sip_local_media, a_refused_key_is_ignored_again_after_a_hold) {
    const std::string offer = "m=audio 6000 RTP/AVP 8;" + crypto_line;
    answer(offer, {.coder = coder::g711a});
    rig.request("INVITE", offering(offer + ";a=inactive", 2));
    rig.request("ACK");
    engine();
    rig.request("INVITE", offering(offer, 3));
    EXPECT_EQ(engine(), "sendrecv;");
}

TEST_F(sip_local_media, dtls_needs_no_candidates) {
    const std::string print = "a=fingerprint:sha-256 " + std::string(95, 'A');
    const candidate_section own{.fingerprint = {byte_view("0123456789abcdef0123456789abcdef")},
                                .usr = "user",
                                .pwd = "password",
                                .candidates = {{.rtp_port = 16384}}};
    const struct {
        std::string offer;
        std::string media;
        std::string part; // "active" or "passive" in the DTLS handshake
    } cases[] = {
        {"m=audio 6000 RTP/SAVP 8;" + print, "m=audio 16384 RTP/SAVP 8 13"},
        {print + ";m=audio 6000 RTP/SAVP 8", "m=audio 16384 RTP/SAVP 8 13"},
        {print + ";a=setup:actpass;m=audio 6000 UDP/TLS/RTP/SAVPF 8",
         "m=audio 16384 UDP/TLS/RTP/SAVPF 8 13", "active"},
        {print + ";a=setup:active;m=audio 6000 UDP/TLS/RTP/SAVPF 8",
         "m=audio 16384 UDP/TLS/RTP/SAVPF 8 13", "passive"},
    };
    for (const auto& [offer, media, part] : cases) {
        rig.peer = {.call_id = media + offer};
        rig.request("INVITE", offering(offer));
        app_call& app = rig.accept();
        app.channel.send(channel_event_init{{.coder = coder::g711a}});
        app.send(sig_event_conn{.media = media_of("G711A", select, local, 0)});
        ports_come(app, 16384, own);
        EXPECT_EQ(
            lines_of(rig.last("200").body(), {"m=", "a=fingerprint", "a=setup", "a=ice", "a=cand"}),
            media +
                ";a=fingerprint:sha-256 30:31:32:33:34:35:36:37:38:39:61:62:63:64:65:66:"
                "30:31:32:33:34:35:36:37:38:39:61:62:63:64:65:66" +
                (part.empty() ? "" : ";a=setup:" + part));
        EXPECT_HAS(engine(), "10.0.0.9:6000" + (part.empty() ? "" : " " + part) + ";");
    }
}

TEST_F(sip_local_media, a_plain_peer_may_transfer_the_call_to_one_with_dtls) {
    rig.request("INVITE", offering("m=audio 6000 RTP/AVP 8"));
    app_call& app = rig.accept();
    app.channel.send(channel_event_init{{.coder = coder::g711a}});
    app.send(sig_event_conn{.media = media_of("G711A", select, local, 0)});
    ports_come(app, 16384,
               {.fingerprint = {byte_view("0123456789abcdef0123456789abcdef")},
                .candidates = {{.rtp_port = 16384}}});
    const auto answer = [&] { return lines_of(rig.last("200").body(), {"m=", "a=fingerprint"}); };
    EXPECT_EQ(answer(), "m=audio 16384 RTP/AVP 8 13");
    rig.peer.join(rig.last("200"));
    rig.request("ACK");
    rig.request(
        "INVITE",
        offering("m=audio 6100 RTP/SAVP 8;a=fingerprint:sha-256 " + std::string(95, 'B'), 2));
    EXPECT_TRUE(answer().starts_with("m=audio 16384 RTP/SAVP 8 13;a=fingerprint:")) << answer();
}

class sip_late_ice : public sip_local_media {
protected:
    using sip_local_media::sip_local_media;

    // A peer without ICE transfers the call to one with ICE. Returns our answer's user name
    // for ICE, and whether the media engine uses ICE.
    std::string after_transfer() {
        rig.request("INVITE", offering("m=audio 6000 RTP/AVP 8"));
        app_call& app = rig.accept();
        app.channel.send(channel_event_init{{.coder = coder::g711a}});
        app.send(sig_event_conn{.media = media_of("G711A", select, local, 0)});
        ports_come(app, 16384,
                   {.usr = "user", .pwd = "password", .candidates = {{.rtp_port = 16384}}});
        const auto ice = [&] { return lines_of(rig.last("200").body(), {"a=ice-ufrag"}); };
        EXPECT_EQ(ice(), "");
        rig.peer.join(rig.last("200"));
        rig.request("ACK");
        engine();
        rig.request("INVITE", offering("m=audio 6100 RTP/AVP 8;a=ice-ufrag:peer;a=ice-pwd:secret;"
                                       "a=candidate:1 1 UDP 2130706431 10.0.0.9 6100 typ host",
                                       2));
        return ice() + (str::contains(engine(), "10.0.0.9:6100 ice;") ? " and uses it" : "");
    }
};

TEST_F(sip_late_ice, is_used_from_then_on) {
    EXPECT_EQ(after_transfer(), "a=ice-ufrag:user and uses it");
}

class sip_fixed_media : public sip_late_ice {
protected:
    sip_fixed_media() : sip_late_ice("/fixed-media-addr 10.0.0.1") {}
};

// Our answer has no candidates, so the peer wouldn't answer our checks.
TEST_F(sip_fixed_media, never_uses_ice) {
    EXPECT_EQ(after_transfer(), "");
}

TEST_F(sip_local_media, an_offerless_invite_during_a_hold_gets_dtls_again) {
    rig.request("INVITE",
                offering("m=audio 6000 RTP/SAVP 8;a=fingerprint:sha-256 " + std::string(95, 'A')));
    app_call& app = rig.accept();
    app.channel.send(channel_event_init{{.coder = coder::g711a}});
    app.send(sig_event_conn{.media = media_of("G711A", select, local, 0)});
    ports_come(app, 16384, {.fingerprint = {byte_view("0123456789abcdef0123456789abcdef")}});
    rig.peer.join(rig.last("200"));
    rig.request("ACK");
    app.send_facility(fty_event_remote_hold{});
    app.channel.send(channel_event_pause{});
    rig.respond("INVITE", 200, offering("m=audio 6000 RTP/SAVP 8;a=inactive", 2));
    rig.request("INVITE");
    const std::string offer = lines_of(rig.last("200").body(), {"m=", "a=fingerprint"});
    EXPECT_TRUE(offer.starts_with("m=audio 16384 RTP/SAVP 8") &&
                str::contains(offer, "a=fingerprint"))
        << offer;
}

// A phone without SRTP may accept an offer with SRTP as long as the call is on hold.
TEST_F(sip_local_media, a_peer_that_refuses_srtp_when_retrieved_gets_plain_rtp) {
    app_call& app = answer("m=audio 6000 RTP/AVP 8",
                           {.coder = coder::g711a, .srtp = srtp_suite::aes128_80}, "G711A");
    app.send_facility(fty_event_remote_hold{});
    rig.respond("INVITE", 200, offering("m=audio 6000 RTP/AVP 8;a=inactive", 2));
    app.send(sig_event_channels{.media = media_of("G711A", proposal, local, 0)});
    rig.respond("INVITE", 200, offering("m=audio 6000 RTP/SAVP 8;a=inactive", 3));
    app.send_facility(fty_event_remote_retrieve{});
    ASSERT_EQ(lines_of(rig.last("INVITE").body(), {"m=", "a=send"}),
              "m=audio 16384 RTP/SAVP 8 13;a=sendrecv");
    rig.respond("INVITE", 488);
    EXPECT_EQ(lines_of(rig.last("INVITE").body(), {"m=", "a=send"}),
              "m=audio 16384 RTP/AVP 8 13;a=sendrecv");
}

TEST_F(sip_local_media, a_suite_is_answered_under_its_offered_name) {
    for (const std::string name : {"AES_CM_256_HMAC_SHA1_80", "AES_256_CM_HMAC_SHA1_80"}) {
        rig.peer = {.call_id = name};
        answer("m=audio 6000 RTP/SAVP 8;a=crypto:1 " + name + " inline:" + std::string(64, 'a'),
               {.coder = coder::g711a, .srtp = srtp_suite::aes128_80});
        const std::string key = lines_of(rig.last("200").body(), {"a=crypto"});
        EXPECT_TRUE(key.starts_with("a=crypto:1 " + name + " inline:")) << key;
    }
}

TEST_F(sip_local_media, the_channel_answers_reinvites_itself) {
    app_call& app = answer("m=audio 6000 RTP/AVP 8", {.coder = coder::g711a});
    engine();
    rig.request("INVITE", offering("m=audio 6100 RTP/AVP 0 8", 2));
    EXPECT_EQ(lines_of(rig.last("200").body()), "m=audio 16384 RTP/AVP 0 13");
    EXPECT_EQ(engine(),
              "inactive;media_config 0 [::]:0;inactive;media_config 17 10.0.0.9:6100;sendrecv;");
    rig.request("ACK");
    std::ignore = rig.sent();

    rig.request("INVITE", offering("m=image 6200 udptl t38", 3));
    EXPECT_TRUE(rig.sent().ends_with("488")); // the channel supports no fax, and keeps its audio
    EXPECT_TRUE(engine().ends_with("sendrecv;media_config 17 10.0.0.9:6100;"));
    rig.request("ACK");

    app.channel.send(ph_event_dtmf{.digit = '5'}); // the peer has no payload type for digits
    EXPECT_EQ(rig.sent(), "INFO");
}

TEST_F(sip_local_media, a_fax_tone_offers_t38_and_a_refusal_restores_the_audio) {
    app_call& app = answer("m=audio 6000 RTP/AVP 8", {.coder = coder::g711a, .fax = true});
    app.channel.send(channel_event_init{{.coder = coder::t38tcp}});
    EXPECT_EQ(lines_of(rig.last("INVITE").body()), "m=image 16386 udptl t38");
    rig.respond("INVITE", 488);
    EXPECT_EQ(lines_of(rig.last("INVITE").body()), "m=audio 16384 RTP/AVP 8 13");
    rig.peer_answers();
    EXPECT_TRUE(engine().ends_with("media_config 16 10.0.0.9:6000;sendrecv;"));

    app.channel.send(channel_event_init{{.coder = coder::t38udp}});
    rig.respond("INVITE", 200, offering("m=image 6200 udptl t38", 3));
    EXPECT_TRUE(engine().ends_with("media_config 64 10.0.0.9:6200;sendrecv;"));
    EXPECT_EQ(app.channel.last<channel_event_init>().config.coder, coder::t38udp);
}

TEST_F(sip_local_media, a_fax_that_our_sdp_cannot_name_leaves_the_audio) {
    rig.reconfigure("/t38-cap 2");
    for (const channels_type type : {local, relay})
        for (const std::string closed : {"", "m=audio 0 RTP/AVP 8;"}) {
            rig.peer = {.call_id = std::to_string(rig.calls.size())};
            app_call& app = answer("m=audio 6000 RTP/AVP 8", {.coder = coder::g711a, .fax = true},
                                   "G711A T38UDP", type);
            engine();
            rig.request("INVITE", offering(closed + "m=image 6200 udptl t38", 2));
            EXPECT_EQ(rig.sent(), "488");
            rig.request("ACK");
            app.channel.send(channel_event_init{{.coder = coder::t38udp}});
            EXPECT_EQ(rig.sent() + engine(), "");
        }
}

// A side that doesn't know of the hold looks for a path to the other's closed port, and then ends
// the call.
TEST_F(sip_local_media, both_sides_can_hold_a_fax) {
    app_call& app = answer("m=audio 6200 RTP/AVP 8", {.coder = coder::g711a, .fax = true});
    rig.request("INVITE", offering("m=image 6200 udptl t38", 2));
    rig.request("ACK");
    std::ignore = app.received();
    rig.request("INVITE", offering("m=image 6200 udptl t38;a=inactive", 3));
    EXPECT_EQ(lines_of(rig.last("200").body(), {"m=", "a=inactive"}),
              "m=image 16386 udptl t38;a=inactive");
    EXPECT_EQ(app.received(), "SIG_FACILITY(FTY_REMOTE_HOLD)");
    rig.request("ACK");
    rig.request("INVITE", offering("m=image 6200 udptl t38", 4));
    EXPECT_EQ(app.received(), "SIG_FACILITY(FTY_REMOTE_RETRIEVE)");
    rig.request("ACK");
    app.channel.send(channel_event_pause{});
    EXPECT_EQ(lines_of(rig.last("INVITE").body(), {"m=", "a=send"}),
              "m=image 16386 udptl t38;a=sendonly");
}

TEST_F(sip_local_media, a_hold_that_ends_a_fax_keeps_a_port_for_the_audio) {
    answer("m=audio 6200 RTP/AVP 8", {.coder = coder::g711a, .frame = 20, .fax = true});
    rig.request("INVITE", offering("m=image 6200 udptl t38", 2));
    ASSERT_EQ(lines_of(rig.last("200").body()), "m=image 16386 udptl t38");
    rig.request("ACK");
    rig.request("INVITE", offering("m=audio 6200 RTP/AVP 8;a=inactive", 3));
    EXPECT_EQ(lines_of(rig.last("200").body(), {"m=", "a=inactive"}),
              "m=audio 16384 RTP/AVP 8 13;a=inactive");
}

TEST_F(sip_local_media, the_audio_continues_after_a_change_that_fails) {
    enum : uint8_t { unanswered, refused, answered_without_sdp, cancelled };
    for (const uint8_t change : {unanswered, refused, answered_without_sdp, cancelled}) {
        SCOPED_TRACE(+change);
        rig.peer = {.call_id = std::to_string(change)};
        app_call& app = answer("m=audio 6000 RTP/AVP 8", {.coder = coder::g711a}, "G711A", relay);
        if (change == cancelled) {
            rig.request("INVITE", offering("m=audio 6100 RTP/AVP 0", 2));
            rig.request("CANCEL");
        } else {
            app.send_media(media_of("G711u", proposal, relay));
            ASSERT_EQ(rig.sent(), "INVITE");
            rig.respond("INVITE", change == unanswered ? 100 : change == refused ? 500 : 200);
            rig.pass(3 * ticks_per_second);
        }
        EXPECT_HAS(engine(), "media_config 0 [::]:0;inactive;sendrecv;"
                             "media_config 16 10.0.0.9:6000;");
    }
}

TEST_F(sip_local_media, a_relay_offers_its_own_ports_and_keeps_its_codec) {
    app_call& app = rig.dial({.cdpn = party_number::from_text("100"),
                              .media = media_of("G711u G711A", proposal, relay)});
    EXPECT_EQ(rig.sent(), "");
    ports_come(app);
    EXPECT_EQ(lines_of(rig.last("INVITE").body(), {"m=", "c=", "a=send"}),
              "m=audio 16384 RTP/AVP 0 8 101 13;c=IN IP4 10.0.0.1;a=sendrecv");
    rig.peer.join(rig.last("INVITE"));
    rig.respond("INVITE", 200, {.body = sdp_of_peer()});
    const call_media& answered = app.last<sig_event_conn>().media;
    EXPECT_EQ(media_text(answered), "SELECT G711A");
    EXPECT_EQ(channels::decode(answered.channels).type, relay);
    std::ignore = app.received();

    rig.request("INVITE", offering("m=audio 6100 RTP/AVP 8 0", 2));
    EXPECT_EQ(lines_of(rig.last("200").body()), "m=audio 16384 RTP/AVP 8 13");
    EXPECT_EQ(app.received(), "");
    EXPECT_TRUE(engine().ends_with("media_config 16 10.0.0.9:6100;sendrecv;"));
}

TEST_F(sip_local_media, the_channel_answers_updates_and_offerless_invites) {
    for (const channels_type type : {local, relay}) {
        rig.peer = {.call_id = type == local ? "local" : "relay"};
        app_call& app = answer("m=audio 6000 RTP/AVP 8", {.coder = coder::g711a}, "G711A", type);
        rig.request("UPDATE", offering("m=audio 6100 RTP/AVP 8", 2));
        ASSERT_EQ(rig.sent(), "200");
        EXPECT_EQ(lines_of(rig.last("200").body(), {"m=", "c="}),
                  "m=audio 16384 RTP/AVP 8 13;c=IN IP4 10.0.0.1");
        EXPECT_TRUE(engine().ends_with("media_config 16 10.0.0.9:6100;sendrecv;"));

        rig.request("INVITE");
        if (type == relay) // only the relay's other leg knows what to offer
            app.send_media(media_of("G711A", proposal, relay));
        ASSERT_EQ(rig.sent(), "200");
        EXPECT_TRUE(lines_of(rig.last("200").body()).starts_with("m=audio 16384 "));
        rig.request("ACK", offering("m=audio 6200 RTP/AVP 8", 3));
        EXPECT_TRUE(engine().ends_with("media_config 16 10.0.0.9:6200;sendrecv;"));

        app.send_media({.command = request});
        ASSERT_EQ(rig.last("INVITE").body(), "");
        rig.respond("INVITE", 200, offering("m=audio 6300 RTP/AVP 8", 4));
        if (type == relay)
            app.send_media(media_of("G711A", select, relay));
        ASSERT_EQ(rig.sent(), "INVITE ACK");
        EXPECT_TRUE(lines_of(rig.last("ACK").body()).starts_with("m=audio 16384 "));
    }
}

TEST_F(sip_local_media, a_relay_that_requests_an_offer_answers_it_in_the_ack) {
    app_call& app =
        rig.dial({.cdpn = party_number::from_text("100"), .media = media_of("", request, relay)});
    EXPECT_EQ(rig.last("INVITE").body(), "");
    rig.respond("INVITE", 200, offering("m=audio 6000 RTP/AVP 0 8"));
    EXPECT_EQ(media_text(app.last<sig_event_channels>().media), "PROPOSAL G711u G711A");
    app.send_media(media_of("G711A", select, relay));
    EXPECT_EQ(rig.sent(), "INVITE");
    ports_come(app);
    EXPECT_EQ(lines_of(rig.last("ACK").body()), "m=audio 16384 RTP/AVP 8 13");
    EXPECT_TRUE(engine().ends_with("media_config 16 10.0.0.9:6000;sendrecv;"));
}

TEST_F(sip_local_media, a_setup_continues_when_an_unpause_takes_the_ports_it_waits_for) {
    app_call& app = rig.dial(
        {.cdpn = party_number::from_text("100"), .media = media_of("G711A", proposal, relay)});
    app.channel.send(channel_event_unpause{});
    const uint32_t ref = app.channel.last<channel_event_unpause_ack>().ref;
    app.channel.send(channel_event_unpause_ack{1});
    app.channel.send(channel_event_unpause_start{ref});
    app.channel.send(channel_event_unpause_done{ref, record_of("G711u", relay).encode()});
    ports_come(app);
    EXPECT_EQ(lines_of(rig.last("INVITE").body()), "m=audio 16384 RTP/AVP 0 101 13");
}

// The user has held the peer, and transfers it to a party whose media are relayed. If that party
// rings for long, the peer's offer is answered without it, and repeated later.
TEST_F(sip_local_media, a_transferred_peer_gets_the_media_of_the_relay_not_of_the_user) {
    for (const bool rings_long : {false, true}) {
        SCOPED_TRACE(rings_long);
        rig.peer = {.call_id = std::to_string(rings_long)};
        app_call& app =
            rig.dial({.cdpn = party_number::from_text("100"), .media = app_media(proposal)});
        rig.peer.join(rig.last("INVITE"));
        rig.respond("INVITE", 200, {.body = sdp_of_peer()});
        app.send_facility(fty_event_remote_hold{});
        rig.peer_answers("recvonly");

        app.channel.send(channel_event_unpause{});
        app.send_facility(fty_event_remote_retrieve{});
        const uint32_t ref = app.channel.last<channel_event_unpause_ack>().ref;
        app.channel.send(channel_event_unpause_ack{INT32_MAX}); // this one shall ask for an offer
        app.channel.send(channel_event_unpause_start{ref});
        app.channel.send(channel_event_unpause_done{ref, packet_from_type(relay)});
        rig.respond("INVITE", 200, offering("m=audio 6000 RTP/AVP 8", 3));
        ASSERT_EQ(media_text(app.last<sig_event_channels>().media), "PROPOSAL G711A");
        if (rings_long) {
            rig.pass(7 * ticks_per_second);
            std::ignore = rig.sent();
            app.send_media(media_of("G711A", select, relay));
            ASSERT_EQ(rig.sent(), "INVITE");
            rig.respond("INVITE", 200, offering("m=audio 6000 RTP/AVP 8", 4));
        }
        app.send_media(media_of("G711A", select, relay));
        ports_come(app);
        EXPECT_EQ(lines_of(rig.last("ACK").body()), "m=audio 16384 RTP/AVP 8 13");
    }
}

TEST_F(sip_local_media, an_answer_for_the_party_that_has_left_changes_nothing) {
    app_call& app = rig.dial(
        {.cdpn = party_number::from_text("100"), .media = media_of("G711A", proposal, relay)});
    ports_come(app);
    rig.peer.join(rig.last("INVITE"));
    rig.respond("INVITE", 200, {.body = sdp_of_peer()});
    app.channel.send(channel_event_unpause{});
    const uint32_t ref = app.channel.last<channel_event_unpause_ack>().ref;
    app.channel.send(channel_event_unpause_ack{1}); // the new party will make an offer
    app.channel.send(channel_event_unpause_start{ref});
    app.channel.send(channel_event_unpause_done{ref, packet_from_type(relay)});
    std::ignore = rig.sent();
    app.send_media(media_of("G711A", select));
    EXPECT_EQ(rig.sent(), "");
}

TEST_F(sip_local_media, candidates_are_offered_and_behind_a_nat_the_outside_address_is_used) {
    const candidate_section ice{
        .usr = "user",
        .pwd = "password",
        .candidates = {{.addr = ip_addr::v4(10, 0, 0, 1), .rtp_port = 16384},
                       {.addr = ip_addr::v4(203, 0, 113, 5),
                        .rtp_port = 7000,
                        .type = candidate_type::srflx}}};
    const auto offered = [&] {
        ports_come(rig.dial({.cdpn = party_number::from_text("100"),
                             .media = media_of("G711A", proposal, local, 0)}),
                   16384, ice);
        return lines_of(rig.last("INVITE").body(), {"m=", "c=", "a=ice-ufrag"});
    };
    EXPECT_EQ(offered(), "m=audio 16384 RTP/AVP 8 13;c=IN IP4 10.0.0.1;a=ice-ufrag:user");

    rig.peer.addr.addr = ip_addr::v4(192, 0, 2, 9);
    rig.provider().set_stun_server(rig.add_gateway(), "192.0.2.1");
    rig.admin.send(stun_event_discovery_result{.nat_type = stun_nat_type::full_cone_nat});
    EXPECT_EQ(offered(), "m=audio 7000 RTP/AVP 8 13;c=IN IP4 203.0.113.5;a=ice-ufrag:user");
}

TEST_F(sip_local_media, a_pause_with_a_codec_offers_music) {
    app_call& app = answer("m=audio 6000 RTP/AVP 8", {.coder = coder::g711a});
    app.channel.send(channel_event_pause{coder::g711u});
    EXPECT_EQ(lines_of(rig.last("INVITE").body(), {"m=", "a=send"}),
              "m=audio 9 RTP/AVP 0 13;a=sendonly");
    rig.respond("INVITE", 200, offering("m=audio 6100 RTP/AVP 0;a=recvonly", 2));
    EXPECT_EQ(rig.sent(), "INVITE ACK");
    EXPECT_HAS(rig.kernel.debug, "MOH to 10.0.0.9:6100");
}

TEST_F(sip_local_media, without_ports_the_call_is_released) {
    app_call& app = rig.dial(
        {.cdpn = party_number::from_text("100"), .media = media_of("G711A", proposal, local, 0)});
    ports_come(app, 0);
    EXPECT_EQ(rig.sent(), "");
    EXPECT_EQ(app.last<log_event_error>().code, 0x70005u);
    EXPECT_TRUE(app.channel.received().ends_with("PH-DEACTIVATE"));
}

TEST_F(sip_local_media, a_pause_holds_the_peer_and_the_unpause_offers_new_ports) {
    app_call& app = answer("m=audio 6000 RTP/AVP 8", {.coder = coder::g711a});
    app.channel.send(channel_event_pause{});
    EXPECT_TRUE(fake_channel::all.back()->closed);
    EXPECT_EQ(lines_of(rig.last("INVITE").body(), {"a=send"}), "a=sendonly");
    rig.peer_answers("recvonly");

    app.channel.send(channel_event_unpause{});
    const uint32_t ref = app.channel.last<channel_event_unpause_ack>().ref;
    app.channel.send(channel_event_unpause_ack{1});
    app.channel.send(channel_event_unpause_start{ref});
    app.channel.send(channel_event_unpause_done{ref, record_of("G711A", local, 0).encode()});
    ports_come(app, 16400);
    EXPECT_EQ(lines_of(rig.last("INVITE").body(), {"m=", "a=send"}),
              "m=audio 16400 RTP/AVP 8 13;a=sendrecv");
    rig.peer_answers("", 6100);
    EXPECT_TRUE(engine().ends_with("media_config 16 10.0.0.9:6100;sendrecv;"));
}

// A party may also leave out ICE candidates that it doesn't use, or close its port because it holds
// the call, too. Neither changes the media.
TEST_F(sip_local_media, a_new_address_of_a_retrieved_party_counts) {
    const std::string plain = "m=audio 6000 RTP/AVP 8",
                      host = ";a=ice-pwd:secret;a=candidate:1 1 UDP 9 10.0.0.9 6000 typ host",
                      mapped = ";a=candidate:2 1 UDP 8 192.0.2.9 6000 typ srflx",
                      ice = plain + ";a=ice-ufrag:peer" + host;
    const struct {
        std::string offer, answer, config;
    } cases[] = {
        {plain, "m=audio 6002 RTP/AVP 8", "10.0.0.9:6002"},
        {ice, plain + ";a=ice-ufrag:new" + host, "10.0.0.9:6000 ice"},
        {ice + mapped, ice, ""},
        {plain, "m=audio 0 RTP/AVP 8", ""},
    };
    for (const channels_type type : {local, relay})
        for (const auto& each : cases) {
            SCOPED_TRACE(each.answer + (type == local ? " local" : " relay"));
            rig.peer = {.call_id = std::to_string(rig.calls.size())};
            app_call& app =
                answer(each.offer, {.coder = coder::g711a}, "G711A", type,
                       {.usr = "user", .pwd = "password", .candidates = {{.rtp_port = 16384}}});
            app.send_facility(fty_event_hold_notify{});
            rig.peer_answers("recvonly");
            std::ignore = app.received();
            app.send_facility(fty_event_retrieve_notify{});
            engine();
            rig.respond("INVITE", 200, offering(each.answer, 3));
            EXPECT_EQ(app.received(), each.config.empty() ? "" : "SIG_CHANNELS");
            EXPECT_HAS(engine(), each.config);
        }
}

TEST_F(sip_local_media, a_relay_takes_a_new_key_without_notifying_the_call_layer) {
    const std::string secure = "m=audio 6000 RTP/SAVP 8;a=crypto:1 AES_CM_128_HMAC_SHA1_80 inline:";
    const std::string key(40, 'A'), new_key(40, 'B');
    rig.request("INVITE", offering(secure + key));
    app_call& app = rig.accept();
    app.channel.send(channel_event_init{{.coder = coder::g711a}});
    channels record = record_of("G711A", relay, 0);
    record.key.suite = srtp_suite::aes128_80;
    app.send(sig_event_conn{.media = {.channels = record.encode(), .command = select}});
    ports_come(app);
    rig.peer.join(rig.last("200"));
    rig.request("ACK");
    app.send_facility(fty_event_hold_notify{});
    rig.respond("INVITE", 200, offering(secure + key + ";a=recvonly", 2));
    std::ignore = app.received();
    app.send_facility(fty_event_retrieve_notify{});
    engine();
    rig.respond("INVITE", 200, offering(secure + new_key, 3));
    EXPECT_EQ(app.received(), "");
    EXPECT_EQ(engine(), "media_config 16 10.0.0.9:6000;");
}

// On a slow line a user may hold, retrieve and hold again before the first answer.
TEST_F(sip_local_media, a_retrieval_between_two_holds_offers_no_closed_port) {
    for (const channels_type type : {local, relay}) {
        SCOPED_TRACE(type == local ? "local" : "relay");
        rig.peer = {.call_id = type == local ? "local" : "relay"};
        app_call& app = answer("m=audio 6000 RTP/AVP 8", {.coder = coder::g711a}, "G711A", type);
        app.send_facility(fty_event_remote_hold{});
        app.channel.send(channel_event_pause{});
        app.channel.send(channel_event_unpause{});
        const uint32_t ref = app.channel.last<channel_event_unpause_ack>().ref;
        app.channel.send(channel_event_unpause_start{ref});
        app.channel.send(channel_event_unpause_done{ref, record_of("G711A", type, 0).encode()});
        app.send_facility(fty_event_remote_retrieve{});
        app.send_facility(fty_event_remote_hold{});
        app.channel.send(channel_event_pause{});
        EXPECT_EQ(rig.sent(), "INVITE");
        rig.peer_answers("inactive");
        EXPECT_LACKS(rig.last("INVITE").body(), "m=audio 0 ");
    }
}

// A new party, which doesn't know of the hold, would wait in vain for a path to the closed ports.
TEST_F(sip_local_media, a_pause_remains_a_hold_if_the_peer_offers_to_talk) {
    app_call& app = answer("m=audio 6000 RTP/AVP 8", {.coder = coder::g711a});
    app.channel.send(channel_event_pause{});
    rig.respond("INVITE", 200, offering("m=audio 6000 RTP/AVP 8;a=recvonly", 2));
    rig.request("INVITE", offering("m=audio 6000 RTP/AVP 8;a=sendrecv", 3));
    EXPECT_EQ(lines_of(rig.last("200").body(), {"a=send"}), "a=sendonly");
}

TEST_F(sip_local_media, unpause_and_release_wait_for_a_channel_on_offer) {
    for (const bool release : {false, true}) {
        app_call& app = rig.dial({.cdpn = party_number::from_text("100"),
                                  .media = media_of("G711A", proposal, local, 0)});
        fake_channel::all.back()->reports_to->initialized({.rtp_port = 16384});
        serial_queue_run();
        EXPECT_EQ(app.channel.received(), "CHANNEL_MEDIA_INITIALIZED");
        if (release)
            rig.respond("INVITE", 486);
        else
            app.channel.send(channel_event_unpause{});
        EXPECT_EQ(app.channel.received(), "");
        app.channel.send(channel_event_media_reject{});
        EXPECT_EQ(app.channel.received(), release ? "PH-DEACTIVATE" : "CHANNEL_UNPAUSE_ACK");
    }
}

} // namespace

} // namespace tarv_os

// Offer and answer in whole calls, with media that run elsewhere, end here or are relayed.
#include "common/os/log_events.h"
#include "common/voip/ph_event.h"
#include "test/unit/media/fake_channel.h"
#include "test/unit/protocol/sip/sip_media_texts.h"
#include "test/unit/protocol/sip/sip_rig.h"

namespace tarv_os {

namespace {

using enum channels_command;
constexpr auto local = channels_type::local, remote = channels_type::remote,
               relay = channels_type::relay;

call_media media_of(const char* coders, channels_command command, channels_type type = remote,
                    uint16_t port = 4000) {
    return {.channels = record_of(coders, type, port).encode(), .command = command, .channel = -1};
}

std::string said(const call_media& media) {
    return channel_command_name(media.command) +
           (" " + coders_of(channels::decode(media.channels)));
}

sip_extra offering(const std::string& lines, unsigned version = 1) {
    return {.body = sdp_at("10.0.0.9", lines, version)};
}

// ---- Media that run elsewhere

TEST(sip_media, sdp_becomes_channels_and_their_answer_sdp) {
    const std::string dtmf = ";a=rtpmap:101 telephone-event/8000";
    const struct {
        const char* options;
        std::string offer;
        const char *heard, *answer, *sent;
    } cases[] = {
        {"", "m=audio 6000 RTP/AVP 0 8 101" + dtmf, "G711u G711A DTMF", "G711A G711u DTMF",
         "m=audio 4000 RTP/AVP 0 101 13;a=sendrecv"}, // a peer nearby has its way
        {"/rem-cn-capability", "m=audio 6000 RTP/AVP 8;a=sendonly", "G711A", "G711A DTMF",
         "m=audio 4000 RTP/AVP 8;a=sendrecv"},
        {"", "m=video 6002 RTP/AVP 99;a=rtpmap:99 H264/90000;m=audio 6000 RTP/AVP 8", "H264 G711A",
         "G711A", "m=video 0 RTP/AVP 99;m=audio 4000 RTP/AVP 8 13;a=sendrecv"},
        {"", "m=image 6002 udptl t38;m=audio 6000 RTP/AVP 8", "T38UDP G711A", "T38UDP G711A",
         "m=image 4000 udptl t38;m=audio 0 RTP/AVP 8 13"},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.offer);
        sip_rig rig(c.options);
        rig.add_gateway();
        rig.receive(rig.peer.request("INVITE", offering(c.offer)));
        EXPECT_EQ(coders_of(channels::decode(rig.listener.last<sig_event_setup>().media.channels)),
                  c.heard);
        rig.accept().tell(sig_event_conn{.media = media_of(c.answer, select)});
        const std::string answer = rig.last("200").body();
        EXPECT_EQ(lines_of(answer, {"m=", "a=send"}), c.sent);
        EXPECT_TRUE(lines_of(answer, {"o="}).ends_with(" 2 IN IP4 10.0.0.1"));
    }
}

TEST(sip_media, without_a_common_coder_the_call_ends) {
    sip_rig rig;
    rig.add_gateway();
    rig.receive(rig.peer.request("INVITE", offering("m=audio 6000 RTP/AVP 8")));
    app_call& app = rig.accept();
    rig.sent();
    app.tell(sig_event_conn{.media = media_of("G722", select)});
    EXPECT_EQ(rig.sent(), "415");
    EXPECT_EQ(app.last<log_event_error>().code, 0x70004u);
    EXPECT_EQ(app.channel.heard(), "PH-DEACTIVATE");
}

TEST(sip_media, the_peer_changes_the_direction) {
    const std::tuple<const char*, const char*, const char*> steps[] = {
        {"a=sendonly", "SIG_FACILITY(FTY_HOLD_NOTIFY)", "a=recvonly"},
        {"a=sendrecv", "SIG_FACILITY(FTY_RETRIEVE_NOTIFY)", "a=sendrecv"},
        {"a=inactive", "SIG_FACILITY(FTY_REMOTE_HOLD)", "a=inactive"},
        {"a=sendonly", "SIG_FACILITY(FTY_REMOTE_RETRIEVE) SIG_FACILITY(FTY_HOLD_NOTIFY)",
         "a=recvonly"},
        {"a=recvonly", "", "a=sendonly"},
    };
    sip_rig rig;
    rig.add_gateway();
    app_call& app = rig.connect_incoming();
    unsigned version = 1;
    for (const auto& [offered, heard, answered] : steps) {
        rig.receive(rig.peer.request(
            "INVITE", offering(std::string("m=audio 6000 RTP/AVP 8;") + offered, ++version)));
        EXPECT_EQ(app.heard(), heard) << offered;
        EXPECT_EQ(lines_of(rig.last("200").body(), {"a=send", "a=recv", "a=inactive"}), answered);
        rig.receive(rig.peer.request("ACK"));
    }
}

TEST(sip_media, channels_wait_for_the_open_invite_and_the_newest_count) {
    sip_rig rig;
    rig.add_gateway();
    app_call& app = rig.connect_outgoing();
    app.tell(sig_event_channels{.media = media_of("G711A", proposal)}); // nothing new
    EXPECT_EQ(rig.sent(), "");
    EXPECT_EQ(said(app.last<sig_event_channels>().media), "SELECT G711A");

    for (const uint16_t port : {4002, 4004, 4006})
        app.tell(sig_event_channels{.media = media_of("G711A", proposal, remote, port)});
    EXPECT_EQ(rig.sent(), "INVITE");
    rig.respond("INVITE", 200, offering("m=audio 6000 RTP/AVP 8", 2));
    EXPECT_EQ(rig.sent(), "ACK INVITE");
    EXPECT_EQ(lines_of(rig.last("INVITE").body()), "m=audio 4006 RTP/AVP 8 13");
}

TEST(sip_media, an_answer_that_does_not_come_costs_the_reinvite_but_not_the_call) {
    sip_rig rig;
    rig.add_gateway();
    app_call& app = rig.connect_incoming();
    rig.receive(rig.peer.request("INVITE", offering("m=audio 6100 RTP/AVP 0", 2)));
    EXPECT_EQ(said(app.last<sig_event_channels>().media), "PROPOSAL G711u");
    rig.pass(99);
    rig.sent();
    rig.pass(1);
    EXPECT_EQ(rig.sent(), "504");
    EXPECT_EQ(app.last<log_event_error>().code, 0x70007u);
    rig.receive(rig.peer.request("ACK"));

    app.tell_facility(fty_event_remote_hold{});
    EXPECT_EQ(lines_of(rig.last("INVITE").body(), {"m=", "a=inactive"}),
              "m=audio 4000 RTP/AVP 8 13;a=inactive");
}

TEST(sip_media, after_an_unpause_the_references_decide_who_acts) {
    const struct {
        bool own_offer;    // of an INVITE that is still open
        const char* other; // the other side's
        uint32_t other_ref;
        const char *heard, *sent;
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
        sip_rig rig;
        rig.add_gateway();
        if (c.own_offer)
            rig.receive(rig.peer.request("INVITE", {.body = sdp_of_peer()}));
        app_call& app = c.own_offer ? rig.accept() : rig.connect_incoming();
        app.heard();
        rig.sent();

        app.channel.tell(channel_event_unpause{});
        const uint32_t ref = app.channel.last<channel_event_unpause_ack>().ref;
        app.channel.tell(channel_event_unpause_ack{c.other_ref});
        app.channel.tell(channel_event_unpause_start{ref + 1});
        EXPECT_EQ(app.channel.heard(), "CHANNEL_UNPAUSE_ACK CHANNEL_UNPAUSE_START");
        app.channel.tell(channel_event_unpause_start{ref});
        const auto& done = app.channel.last<channel_event_unpause_done>();
        EXPECT_EQ(done.ref, c.other_ref);
        EXPECT_EQ(coders_of(channels::decode(done.channels)), c.own_offer ? "G711A" : "");

        app.channel.tell(channel_event_unpause_done{ref, record_of(c.other).encode()});
        EXPECT_EQ(app.heard(), c.heard);
        std::string sent = rig.sent();
        if (!sent.empty() && !rig.last(sent).body().empty())
            sent += " with SDP";
        EXPECT_EQ(sent, c.sent);
    }
}

// ---- Media that end here or are relayed

class sip_local_media : public testing::Test {
protected:
    sip_local_media() {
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
        rtp_channels = nullptr;
        fake_channel::all.clear();
    }

    void ports_come(app_call& app, uint16_t port = 16384) {
        fake_channel::all.back()->reports_to->initialized({.addr = ip_addr::v4(10, 0, 0, 1),
                                                           .rtp_port = port,
                                                           .rtcp_port = uint16_t(port + 1),
                                                           .t38_port = uint16_t(port + 2)});
        serial_queue_run();
        app.channel.tell(channel_event_media_reject{}); // nobody borrows it
    }
    // What the engine was told since the last call, without repetitions.
    std::string engine() {
        std::string told, last;
        std::istringstream all(std::exchange(rig.kernel.debug, {}));
        for (std::string line; std::getline(all, line);)
            if (line.ends_with(';') && (line != last || line.starts_with("media_config")))
                told += last = line;
        return told;
    }
    app_call& answer(const std::string& offer, const coder_config& preferences,
                     const char* coders = "G711u G711A DTMF T38UDP", channels_type type = local) {
        rig.receive(rig.peer.request("INVITE", offering(offer)));
        app_call& app = rig.accept();
        app.channel.tell(channel_event_init{preferences});
        app.tell(sig_event_conn{.media = media_of(coders, select, type, 0)});
        ports_come(app);
        rig.peer.join(rig.last("200"));
        rig.receive(rig.peer.request("ACK"));
        rig.sent();
        app.heard();
        return app;
    }

    sip_rig rig;

private:
    std::unique_ptr<module_entity> media_;
};

TEST_F(sip_local_media, an_incoming_call_gets_ports_a_coder_and_a_key) {
    app_call& app =
        answer("m=audio 6000 RTP/SAVP 0 8 96;a=rtpmap:96 telephone-event/8000;" + crypto_line,
               {.coder = coder::g711a, .frame = 30, .srtp = srtp_suite::aes128_32});
    const std::string sdp = rig.last("200").body();
    EXPECT_EQ(lines_of(sdp, {"m=", "c="}), "m=audio 16384 RTP/SAVP 8 96 13;c=IN IP4 10.0.0.1");
    const std::string key = lines_of(sdp, {"a=crypto"});
    EXPECT_TRUE(key.starts_with("a=crypto:3 AES_CM_128_HMAC_SHA1_80 inline:")) << key;
    EXPECT_EQ(key.find("S0tLS0tL"), key.npos);
    EXPECT_EQ(engine(), "sendrecv;media_config 16 10.0.0.9:6000;sendrecv;");
    EXPECT_EQ(app.channel.last<channel_event_init>().config.coder, coder::g711a);
    EXPECT_STREQ(app.last<sig_event_media_info>().mode, "LOCAL");
    EXPECT_STREQ(app.last<sig_event_media_info>().security, "SDES");

    app.channel.tell(ph_event_dtmf{.digit = '5'});
    EXPECT_EQ(engine(), "rtp_dtmf 5;");
    app.channel.tell(ph_event_dtmf_near{'7'});
    EXPECT_EQ(app.channel.last<ph_event_dtmf>().digit, '7');

    ++rig.kernel.random;
    rig.admin.tell(module_event_cmd{.data = packet("re_keying")});
    const std::string renewed = lines_of(rig.last("INVITE").body(), {"a=crypto"});
    EXPECT_EQ(renewed.size(), key.size());
    EXPECT_NE(renewed, key);
}

TEST_F(sip_local_media, the_channel_answers_reinvites_itself) {
    app_call& app = answer("m=audio 6000 RTP/AVP 8", {.coder = coder::g711a});
    engine();
    rig.receive(rig.peer.request("INVITE", offering("m=audio 6100 RTP/AVP 0 8", 2)));
    EXPECT_EQ(lines_of(rig.last("200").body()), "m=audio 16384 RTP/AVP 0 13");
    EXPECT_EQ(engine(),
              "inactive;media_config 0 [::]:0;inactive;media_config 17 10.0.0.9:6100;sendrecv;");
    rig.receive(rig.peer.request("ACK"));
    rig.sent();

    rig.receive(rig.peer.request("INVITE", offering("m=image 6200 udptl t38", 3)));
    EXPECT_TRUE(rig.sent().ends_with("488")); // it has no fax, and goes on with its audio
    EXPECT_TRUE(engine().ends_with("sendrecv;media_config 17 10.0.0.9:6100;"));
    rig.receive(rig.peer.request("ACK"));

    app.channel.tell(ph_event_dtmf{.digit = '5'}); // the peer has no payload type for it
    EXPECT_EQ(rig.sent(), "INFO");
}

TEST_F(sip_local_media, a_fax_tone_offers_t38_and_a_refusal_brings_the_audio_back) {
    app_call& app = answer("m=audio 6000 RTP/AVP 8", {.coder = coder::g711a, .fax = true});
    app.channel.tell(channel_event_init{{.coder = coder::t38tcp}});
    EXPECT_EQ(lines_of(rig.last("INVITE").body()), "m=image 16386 udptl t38");
    rig.respond("INVITE", 488);
    EXPECT_EQ(lines_of(rig.last("INVITE").body()), "m=audio 16384 RTP/AVP 8 13");
    rig.respond("INVITE", 200, offering("m=audio 6000 RTP/AVP 8", 2));
    EXPECT_TRUE(engine().ends_with("media_config 16 10.0.0.9:6000;sendrecv;"));

    app.channel.tell(channel_event_init{{.coder = coder::t38udp}});
    rig.respond("INVITE", 200, offering("m=image 6200 udptl t38", 3));
    EXPECT_TRUE(engine().ends_with("media_config 64 10.0.0.9:6200;sendrecv;"));
    EXPECT_EQ(app.channel.last<channel_event_init>().config.coder, coder::t38udp);
}

TEST_F(sip_local_media, a_relay_offers_its_own_ports_and_keeps_its_coder) {
    app_call& app = rig.dial({.cdpn = party_number::from_text("100"),
                              .media = media_of("G711u G711A", proposal, relay)});
    EXPECT_EQ(rig.sent(), "");
    ports_come(app);
    EXPECT_EQ(lines_of(rig.last("INVITE").body(), {"m=", "c=", "a=send"}),
              "m=audio 16384 RTP/AVP 0 8 101 13;c=IN IP4 10.0.0.1;a=sendrecv");
    rig.peer.join(rig.last("INVITE"));
    rig.respond("INVITE", 200, {.body = sdp_of_peer()});
    const call_media& answered = app.last<sig_event_conn>().media;
    EXPECT_EQ(said(answered), "SELECT G711A");
    EXPECT_EQ(channels::decode(answered.channels).type, relay);
    app.heard();

    rig.receive(rig.peer.request("INVITE", offering("m=audio 6100 RTP/AVP 8 0", 2)));
    EXPECT_EQ(lines_of(rig.last("200").body()), "m=audio 16384 RTP/AVP 8 13");
    EXPECT_EQ(app.heard(), "");
    EXPECT_TRUE(engine().ends_with("media_config 16 10.0.0.9:6100;sendrecv;"));
}

TEST_F(sip_local_media, updates_and_requests_for_an_offer_are_answered_by_the_channel) {
    for (const channels_type type : {local, relay}) {
        rig.peer = {.call_id = type == local ? "local" : "relay"};
        app_call& app = answer("m=audio 6000 RTP/AVP 8", {.coder = coder::g711a}, "G711A", type);
        rig.receive(rig.peer.request("UPDATE", offering("m=audio 6100 RTP/AVP 8", 2)));
        ASSERT_EQ(rig.sent(), "200");
        EXPECT_EQ(lines_of(rig.last("200").body(), {"m=", "c="}),
                  "m=audio 16384 RTP/AVP 8 13;c=IN IP4 10.0.0.1");
        EXPECT_TRUE(engine().ends_with("media_config 16 10.0.0.9:6100;sendrecv;"));

        rig.receive(rig.peer.request("INVITE"));
        if (type == relay) // only its other side knows what can be offered
            app.tell(sig_event_channels{.media = media_of("G711A", proposal, relay)});
        ASSERT_EQ(rig.sent(), "200");
        EXPECT_TRUE(lines_of(rig.last("200").body()).starts_with("m=audio 16384 "));
        rig.receive(rig.peer.request("ACK", offering("m=audio 6200 RTP/AVP 8", 3)));
        EXPECT_TRUE(engine().ends_with("media_config 16 10.0.0.9:6200;sendrecv;"));

        app.tell(sig_event_channels{.media = {.command = request}});
        ASSERT_EQ(rig.last("INVITE").body(), "");
        rig.respond("INVITE", 200, offering("m=audio 6300 RTP/AVP 8", 4));
        if (type == relay)
            app.tell(sig_event_channels{.media = media_of("G711A", select, relay)});
        ASSERT_EQ(rig.sent(), "INVITE ACK");
        EXPECT_TRUE(lines_of(rig.last("ACK").body()).starts_with("m=audio 16384 "));
    }
}

TEST_F(sip_local_media, without_ports_the_call_is_released) {
    app_call& app = rig.dial(
        {.cdpn = party_number::from_text("100"), .media = media_of("G711A", proposal, local, 0)});
    ports_come(app, 0);
    EXPECT_EQ(rig.sent(), "");
    EXPECT_EQ(app.last<log_event_error>().code, 0x70005u);
    EXPECT_TRUE(app.channel.heard().ends_with("PH-DEACTIVATE"));
}

TEST_F(sip_local_media, a_pause_holds_the_peer_and_the_unpause_brings_new_ports) {
    app_call& app = answer("m=audio 6000 RTP/AVP 8", {.coder = coder::g711a});
    app.channel.tell(channel_event_pause{});
    EXPECT_TRUE(fake_channel::all.back()->closed);
    EXPECT_EQ(lines_of(rig.last("INVITE").body(), {"a=send"}), "a=sendonly");
    rig.respond("INVITE", 200, offering("m=audio 6000 RTP/AVP 8;a=recvonly", 2));

    app.channel.tell(channel_event_unpause{});
    const uint32_t ref = app.channel.last<channel_event_unpause_ack>().ref;
    app.channel.tell(channel_event_unpause_ack{1});
    app.channel.tell(channel_event_unpause_start{ref});
    app.channel.tell(channel_event_unpause_done{ref, record_of("G711A", local, 0).encode()});
    ports_come(app, 16400);
    EXPECT_EQ(lines_of(rig.last("INVITE").body(), {"m=", "a=send"}),
              "m=audio 16400 RTP/AVP 8 13;a=sendrecv");
    rig.respond("INVITE", 200, offering("m=audio 6100 RTP/AVP 8", 3));
    EXPECT_TRUE(engine().ends_with("media_config 16 10.0.0.9:6100;sendrecv;"));
}

TEST_F(sip_local_media, unpause_and_release_wait_for_a_channel_that_is_on_offer) {
    for (const bool release : {false, true}) {
        app_call& app = rig.dial({.cdpn = party_number::from_text("100"),
                                  .media = media_of("G711A", proposal, local, 0)});
        fake_channel::all.back()->reports_to->initialized({.rtp_port = 16384});
        serial_queue_run();
        EXPECT_EQ(app.channel.heard(), "CHANNEL_MEDIA_INITIALIZED");
        if (release)
            rig.respond("INVITE", 486);
        else
            app.channel.tell(channel_event_unpause{});
        EXPECT_EQ(app.channel.heard(), "");
        app.channel.tell(channel_event_media_reject{});
        EXPECT_EQ(app.channel.heard(), release ? "PH-DEACTIVATE" : "CHANNEL_UNPAUSE_ACK");
    }
}

} // namespace

} // namespace tarv_os

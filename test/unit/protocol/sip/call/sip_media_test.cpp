// Offer and answer in whole calls, with media that run elsewhere, end here or are relayed.
#include "common/os/log_events.h"
#include "common/protocol/sip/module/sip_module.h"
#include "common/protocol/sip/negotiation/sip_media_events.h"
#include "common/voip/ph_event.h"
#include "test/unit/media/fake_channel.h"
#include "test/unit/protocol/sip/call/sip_media_texts.h"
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

call_media protected_media_of(const char* coders) {
    channels record = record_of(coders);
    record.key = {.tag = 3, .suite = srtp_suite::aes128_80, .material = {1}};
    return {.channels = record.encode(), .command = select, .channel = -1};
}

std::string said(const call_media& media) {
    return channel_command_name(media.command) +
           (" " + coders_of(channels::decode(media.channels)));
}

sip_extra offering(const std::string& lines, unsigned version = 1) {
    return {.body = sdp_at("10.0.0.9", lines, version)};
}

// What the call layer has from a SIP call on its other side.
call_media sdp_media(const std::string& sdp, channels_command command) {
    channels record{.type = remote};
    channels_from_sdp(sdp, record);
    packet text(sdp);
    text.set_sort_key(sdp_packet_key);
    call_media media{.channels = record.encode(), .command = command, .channel = -1};
    media.faststart.add(std::move(text));
    return media;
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
        sip_gateway_rig rig(c.options);
        rig.request("INVITE", offering(c.offer));
        EXPECT_EQ(coders_of(channels::decode(rig.listener.last<sig_event_setup>().media.channels)),
                  c.heard);
        rig.accept().tell(sig_event_conn{.media = media_of(c.answer, select)});
        const std::string answer = rig.last("200").body();
        EXPECT_EQ(lines_of(answer, {"m=", "a=send"}), c.sent);
        EXPECT_TRUE(lines_of(answer, {"o="}).ends_with(" 2 IN IP4 10.0.0.1"));
    }
}

TEST(sip_media, without_a_common_coder_the_call_ends) {
    sip_gateway_rig rig;
    rig.request("INVITE", offering("m=audio 6000 RTP/AVP 8"));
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
    sip_gateway_rig rig;
    app_call& app = rig.connect_incoming();
    unsigned version = 1;
    for (const auto& [offered, heard, answered] : steps) {
        rig.request("INVITE",
                    offering(std::string("m=audio 6000 RTP/AVP 8;") + offered, ++version));
        EXPECT_EQ(app.heard(), heard) << offered;
        EXPECT_EQ(lines_of(rig.last("200").body(), {"a=send", "a=recv", "a=inactive"}), answered);
        rig.request("ACK");
    }
}

TEST(sip_media, a_protected_call_is_held_by_a_plain_offer) {
    sip_gateway_rig rig;
    rig.request("INVITE", offering("m=audio 6000 RTP/SAVP 8;" + crypto_line));
    app_call& app = rig.accept();
    app.tell(sig_event_conn{.media = protected_media_of("G711A")});
    rig.peer.join(rig.last("200"));
    rig.request("ACK");
    rig.request("INVITE", offering("m=audio 6100 RTP/AVP 8;a=inactive", 2));
    EXPECT_EQ(lines_of(rig.last("200").body(), {"m=", "a=inactive"}),
              "m=audio 4000 RTP/AVP 8 13;a=inactive");
}

TEST(sip_media, who_offers_nothing_in_the_clear_gets_a_key_or_a_refusal) {
    const std::string plain = "m=audio 6000 RTP/AVP 8;", secure = "m=audio 6002 RTP/SAVP 8;",
                      unknown_suite = "a=crypto:1 AEAD_AES_256_GCM inline:" + std::string(59, 'a'),
                      answer_between_others = sdp_at("10.0.0.8", secure + unknown_suite);
    const struct {
        std::string offer;
        call_media answer;
        const char *code, *lines, *headers = "";
    } cases[] = {
        {secure + crypto_line, protected_media_of("G711A"), "200", "m=audio 4000 RTP/SAVP 8 13"},
        {secure + crypto_line, media_of("G711A", select), "488", ""},
        {secure + crypto_line, media_of("G711A", select), "200", "m=audio 4000 RTP/SAVP 8 13",
         "P-Sig-Options: Sending-Complete\r\n"}, // our own stack can do without
        {secure + unknown_suite, media_of("G711A", select), "488", ""},
        {secure + unknown_suite, sdp_media(answer_between_others, select), "200",
         "m=audio 6002 RTP/SAVP 8"},
        {plain + crypto_line, media_of("G711A", select), "200", "m=audio 4000 RTP/AVP 8 13"},
        {plain + secure + crypto_line, media_of("G711A", select), "200",
         "m=audio 4000 RTP/AVP 8 13;m=audio 0 RTP/SAVP 8 13"},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.offer);
        sip_gateway_rig rig;
        rig.request("INVITE", {c.headers, offering(c.offer).body});
        app_call& app = rig.accept();
        rig.sent();
        app.tell(sig_event_conn{.media = c.answer});
        ASSERT_EQ(rig.sent(), c.code);
        EXPECT_EQ(lines_of(rig.last(c.code).body()), c.lines);
    }
}

TEST(sip_media, only_an_offer_that_allows_it_is_repeated_in_the_clear) {
    for (const bool insists : {false, true}) {
        const std::string offer =
            sdp_at("10.0.0.8", (insists ? "m=audio 6000 RTP/SAVP 8;" : "m=audio 6000 RTP/AVP 8;") +
                                   crypto_line);
        sip_gateway_rig rig;
        app_call& app =
            rig.dial({.cdpn = party_number::from_text("100"), .media = sdp_media(offer, proposal)});
        EXPECT_EQ(rig.last("INVITE").body(), offer);
        rig.sent();
        rig.respond("INVITE", 488);
        EXPECT_EQ(rig.sent(), insists ? "ACK" : "ACK INVITE");
        EXPECT_EQ(str::contains(app.heard_to_the_end(), "SIG_REL"), insists);
    }
}

TEST(sip_media, a_call_in_opus_can_be_held) {
    const std::string opus = "m=audio 6000 RTP/AVP 96 97;c=IN IP4 10.0.0.8;a=rtpmap:96 "
                             "opus/48000/2;a=rtpmap:97 telephone-event/48000";
    sip_gateway_rig rig;
    rig.request("INVITE", offering(opus));
    app_call& app = rig.accept();
    app.tell(sig_event_conn{.media = sdp_media(sdp_at("10.0.0.8", opus), select)});
    rig.peer.join(rig.last("200"));
    rig.request("ACK");

    rig.request("INVITE", offering(opus + ";a=sendonly", 2));
    EXPECT_EQ(lines_of(rig.last("200").body(), {"m=", "c=", "a="}),
              "c=IN IP4 10.0.0.8;" + opus + ";a=recvonly");
    rig.request("ACK");
    rig.request("INVITE", offering(opus, 3));
    rig.request("ACK");
    app.tell_facility(fty_event_hold_notify{});
    EXPECT_EQ(lines_of(rig.last("INVITE").body(), {"m=", "c=", "a="}),
              "c=IN IP4 10.0.0.8;" + opus + ";a=sendonly");
}

TEST(sip_media, channels_wait_for_the_open_invite_and_the_newest_count) {
    sip_gateway_rig rig;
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
    sip_gateway_rig rig;
    app_call& app = rig.connect_incoming();
    rig.request("INVITE", offering("m=audio 6100 RTP/AVP 0", 2));
    EXPECT_EQ(said(app.last<sig_event_channels>().media), "PROPOSAL G711u");
    rig.pass(99);
    rig.sent();
    rig.pass(1);
    EXPECT_EQ(rig.sent(), "504");
    EXPECT_EQ(app.last<log_event_error>().code, 0x70007u);
    rig.request("ACK");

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
        sip_gateway_rig rig;
        if (c.own_offer)
            rig.request("INVITE", {.body = sdp_of_peer()});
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

TEST(sip_media, a_transfer_does_not_wait_for_an_answer_that_the_ack_lacks) {
    sip_gateway_rig rig;
    app_call& app = rig.connect_outgoing();
    app.tell(sig_event_channels{.media = media_of("", request)});
    rig.respond("INVITE", 200, offering("m=audio 6100 RTP/AVP 0 8", 2));
    EXPECT_EQ(rig.sent(), "INVITE");
    app.tell_facility(fty_event_ct_initiate{.rerouting = party_number::from_text("300")});
    EXPECT_EQ(rig.sent(), "ACK REFER");
    EXPECT_EQ(lines_of(rig.last("ACK").body()), "m=audio 6100 RTP/AVP 0 13");
}

TEST(sip_media, a_call_is_secure_while_both_sides_say_so) {
    sip_gateway_rig rig("", sip_option::secure_call_type, sip_protocol::tls);
    sip_extra offer = offering("m=audio 6000 RTP/SAVP 8;" + crypto_line);
    offer.headers = "X-Siemens-Call-Type: ST-secure\r\n";
    rig.request("INVITE", offer);
    app_call& app = rig.accept();
    channels answer = record_of("G711A");
    answer.key = srtp_key_generate(3, srtp_suite::aes128_80);
    app.tell(sig_event_conn{.media = {.channels = answer.encode(), .command = select}});
    EXPECT_EQ(rig.last("200").header("X-Siemens-Call-Type"), "ST-secure");
    EXPECT_TRUE(app.last<sig_event_security_info>().st_secure);
    rig.peer.join(rig.last("200"));
    rig.request("ACK");

    app.tell(sig_event_security_info{.st_secure = false});
    EXPECT_EQ(rig.last("INVITE").header("X-Siemens-Call-Type"), "ST-insecure");
}

// ---- Two calls that the call layer has joined

class sip_joined_media : public testing::TestWithParam<bool> {
protected:
    // Passes on what either call and its channel say of media, until both are silent.
    void pass_on() {
        for (bool any = true; std::exchange(any, false);)
            for (const auto& [from, to] : {std::pair{a, b}, std::pair{b, a}})
                any |= forward(*from, *to) | forward(from->channel, to->channel);
    }
    void unpause() { // the parameter says who has the higher reference
        for (app_call* app : {GetParam() ? a : b, GetParam() ? b : a}) {
            ++rig.kernel.unique_id;
            app->channel.tell(channel_event_unpause{});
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
                to.tell(std::move(e));
        return !events.empty();
    }
};
INSTANTIATE_TEST_SUITE_P(sip, sip_joined_media, testing::Bool());

TEST_P(sip_joined_media, one_peer_is_asked_for_an_offer_and_gets_the_answer_of_the_other) {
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

TEST_P(sip_joined_media, an_invite_without_offer_goes_on_without_one) {
    rig.request("INVITE");
    a = &rig.accept();
    b = &rig.dial({.cdpn = party_number::from_text("300"), .media = {.channel = -1}});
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

TEST_P(sip_joined_media, a_new_call_gets_the_offer_of_a_peer_that_was_held) {
    a = &rig.connect_incoming();
    a->channel.tell(channel_event_pause{});
    rig.respond("INVITE", 200, offering("m=audio 6000 RTP/AVP 8;a=recvonly", 2));
    a->forget();
    rig.sent();
    b = &rig.dial({.cdpn = party_number::from_text("300"), .media = {.channel = -1}});
    unpause();
    for (const unsigned port : {6100, 6200}) { // whichever is asked first makes the offer
        ASSERT_EQ(rig.sent(), "INVITE");
        EXPECT_EQ(lines_of(rig.last("INVITE").body()),
                  port == 6100 ? "" : "m=audio 6100 RTP/AVP 8");
        rig.respond("INVITE", 200, offering(lib_string("m=audio %u RTP/AVP 8", port), 3));
        pass_on();
    }
    EXPECT_EQ(rig.sent(), "ACK ACK");
    EXPECT_EQ(lines_of(rig.last("ACK").body()), "m=audio 6200 RTP/AVP 8");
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
        rig.request("INVITE", offering(offer));
        app_call& app = rig.accept();
        app.channel.tell(channel_event_init{preferences});
        app.tell(sig_event_conn{.media = media_of(coders, select, type, 0)});
        ports_come(app);
        rig.peer.join(rig.last("200"));
        rig.request("ACK");
        rig.sent();
        app.heard();
        return app;
    }

    sip_rig rig;

private:
    std::unique_ptr<module_entity> media_;
};

TEST_F(sip_local_media, an_incoming_call_gets_ports_a_coder_and_a_key) {
    app_call& app = answer(
        "m=audio 6000 RTP/SAVP 0 8 96;a=rtpmap:96 telephone-event/8000;" + crypto_line,
        {.coder = coder::g711a, .frame = 30, .exclusive = true, .srtp = srtp_suite::aes128_32});
    const std::string sdp = rig.last("200").body();
    EXPECT_EQ(lines_of(sdp, {"m=", "c="}), "m=audio 16384 RTP/SAVP 8 96 13;c=IN IP4 10.0.0.1");
    const std::string key = lines_of(sdp, {"a=crypto"});
    EXPECT_TRUE(key.starts_with("a=crypto:3 AES_CM_128_HMAC_SHA1_80 inline:")) << key;
    EXPECT_FALSE(str::contains(key, "S0tLS0tL"));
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

TEST_F(sip_local_media, dtls_needs_no_candidates) {
    const std::string print = "a=fingerprint:sha-256 " + std::string(95, 'A');
    const candidate_section own{.fingerprint = {byte_view("0123456789abcdef0123456789abcdef")},
                                .usr = "user",
                                .pwd = "password",
                                .candidates = {{.rtp_port = 16384}}};
    const std::pair<std::string, std::string> cases[] = {
        {"m=audio 6000 RTP/SAVP 8;" + print, "m=audio 16384 RTP/SAVP 8 13"},
        {print + ";m=audio 6000 RTP/SAVP 8", "m=audio 16384 RTP/SAVP 8 13"},
        {print + ";a=setup:actpass;m=audio 6000 UDP/TLS/RTP/SAVPF 8",
         "m=audio 16384 UDP/TLS/RTP/SAVPF 8 13"},
    };
    for (const auto& [offer, media] : cases) {
        rig.peer = {.call_id = media + offer};
        rig.request("INVITE", offering(offer));
        app_call& app = rig.accept();
        app.channel.tell(channel_event_init{{.coder = coder::g711a}});
        app.tell(sig_event_conn{.media = media_of("G711A", select, local, 0)});
        ports_come(app, 16384, own);
        EXPECT_EQ(
            lines_of(rig.last("200").body(), {"m=", "a=fingerprint", "a=setup", "a=ice", "a=cand"}),
            media +
                ";a=fingerprint:sha-256 30:31:32:33:34:35:36:37:38:39:61:62:63:64:65:66:"
                "30:31:32:33:34:35:36:37:38:39:61:62:63:64:65:66" +
                (str::contains(media, "TLS") ? ";a=setup:active" : ""));
    }
}

TEST_F(sip_local_media, a_suite_is_answered_under_the_name_that_was_offered) {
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
    rig.sent();

    rig.request("INVITE", offering("m=image 6200 udptl t38", 3));
    EXPECT_TRUE(rig.sent().ends_with("488")); // it has no fax, and goes on with its audio
    EXPECT_TRUE(engine().ends_with("sendrecv;media_config 17 10.0.0.9:6100;"));
    rig.request("ACK");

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

    rig.request("INVITE", offering("m=audio 6100 RTP/AVP 8 0", 2));
    EXPECT_EQ(lines_of(rig.last("200").body()), "m=audio 16384 RTP/AVP 8 13");
    EXPECT_EQ(app.heard(), "");
    EXPECT_TRUE(engine().ends_with("media_config 16 10.0.0.9:6100;sendrecv;"));
}

TEST_F(sip_local_media, updates_and_requests_for_an_offer_are_answered_by_the_channel) {
    for (const channels_type type : {local, relay}) {
        rig.peer = {.call_id = type == local ? "local" : "relay"};
        app_call& app = answer("m=audio 6000 RTP/AVP 8", {.coder = coder::g711a}, "G711A", type);
        rig.request("UPDATE", offering("m=audio 6100 RTP/AVP 8", 2));
        ASSERT_EQ(rig.sent(), "200");
        EXPECT_EQ(lines_of(rig.last("200").body(), {"m=", "c="}),
                  "m=audio 16384 RTP/AVP 8 13;c=IN IP4 10.0.0.1");
        EXPECT_TRUE(engine().ends_with("media_config 16 10.0.0.9:6100;sendrecv;"));

        rig.request("INVITE");
        if (type == relay) // only its other side knows what can be offered
            app.tell(sig_event_channels{.media = media_of("G711A", proposal, relay)});
        ASSERT_EQ(rig.sent(), "200");
        EXPECT_TRUE(lines_of(rig.last("200").body()).starts_with("m=audio 16384 "));
        rig.request("ACK", offering("m=audio 6200 RTP/AVP 8", 3));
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

TEST_F(sip_local_media, a_relay_that_asks_for_an_offer_answers_it_in_the_ack) {
    app_call& app =
        rig.dial({.cdpn = party_number::from_text("100"), .media = media_of("", request, relay)});
    EXPECT_EQ(rig.last("INVITE").body(), "");
    rig.respond("INVITE", 200, offering("m=audio 6000 RTP/AVP 0 8"));
    EXPECT_EQ(said(app.last<sig_event_channels>().media), "PROPOSAL G711u G711A");
    app.tell(sig_event_channels{.media = media_of("G711A", select, relay)});
    EXPECT_EQ(rig.sent(), "INVITE");
    ports_come(app);
    EXPECT_EQ(lines_of(rig.last("ACK").body()), "m=audio 16384 RTP/AVP 8 13");
    EXPECT_TRUE(engine().ends_with("media_config 16 10.0.0.9:6000;sendrecv;"));
}

TEST_F(sip_local_media, a_setup_goes_on_when_an_unpause_takes_the_ports_that_it_waits_for) {
    app_call& app = rig.dial(
        {.cdpn = party_number::from_text("100"), .media = media_of("G711A", proposal, relay)});
    app.channel.tell(channel_event_unpause{});
    const uint32_t ref = app.channel.last<channel_event_unpause_ack>().ref;
    app.channel.tell(channel_event_unpause_ack{1});
    app.channel.tell(channel_event_unpause_start{ref});
    app.channel.tell(channel_event_unpause_done{ref, record_of("G711u", relay).encode()});
    ports_come(app);
    EXPECT_EQ(lines_of(rig.last("INVITE").body()), "m=audio 16384 RTP/AVP 0 101 13");
}

TEST_F(sip_local_media, candidates_are_offered_and_behind_a_nat_the_outer_one_is_the_address) {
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
    rig.admin.tell(stun_event_discovery_result{.nat_type = stun_nat_type::full_cone_nat});
    EXPECT_EQ(offered(), "m=audio 7000 RTP/AVP 8 13;c=IN IP4 203.0.113.5;a=ice-ufrag:user");
}

TEST_F(sip_local_media, a_pause_with_a_coder_offers_music) {
    app_call& app = answer("m=audio 6000 RTP/AVP 8", {.coder = coder::g711a});
    app.channel.tell(channel_event_pause{coder::g711u});
    EXPECT_EQ(lines_of(rig.last("INVITE").body(), {"m=", "a=send"}),
              "m=audio 9 RTP/AVP 0 13;a=sendonly");
    rig.respond("INVITE", 200, offering("m=audio 6100 RTP/AVP 0;a=recvonly", 2));
    EXPECT_EQ(rig.sent(), "INVITE ACK");
    EXPECT_TRUE(str::contains(rig.kernel.debug, "MOH to 10.0.0.9:6100"));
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

// The media and reports of connected channels, and the sources that they accept.
#include "common/media/rtp/rtp_security.h"
#include "common/media/sctp/sctp_packet.h"
#include "test/unit/expect_has.h"
#include "test/unit/media/two_channels.h"

#include <random>

using namespace tarv_os;

TEST(rtp_channel, listens_to_a_multicast_group_until_it_is_reconfigured) {
    two_channels rig;
    const ip_addr group = ip_addr::v4(233, 252, 0, 1);
    for (const uint16_t port : {5004, 0}) {
        rig.bob->bearer().media_config(
            {.media_type = 16, .multicast_addr = group, .multicast_port = port});
        serial_queue_run();
        rig.third_sender.send_to({group, 5004}, rig.rtp(1, "all"));
        EXPECT_EQ(rig.bob->take_audio(), port ? "all" : "");
    }
}

TEST(rtp_channel, sends_digits_one_by_one_in_place_of_audio) {
    two_channels rig;
    for (const char digit : {'1', 'e', 'a'})
        rig.anna->bearer().rtp_dtmf(digit); // digits wait until the media is configured
    media_config to_anna = rig.bob->way_to(*rig.anna);
    to_anna.dtmf_xmit_type = 96; // the payload types of the two directions may differ
    to_anna.dtmf_recv_type = 101;
    rig.bob->bearer().media_config(to_anna);
    rig.anna->bearer().media_config(rig.anna->way_to(*rig.bob));
    const uint32_t start = the_kernel().ticks();
    std::string sent;
    for (size_t seen = 0; the_kernel().ticks() < start + 20; run_for(1)) {
        rig.anna->bearer().ph_send(packet("."), the_kernel().ticks() * 160, 8);
        for (serial_queue_run(); seen < rig.wire.size(); ++seen) {
            const std::string p = hex(rig.wire[seen].data);
            if (p.size() == 32)
                sent += lib_string("%u:%s,%s ", the_kernel().ticks() - start, p.substr(2, 2),
                                   p.substr(24));
        }
    }
    EXPECT_EQ(sent, "0:e5,010003c0 1:65,010003c0 2:65,010003c0 4:65,01800410 5:65,01800410 "
                    "6:65,01800410 7:e5,0c0003c0 8:65,0c0003c0 9:65,0c0003c0 11:65,0c800410 "
                    "12:65,0c800410 13:65,0c800410 ");
    EXPECT_EQ(rig.bob->take_audio(), "......");
    EXPECT_EQ(rig.bob->received(),
              "PH-DTMF-NEAR-START PH-DTMF-NEAR PH-DTMF-NEAR-START PH-DTMF-NEAR");
    EXPECT_EQ(rig.bob->last<ph_event_dtmf_near>().digit, 'A');

    rig.anna->bearer().rtp_dtmf('#');
    rig.anna->bearer().rtp_dtmf('2');
    rig.anna->bearer().local_config({}, {}, {}); // completes the first digit, drops the second
    rig.connect();
    run_for(20);
    EXPECT_EQ(rig.bob->received(), "PH-DTMF-NEAR-START PH-DTMF-NEAR");
}

TEST(rtp_channel, plays_only_the_payload_of_complete_packets) {
    two_channels rig;
    rig.connect();
    const std::pair<const char*, const char*> cases[] = {
        {"8008 0001 00000000 00000005 41", "A"},
        {"8008 0001 00000000 000000", ""},
        {"8208 0002 00000000 00000005 11111111 22222222 41", "A"},
        {"8208 0003 00000000 00000005 11111111 41", ""},
        {"9008 0004 00000000 00000005 bede0001 11111111 41", "A"},
        {"9008 0005 00000000 00000005 bede0002 11111111 41", ""},
        {"a008 0006 00000000 00000005 41 0002", "A"},
        {"a008 0007 00000000 00000005 41 0004", ""},
        {"800d 0008 00000000 00000005 41", ""},
        {"8000 0009 00000000 00000005 41", ""}};
    for (const auto& [datagram, audio] : cases) {
        rig.to_bob(bytes(datagram));
        EXPECT_EQ(rig.bob->take_audio(), audio) << datagram;
    }
}

TEST(rtp_channel, sends_and_plays_only_as_a_hold_allows) {
    two_channels rig;
    rig.connect();
    const struct {
        void (medialib::*hold)();
        const char *sent, *played;
    } cases[] = {{&medialib::media_recvonly, "", "Hello"},
                 {&medialib::media_sendonly, "Hello", ""},
                 {&medialib::media_inactive, "", ""},
                 {&medialib::media_sendrecv, "Hello", "Hello"}};
    for (const auto& [hold, sent, played] : cases) {
        (*rig.bob.*hold)();
        rig.bob->say("Hello");
        rig.anna->say("Hello");
        EXPECT_EQ(rig.anna->take_audio(), sent);
        EXPECT_EQ(rig.bob->take_audio(), played);
    }
}

TEST(rtp_channel, follows_a_source_that_keeps_sending) {
    two_channels rig;
    rig.connect();
    for (const char* payload : {"1", "2", "3", "4", "5"})
        rig.to_bob(rig.rtp(*payload, payload), 0, third_sender_addr);
    EXPECT_EQ(rig.bob->take_audio(), "145");
    for (int offers = 0; offers < 2; ++offers) { // the second offer changes nothing
        rig.bob->say("here");
        EXPECT_EQ(rig.third_sender.take_datagrams().size(), 1u);
        rig.bob->bearer().media_config(rig.bob->way_to(*rig.anna));
    }
}

// Sends audio to Bob's channel from each address in turn, and checks to which address the channel
// then sends. Anna's channel has signalled port 5000.
TEST(rtp_channel, follows_the_known_peer_as_long_as_it_sends) {
    constexpr uint32_t soon = 26, later = 501; // ticks: half a second, ten seconds
    const ip_addr new_addr = ip_addr::v4(203, 0, 113, 8);
    struct speaker {
        const ip_addr& at;
        uint16_t port;
        const char* said;
        const char* received;
        const char* answered;
        uint32_t pause = 0; // ticks after the first word
    };
    const struct {
        const char* name;
        std::vector<speaker> speakers;
        bool protects = false;
        bool continues = false; // the same audio continues after a new offer
    } cases[] = {
        {"a third sender beside the peer",
         {{anna_addr, 5000, "1", "1", "192.0.2.1:5000"},
          {third_sender_addr, 1, "xxxxx", "", "192.0.2.1:5000"},
          {anna_addr, 5000, "2", "2", "192.0.2.1:5000"},
          {third_sender_addr, 1, "x", "", "192.0.2.1:5000", soon},
          {anna_addr, 5000, "3", "3", "192.0.2.1:5000"},
          {third_sender_addr, 1, "x", "", "192.0.2.1:5000"},
          {third_sender_addr, 0, "x", "", "192.0.2.1:5000"}}},
        {"the same, after a change of the codec",
         {{anna_addr, 5000, "1", "1", "192.0.2.1:5000"},
          {third_sender_addr, 1, "xxxxx", "", "192.0.2.1:5000"}},
         false,
         true},
        {"the peer's audio moves, and comes back",
         {{anna_addr, 5000, "1", "1", "192.0.2.1:5000"},
          {outside_addr, 1, "234", "34", "192.0.2.1:5000", soon},
          {third_sender_addr, 1, "x", "", "192.0.2.1:5000"},
          {anna_addr, 5000, "56", "56", "192.0.2.1:5000"}}},
        {"a third sender speaks while the peer is silent",
         {{outside_addr, 1, "12345", "145", "203.0.113.7:1"},
          {third_sender_addr, 1, "123", "23", "203.0.113.7:1", soon},
          {third_sender_addr, 1, "456", "456", "192.0.2.66:1", later},
          {third_sender_addr, 2, "1234", "14", "192.0.2.66:2"},
          {outside_addr, 1, "1", "1", "203.0.113.7:1"}}},
        {"the peer's NAT changes its address",
         {{outside_addr, 1, "12345", "145", "203.0.113.7:1"},
          {new_addr, 1, "123", "23", "203.0.113.8:1", soon}}},
        {"the peer's NAT changes its port",
         {{outside_addr, 1, "12345", "145", "203.0.113.7:1"},
          {outside_addr, 2, "12345", "145", "203.0.113.7:2"},
          {third_sender_addr, 1, "xxxxx", "", "203.0.113.7:2"},
          {outside_addr, 1, "1234", "14", "203.0.113.7:1"}}},
        {"the same, with the port that the peer has signalled",
         {{anna_addr, 5000, "1", "1", "192.0.2.1:5000"},
          {anna_addr, 1, "1234", "14", "192.0.2.1:1"},
          {anna_addr, 5000, "1234", "1234", "192.0.2.1:5000"}}},
        {"the peer sends from another port than it listens at",
         {{anna_addr, 1, "123", "123", "192.0.2.1:5000"},
          {anna_addr, 2, "1234", "14", "192.0.2.1:5000"}}},
        {"a third sender was faster",
         {{third_sender_addr, 1, "xxxxx", "xxx", "192.0.2.66:1"},
          {anna_addr, 5000, "1", "1", "192.0.2.1:5000"},
          {third_sender_addr, 1, "xxxxx", "", "192.0.2.1:5000"}}},
        {"the peer has the keys",
         {{anna_addr, 5000, "1", "1", "192.0.2.1:5000"},
          {outside_addr, 1, "1234", "14", "203.0.113.7:1"}},
         true},
    };
    for (const auto& one : cases) {
        SCOPED_TRACE(one.name);
        two_channels rig;
        media_config to_anna = rig.bob->way_to(*rig.anna);
        to_anna.rtp_port = 5000;
        if (one.protects)
            to_anna.own_key = to_anna.peer_key = key_of('k');
        if (one.continues) {
            media_config former = to_anna;
            former.media_type = media_type::g711u;
            rig.bob->bearer().media_config(former);
            rig.net.deliver(
                {{anna_addr, 5000}, {bob_addr, rig.bob->own.rtp_port}, packet(rig.rtp(0, "0", 0))});
            serial_queue_run();
            EXPECT_EQ(rig.bob->take_audio(), "0");
        }
        rig.bob->bearer().media_config(to_anna);
        const auto session = srtp_session_create(to_anna.peer_key, to_anna.peer_key);
        int sequence = 0;
        for (const speaker& s : one.speakers) {
            for (const char* word = s.said; *word; ++word) {
                packet audio(rig.rtp(++sequence, std::string(1, *word).c_str(), 8,
                                     s.at == third_sender_addr ? 6 : 5));
                session->protect_rtp(audio);
                rig.net.deliver({{s.at, s.port}, {bob_addr, rig.bob->own.rtp_port}, audio});
                serial_queue_run();
                if (word == s.said)
                    run_for(s.pause);
            }
            EXPECT_EQ(rig.bob->take_audio(), s.received);
            rig.wire.clear();
            rig.bob->say("here");
            EXPECT_EQ(lib_string("%a:%u", rig.wire.at(0).to.addr, rig.wire.at(0).to.port),
                      s.answered);
        }
    }
}

// Bob's audio must follow the latest source after a new offer. Anna is behind a NAT. Each source
// sends one word every 20 ms.
TEST(rtp_channel, sends_to_the_latest_source_and_to_a_peer_that_only_listens) {
    two_channels rig;
    int sequence = 0;
    const auto count_received = [&](const ip_addr& from, int words) {
        for (int i = 0; i < words; ++i) {
            rig.to_bob(rig.rtp(++sequence, ".", 8, from == third_sender_addr ? 6 : 5), 0, from);
            run_for(1);
        }
        const auto received = static_cast<int>(rig.bob->take_audio().size());
        rig.wire.clear();
        rig.bob->say("here");
        EXPECT_EQ(rig.wire.at(0).to.addr, from);
        return received;
    };
    media_config music = rig.bob->way_to(*rig.anna);
    music.addr = third_sender_addr;
    music.rtp_port = 7000;
    rig.bob->bearer().media_config(music);
    EXPECT_EQ(count_received(third_sender_addr, 10), 10);
    rig.bob->bearer().media_config(rig.bob->way_to(*rig.anna));
    EXPECT_EQ(count_received(third_sender_addr, 20), 12); // packets that were still on the way
    EXPECT_EQ(count_received(outside_addr, 20), 18);

    for (int i = 0; i < 1000; ++i) {
        rig.to_bob(rig.rtp(++sequence, ".", 8, 6), 0, third_sender_addr);
        if (i % 250 == 0)
            rig.to_bob(bytes("80c90001 00000005"), 1, outside_addr);
        run_for(1);
    }
    rig.wire.clear();
    rig.bob->say("here");
    EXPECT_EQ(rig.wire.at(0).to.addr, outside_addr);
}

// An unauthenticated fatal alert must not end the handshake.
TEST(rtp_channel, agrees_on_keys_despite_packets_from_another_sender) {
    two_channels rig({.flags = channels::no_ice});
    media_party &anna = *rig.anna, &bob = *rig.bob;
    auto [to_bob, to_anna] = rig.negotiated();
    to_bob.ice_controlling = true;
    for (const auto& [side, config] : {std::pair(&anna, &to_bob), std::pair(&bob, &to_anna)}) {
        side->bearer().media_config(*config);
        for (const media_party* disturbed : {&anna, &bob})
            for (const uint16_t port : {disturbed->own.rtp_port, disturbed->own.rtcp_port})
                rig.third_sender.send_to({disturbed->own.addr, port},
                                         bytes("15 feff 0000 000000000000 0002 02 28"));
    }
    run_for(5 * ticks_per_second);
    anna.say("Hello");
    EXPECT_EQ(bob.take_audio(), "Hello");
}

TEST(rtp_channel, follows_a_source_at_its_fax_port_only_until_the_fax_runs) {
    const struct {
        uint8_t type;
        bool runs;
        size_t diverted;
    } cases[] = {{media_type::g711a, false, 0},
                 {media_type::t38udp, false, 1},
                 {media_type::t38udp, true, 0}};
    for (const auto& [type, runs, diverted] : cases) {
        two_channels rig({.flags = no_ice_or_dtls, .t38 = true});
        rig.bob->bearer().media_config({type, anna_addr, 5000});
        if (runs)
            rig.net.deliver({{anna_addr, 5000},
                             {bob_addr, rig.bob->own.t38_port},
                             packet(bytes("0000 01 06 0000"))});
        for (int i = 0; i < 5; ++i)
            rig.third_sender.send_to({bob_addr, rig.bob->own.t38_port}, bytes("0000 01 06 0000"));
        if (type == media_type::t38udp)
            rig.bob->bearer().ph_fax_send(0x83, packet::empty_packet());
        rig.bob->say("private");
        EXPECT_EQ(rig.third_sender.take_datagrams().size(), diverted);
    }
}

// The peer sends fax to the port for audio. Each fax starts with a short indicator.
TEST(rtp_channel, ignores_late_audio_at_the_start_of_each_fax) {
    two_channels rig({.flags = no_ice_or_dtls | channels::t38_pass_through, .t38 = true});
    for (const char* which : {"first fax", "second fax"}) {
        rig.connect();
        rig.bob->bearer().media_config({media_type::t38udp, anna_addr, 7000});
        rig.to_bob(two_channels::rtp(1, "late audio"));
        rig.to_bob("indicator ");
        rig.to_bob("and a whole page");
        EXPECT_EQ(std::exchange(rig.bob->fax, {}), "indicator and a whole page") << which;
    }
}

TEST(rtp_channel, carries_messages_in_sctp_through_dtls) {
    // This side has no port for RTCP, and the test handles its SCTP.
    struct browser final : serial, rtp_security_user {
        explicit browser(two_channels& rig)
            : serial("BROWSER"), rig(rig),
              security(*this, *this, {},
                       {.certificates = modman::find_interface<certificate_manager>("CERT-A"),
                        .rsa = modman::find_serial("RSA")}),
              port(rig.devices[0]->host.create_socket(socket_type::rtp, 0, *this, 0, "", false)) {}
        ~browser() override {
            send(rig.devices[0]->host, serial_event_close{port});
            serial_queue_run();
        }
        void serial_event(serial*, event& e) override { security.rsa_event(e); }
        void serial_timeout(context_t timer) override { callback_timer::expire(timer); }
        void fingerprint_known(byte_view) override {}
        void keys_agreed() override {}
        void handshake_failed() override {}
        void config_failed(media_failure) override {}
        void dtls_deliver(packet data) override { delivered = data.str(); }
        void send_to_peer(media_flow flow, packet datagram) override {
            if (flow == media_flow::rtp)
                rig.net.deliver(
                    {{third_sender_addr, 7000}, {bob_addr, rig.bob->own.rtp_port}, datagram});
        }
        std::string listen() { // returns the last SCTP packet received
            for (int tick = 0; tick < 10; ++tick) {
                run_for(1);
                for (const memory_datagram& d : rig.third_sender.take_datagrams())
                    security.receive({*port, media_flow::rtp, {d.from.addr, d.from.port}}, d.data);
            }
            return std::exchange(delivered, {});
        }
        std::string ask(uint32_t tag, const sctp_chunk& chunk) {
            security.send_application_data(sctp_packet_of(tag, chunk));
            return listen();
        }
        two_channels& rig;
        rtp_security security;
        socket* port;
        std::string delivered;
    };
    two_channels rig({.flags = channels::no_ice});
    browser peer(rig);
    peer.security.initialize();
    rig.bob->bearer().media_config({.media_type = media_type::data_channel,
                                    .addr = third_sender_addr,
                                    .rtp_port = 7000,
                                    .peer_ice = rig.anna->own.audio,
                                    .ice_controlling = true});
    peer.security.connect(tls_role::client, rig.bob->own.audio.fingerprint.view());
    peer.listen();

    const std::string init_ack =
        peer.ask(0, {sctp_chunk_type::init, 0, bytes("00000007 00010000 0001 0001 00000001")});
    ASSERT_EQ(init_ack.size(), 264u);
    uint32_t tag = 0;
    byte_reader(std::string_view(init_ack).substr(16)).u32(tag);
    EXPECT_TRUE(peer.ask(tag, {sctp_chunk_type::cookie_echo, 0, init_ack.substr(36)})
                    .ends_with(bytes("0b000004")));
    peer.ask(tag, {sctp_chunk_type::data, 3, bytes("00000001 0000 0000 00000035") + "Hello"});
    EXPECT_EQ(rig.bob->take_audio(), "Hello");
    rig.bob->say("Hello you!!!");
    EXPECT_TRUE(peer.listen().ends_with("Hello you!!!"));
    EXPECT_LACKS(rig.sent_data(), "Hello");
}

TEST(rtp_channel, accepts_copied_packets_only_from_the_port_of_the_peer) {
    two_channels rig;
    media_config to_bob = rig.anna->way_to(*rig.bob), to_anna = rig.bob->way_to(*rig.anna);
    to_bob.own_key = to_anna.peer_key = to_anna.own_key = to_bob.peer_key = key_of('k');
    rig.anna->bearer().media_config(to_bob);
    rig.bob->bearer().media_config(to_anna);
    for (int i = 0; i < 100; ++i)
        rig.anna->say(".");
    EXPECT_EQ(rig.bob->take_audio().size(), 100u);
    const auto sent = std::exchange(rig.wire, {});
    for (const memory_datagram& d : sent)
        rig.to_bob(d.data.str());
    EXPECT_EQ(rig.bob->take_audio(), "");
    for (const memory_datagram& d : sent)
        rig.net.deliver(d);
    serial_queue_run();
    EXPECT_EQ(rig.bob->take_audio().size(), 100u); // a script may play the same packets again
}

TEST(rtp_channel, finds_an_encrypting_peer_behind_a_nat_by_copies_of_one_packet) {
    two_channels rig;
    rig.nat = true;
    media_config to_bob = rig.anna->way_to(*rig.bob), to_anna = rig.bob->way_to(*rig.anna);
    to_bob.own_key = to_anna.peer_key = key_of('k');
    to_bob.peer_key = to_anna.own_key = key_of('k');
    rig.anna->bearer().media_config(to_bob);
    rig.bob->bearer().media_config(to_anna);
    rig.anna->say(".");
    const memory_datagram sent = rig.wire.back();
    for (int i = 0; i < 5; ++i)
        rig.net.deliver(sent);
    serial_queue_run();
    EXPECT_EQ(rig.bob->take_audio(), "...."); // two are dropped until the address is trusted
}

TEST(rtp_channel, raises_one_alarm) {
    const struct {
        void (*act)(two_channels&);
        const char* alarm;
        bool keys = false;
    } cases[] = {
        {[](two_channels& rig) { // comfort noise, whose late packets fill the gap
             for (const int n : {0xffff, 2, 0, 1, 1, 3, 4, 5, 6, 7, 8, 9})
                 rig.to_bob(bytes(lib_string("800d %04x 00000000 00000005", n)));
         },
         ""},
        {[](two_channels& rig) {
             for (const int n : {1, 2, 3, 6})
                 rig.to_bob(rig.rtp(n, "."));
         },
         "50002 Excessive loss of Data (50%/10s);"},
        {[](two_channels& rig) { // after minutes without loss
             for (int n = 0; n < 20000; ++n)
                 rig.to_bob(rig.rtp(n, "."));
             for (int n = 20000; n < 21000; n += 2)
                 rig.to_bob(rig.rtp(n + 1, "."));
         },
         "50002 Excessive loss of Data (100%/10s);"},
        {[](two_channels& rig) { // one lost packet before a pause, a restart, and another source
             for (int n = 0; n < 100; ++n)
                 rig.to_bob(rig.rtp(n + n / 99, "."));
             rig.to_bob(rig.rtp(20000, "."));
             rig.to_bob(rig.rtp(21000, ".", 8, 6));
         },
         ""},
        {[](two_channels& rig) { // the peer sends on while the user hears a tone
             for (int n = 0; n < 900; ++n) {
                 if (n == 100)
                     rig.bob->media_sendonly();
                 if (n == 800)
                     rig.bob->media_sendrecv();
                 rig.to_bob(rig.rtp(n, "."));
             }
         },
         ""},
        {[](two_channels& rig) {
             for (int n = 0; n < 20; ++n)
                 rig.to_bob(rig.rtp(2 * n, ".", 18));
         },
         "50003 Wrong Payload Type received;"},
        {[](two_channels& rig) {
             for (int n = 0; n < 10; ++n)
                 rig.to_bob(rig.rtp(n, "in the clear"));
         },
         "50005 SRTP authentication failed;50001 No Media Data received;", true},
        {[](two_channels&) {}, "50006 SRTCP authentication failed;50001 No Media Data received;",
         true},
        {[](two_channels& rig) { rig.bob->media_sendonly(); }, ""},
    };
    for (const auto& one : cases) {
        two_channels rig;
        rig.connect();
        media_config to_anna = rig.bob->way_to(*rig.anna);
        to_anna.own_key = to_anna.peer_key = one.keys ? key_of('k') : srtp_key{};
        rig.bob->bearer().media_config(to_anna);
        rig.bob->bearer().media_connected();
        one.act(rig);
        run_for(501);
        rig.bob->media_close();
        EXPECT_EQ(rig.bob->alarms, one.alarm);
    }
}

TEST(rtp_channel, captures_even_the_shortest_call) {
    for (const int packets : {0, 100}) {
        two_channels rig(
            {.flags = no_ice_or_dtls, .capture_directory = "/calls", .capture_id = {0xab}});
        rig.files->folders.insert("/calls");
        rig.bob->bearer().media_config(rig.bob->way_to(*rig.anna));
        rig.anna->bearer().media_config(rig.anna->way_to(*rig.bob));
        for (int i = 0; i < packets; ++i) {
            rig.anna->media_recording(i != 7);
            rig.anna->say(std::string(160, 'a'));
            rig.bob->say(std::string(160, 'b'));
        }
        rig.anna->media_close();
        serial_queue_run();

        ASSERT_EQ(rig.files->files.size(), 1u);
        const auto& [name, file] = *rig.files->files.begin();
        EXPECT_TRUE(name.starts_with("/calls/ab000000000000000000000000000000-112233445566-"))
            << name;
        EXPECT_EQ(hex(file.substr(0, 8) + file.substr(12, 12)),
                  "a1b2c3d400020004000000000000ffff00000001");
        byte_reader in(std::string_view(file).substr(24));
        std::vector<std::string> frames;
        byte_view frame;
        for (uint32_t length; in.skip(12) && in.u32(length) && in.bytes(length, frame);)
            frames.emplace_back(frame.characters());
        EXPECT_TRUE(in.left().empty());
        ASSERT_EQ(frames.size(), 5u + (packets ? 2 * (packets - 1) : 0));
        EXPECT_EQ(frames[2].substr(42),
                  "ACK sip:100@capture.example SIP/2.0\n"
                  "Via: SIP/2.0/UDP 192.0.2.1;branch=z9hG4bK-B89D3278;rport\n"
                  "From: <sip:100@capture.example>;tag=3002661604\n"
                  "To: <sip:200@capture.example>;tag=3424734827\n"
                  "Call-ID: 1\nCSeq: 372 ACK\nContact: <sip:100@capture.example>\n"
                  "Content-Length: 0\nMax-Forwards: 70\n\n");
        EXPECT_HAS(frames.back(), "CSeq: 13 BYE");
        if (packets) {
            EXPECT_EQ(
                hex(frames[3].substr(0, 44)),
                hex(bytes("020000000000 020000000000 0800 450000c8 00004000 7f117721 c0000202 "
                          "c0000201 4004 4002 00b4 0000 8008")));
        }
        EXPECT_EQ(rig.files->handle_count(), 0u);
    }
}

TEST(rtp_channel, survives_truncated_random_and_foreign_datagrams) {
    std::mt19937 chance(1);
    for (const uint8_t type : {media_type::g711a, media_type::t38udp, media_type::data_channel}) {
        two_channels rig({.flags = 0, .t38 = true});
        media_config config[] = {rig.anna->way_to(*rig.bob), rig.bob->way_to(*rig.anna)};
        const bool fax = type == media_type::t38udp;
        config[0].media_type = config[1].media_type = type;
        config[0].peer_ice = fax ? rig.bob->own.t38 : rig.bob->own.audio;
        config[1].peer_ice = fax ? rig.anna->own.t38 : rig.anna->own.audio;
        if (type == media_type::g711a)
            config[0].peer_ice->fingerprint = config[1].peer_ice->fingerprint = {};
        rig.anna->bearer().media_config(config[0]);
        rig.bob->bearer().media_config(config[1]);
        run_for(100);
        rig.anna->say("audio");
        rig.anna->bearer().rtp_dtmf('1');
        rig.anna->bearer().ph_fax_send(0x200, packet("frame"));
        run_for(500);
        EXPECT_LACKS(rig.anna->received(), "FAILED");

        const std::vector<memory_datagram> seen = rig.wire;
        for (int round = 0; round < 3000; ++round, run_for(round % 10 == 0)) {
            memory_datagram d = seen[chance() % seen.size()];
            std::string data = d.data.str();
            for (int changes = chance() % 4; changes--;)
                data[chance() % data.size()] = static_cast<char>(chance());
            d.data = packet(data.substr(0, chance() % (2 * data.size())));
            if (chance() % 4 == 0)
                d.from.addr = third_sender_addr;
            rig.net.deliver(d);
            if (round % 500 == 0) // the ICE checks start again
                rig.bob->bearer().media_config(config[1]);
        }
    }
}

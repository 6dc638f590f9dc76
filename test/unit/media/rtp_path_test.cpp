// Path finding and key agreement between two channels.
#include "common/media/rtp/stun_server.h"
#include "common/media/stun.h"
#include "test/unit/expect_has.h"
#include "test/unit/media/two_channels.h"

using namespace tarv_os;

TEST(rtp_channel, two_channels_find_each_other_and_carry_audio_and_reports) {
    using configs = std::array<media_config, 2>;
    const struct {
        const char* name;
        uint32_t flags;
        void (*change)(configs&, two_channels&);
        bool secret = false;
    } cases[] = {
        {"plain", no_ice_or_dtls, [](configs&, two_channels&) {}},
        {"SDES", no_ice_or_dtls,
         [](configs& c, two_channels&) {
             c[0].own_key = c[1].peer_key = key_of('a', srtp_suite::old_aes128_32);
             c[1].own_key = c[0].peer_key = key_of('b', srtp_suite::aes256_80);
         },
         true},
        {"DTLS", channels::no_ice, [](configs&, two_channels&) {}, true},
        {"ICE", channels::no_dtls,
         [](configs& c, two_channels&) { c[0].rtp_port = c[1].rtp_port = 9; }},
        {"ICE with DTLS", 0, [](configs&, two_channels&) {}, true},
        {"both controlling", 0, [](configs& c, two_channels&) { c[1].ice_controlling = true; },
         true},
        {"both controlled", 0, [](configs& c, two_channels&) { c[0].ice_controlling = false; },
         true},
        {"behind a NAT", 0, [](configs&, two_channels& rig) { rig.nat = true; }, true},
        {"with handshakes from an address that the peer hasn't signalled", channels::no_ice,
         [](configs&, two_channels& rig) {
             rig.net.fate = [&rig](memory_datagram& d) {
                 if (const char first = d.data.str()[0];
                     d.from.addr == anna_addr && first >= 20 && first < 64)
                     d.from.addr = outside_addr;
                 return rig.carry(d);
             };
         },
         true},
        {"lite", 0,
         [](configs& c, two_channels&) {
             c[0].ice_controlling = false;
             c[0].peer_ice->lite = true;
         },
         true},
        {"the controlling side begins DTLS", 0,
         [](configs& c, two_channels&) {
             c[0].dtls_role = tls_role::client;
             c[1].dtls_role = tls_role::server;
         },
         true},
    };
    for (const auto& one : cases) {
        SCOPED_TRACE(one.name);
        two_channels rig({.flags = one.flags, .ice_trace = true});
        media_party &anna = *rig.anna, &bob = *rig.bob;
        configs config = rig.negotiated();
        config[0].ice_controlling = true;
        one.change(config, rig);
        anna.bearer().media_config(config[0]);
        bob.bearer().media_config(config[1]);
        run_for(100);

        anna.say("Hello Bob");
        bob.say("Hello Anna");
        EXPECT_EQ(bob.take_audio(), "Hello Bob") << rig.kernel.debug;
        EXPECT_EQ(anna.take_audio(), "Hello Anna");
        EXPECT_NE(str::contains(rig.sent_data(), "Hello"), one.secret);

        run_for(2 * 250); // the second report answers the first
        for (media_party* side : {&anna, &bob}) {
            EXPECT_EQ(side->received(), "CHANNEL_MEDIA_STATISTICS");
            EXPECT_EQ(side->alarms, "");
        }
        const auto [lost, jitter, round_trip] =
            anna.last<channel_event_media_statistics>().counters;
        EXPECT_EQ(lost, 0u);
        EXPECT_LE(round_trip, 2u);

        packet dump;
        mem_client_dump("rtp_channel", dump);
        EXPECT_EQ(str::contains(dump.str(), "|0|0|********"), one.secret) << dump.str();
        EXPECT_LACKS(dump.str(), "616161");
    }
}

TEST(rtp_channel, reports_no_negative_loss_or_round_trip_time) {
    two_channels rig;
    rig.connect();
    run_for(250);
    rig.to_bob(bytes("81c8 000c 00000005 0000 00010000 0000 00000000 00000000 00000000"
                     "00000007 00ffffff 00000000 00000009 00050000 00000003"),
               1);
    EXPECT_EQ(rig.bob->last<channel_event_media_statistics>().counters, (std::array{0u, 9u, 0u}));
}

// Normally the controlling ICE agent waits for the peer's handshake. But this peer waits, too.
TEST(rtp_channel, starts_the_handshake_announced_to_an_ice_lite_peer) {
    two_channels rig({.flags = 0});
    auto [to_bob, to_anna] = rig.negotiated();
    to_bob.peer_ice->lite = true;
    to_bob.dtls_role = tls_role::client;
    rig.anna->bearer().media_config(to_bob);
    rig.bob->bearer().media_config(to_anna);
    run_for(100);
    EXPECT_TRUE(std::ranges::any_of(rig.wire, [](const memory_datagram& d) {
        const std::string hello = d.data.str(); // a handshake record with a ClientHello
        return d.from.addr == anna_addr && hello[0] == 22 && hello[13] == 1;
    }));
}

TEST(rtp_channel, finds_a_path_to_a_peer_without_rtcp) {
    two_channels rig({.flags = channels::no_dtls});
    auto [to_bob, to_anna] = rig.negotiated();
    to_bob.ice_controlling = true;
    for (media_config* config : {&to_bob, &to_anna})
        for (candidate& way : config->peer_ice->candidates)
            way.rtcp_port = 0;
    rig.anna->bearer().media_config(to_bob);
    rig.bob->bearer().media_config(to_anna);
    run_for(100);
    rig.anna->say("Hello");
    EXPECT_EQ(rig.bob->take_audio(), "Hello");
}

// The peer answers checks, but it doesn't nominate a path again.
TEST(rtp_channel, finds_a_new_path_to_a_peer_that_continues_its_session) {
    two_channels rig({.flags = channels::no_dtls});
    media_party &anna = *rig.anna, &bob = *rig.bob;
    auto [to_bob, to_anna] = rig.negotiated();
    to_bob.ice_controlling = true;
    // Nothing answers at this address.
    to_anna.peer_ice->candidates.push_back({outside_addr, {}, 7000, 7001});
    anna.bearer().media_config(to_bob);
    media_party again; // has Bob's credentials, but starts a new ICE agent
    again.open({.flags = channels::no_dtls, .addr = bob_addr});
    candidate_section own = again.own.audio;
    own.usr = bob.own.audio.usr;
    own.pwd = bob.own.audio.pwd;
    again.bearer().local_config({}, own, {});

    const struct {
        media_party& from;
        bool with_dead_end;
        int ticks;
    } offers[] = {{bob, true, 50}, {bob, true, 50}, {again, false, 150}};
    for (const auto& [from, with_dead_end, ticks] : offers) {
        to_anna.peer_ice->candidates.resize(anna.own.audio.candidates.size() + with_dead_end);
        from.bearer().media_config(to_anna);
        run_for(ticks);
        from.say("Hello");
        EXPECT_EQ(anna.take_audio(), "Hello");
    }
}

TEST(rtp_channel, encrypted_media_never_continue_in_the_clear) {
    using configs = std::array<media_config, 2>;
    const struct {
        const char* name;
        void (*change)(configs&);
        media_failure why;
    } cases[] = {
        {"unknown suite",
         [](configs& c) {
             c[0] = {.media_type = 16, .own_key = key_of('a'), .peer_key = key_of('b', 0x77)};
         },
         media_failure::no_keys},
        {"another certificate", [](configs& c) { ++c[0].peer_ice->fingerprint.octets[0]; },
         media_failure::no_keys},
        {"a peer without DTLS", [](configs& c) { c[1].peer_ice->fingerprint = {}; },
         media_failure::no_keys},
        {"no path", [](configs& c) { c[0].peer_ice->pwd = "wrong"; }, media_failure::no_path},
        {"fax without a socket", [](configs& c) { c[0].media_type = media_type::t38udp; },
         media_failure::no_t38},
    };
    for (const auto& one : cases) {
        SCOPED_TRACE(one.name);
        two_channels rig({.flags = 0});
        media_party &anna = *rig.anna, &bob = *rig.bob;
        rig.connect(); // the timers of this connection still run
        configs config = rig.negotiated();
        config[0].ice_controlling = true;
        one.change(config);
        anna.bearer().media_config(config[0]);
        bob.bearer().media_config(config[1]);
        anna.bearer().rtp_dtmf('1');
        for (int second = 0; second < 20; ++second, run_for(50))
            anna.say("Hello");
        EXPECT_EQ(anna.last<channel_event_media_config_failed>().reason, uint8_t(one.why));
        for (const memory_datagram& d : rig.wire)
            EXPECT_FALSE(d.from.addr == anna_addr && d.data.str()[0] & 0x80) << hex(d.data);
    }
}

TEST(rtp_channel, a_former_peer_cannot_resume_in_place_of_a_new_one) {
    two_channels rig({.flags = channels::no_ice});
    media_party &anna = *rig.anna, &bob = *rig.bob;
    auto [to_bob, to_anna] = rig.negotiated();
    to_bob.ice_controlling = true;
    for (const char* received : {"again", "again", ""}) {
        to_bob.peer_ice->fingerprint.octets[0] += !*received;
        anna.bearer().media_config(to_bob);
        bob.bearer().media_config(to_anna);
        run_for(50);
        bob.say("again");
        EXPECT_EQ(anna.take_audio(), received);
    }
}

TEST(rtp_channel, with_ice_other_senders_cannot_end_a_handshake) {
    constexpr char handshake = 22;
    for (const bool bob_listens : {true, false}) {
        const char* const empty_hello = bob_listens ? "01" : "03"; // ClientHello or verify request
        SCOPED_TRACE(empty_hello);
        two_channels rig({.flags = 0});
        media_party &anna = *rig.anna, &bob = *rig.bob;
        auto [to_bob, to_anna] = rig.negotiated();
        (bob_listens ? to_anna : to_bob).ice_controlling = true;
        rig.net.fate = [&, said = false](memory_datagram& d) mutable {
            if (d.to.addr == bob_addr && d.data.str()[0] == handshake && !std::exchange(said, true))
                rig.net.deliver({{outside_addr, 7000},
                                 d.to,
                                 packet(bytes(lib_string("16 feff 0000 000000000000 000c %s 000000 "
                                                         "0000 000000 000000",
                                                         empty_hello)))});
            return rig.carry(d);
        };
        anna.bearer().media_config(to_bob);
        bob.bearer().media_config(to_anna);
        run_for(ticks_per_second);
        bob.say("Hello");
        EXPECT_EQ(anna.take_audio(), "Hello");
    }
}

// Some phones keep their DTLS role on a new path, whatever the other side does. Then both sides may
// act as client.
TEST(rtp_channel, both_sides_may_start_the_handshake) {
    const struct {
        const char* name;
        ip_addr stubborn; // never receives the other side's hello
        int ticks_between;
    } cases[] = {{"both at once", {}, 0},
                 {"one after the other", {}, 20},
                 {"Anna insists", anna_addr, 0},
                 {"Bob insists", bob_addr, 0}};
    for (const auto& [name, stubborn, ticks_between] : cases)
        for (uint32_t chance = 1; chance < 5; ++chance) {
            SCOPED_TRACE(lib_string("%s %u", name, chance));
            two_channels rig({.flags = channels::no_ice});
            rig.kernel.random_step = 0x01030507 * chance;
            media_party &anna = *rig.anna, &bob = *rig.bob;
            auto [to_bob, to_anna] = rig.negotiated();
            to_bob.dtls_role = to_anna.dtls_role = tls_role::client;
            rig.net.fate = [&](memory_datagram& d) {
                const std::string said = d.data.str();
                const bool is_client_hello = said[0] == 22 && said[13] == 1;
                return is_client_hello && d.to.addr == stubborn ? datagram_fate::lost
                                                                : rig.carry(d);
            };
            anna.bearer().media_config(to_bob);
            if (ticks_between)
                run_for(ticks_between);
            bob.bearer().media_config(to_anna);
            run_for(2 * ticks_per_second);
            anna.say("Hello Bob");
            bob.say("Hello Anna");
            EXPECT_EQ(bob.take_audio(), "Hello Bob");
            EXPECT_EQ(anna.take_audio(), "Hello Anna");
        }
}

// Bob's phone begins the handshake while it rings. Anna's channel gets its configuration only with
// the answer, between two retransmissions of the phone's ClientHello.
TEST(rtp_channel, answers_a_hello_that_arrived_before_the_configuration) {
    enum class last_hello { forged, of_another_sender, from_an_address_not_signalled };
    using enum last_hello;
    for (const last_hello last : {forged, of_another_sender, from_an_address_not_signalled}) {
        two_channels rig({.flags = channels::no_ice});
        if (last == from_an_address_not_signalled)
            rig.net.fate = [&rig](memory_datagram& d) {
                if (d.from.addr == bob_addr)
                    d.from.addr = outside_addr;
                return rig.carry(d);
            };
        media_party &anna = *rig.anna, &bob = *rig.bob;
        auto [to_bob, to_anna] = rig.negotiated();
        to_bob.ice_controlling = true;
        bob.bearer().media_config(to_anna);
        run_for(2 * ticks_per_second);
        const memory_datagram hello = rig.wire.back();
        if (last == of_another_sender) {
            for (int repeated = 0; repeated < 10; ++repeated)
                rig.third_sender.send_to({anna_addr, anna.own.rtp_port}, hello.data.str());
        } else if (last == forged) {
            std::string changed = hello.data.str();
            changed[25] = 0; // an unknown version: a server that reads this ends the handshake
            rig.net.deliver({hello.from, hello.to, packet(changed)});
        }
        serial_queue_run();
        anna.bearer().media_config(to_bob);
        run_for(last == from_an_address_not_signalled ? 2 * ticks_per_second : 10);
        bob.say("Hello");
        EXPECT_EQ(anna.take_audio(), "Hello") << static_cast<int>(last);
    }
}

// A new offer and answer stop Anna's media briefly, and may swap the DTLS roles. Bob's channel
// gets its new configuration later, or none if nothing in it changes.
TEST(rtp_channel, a_handshake_continues_during_a_renegotiation) {
    for (const bool bob_is_notified : {true, false})
        for (int moment = 0; moment < 18; ++moment) {
            SCOPED_TRACE(lib_string("%i%s", moment, bob_is_notified ? "" : ", Anna alone"));
            two_channels rig({.flags = channels::no_ice});
            media_party &anna = *rig.anna, &bob = *rig.bob;
            auto [to_bob, to_anna] = rig.negotiated();
            to_bob.ice_controlling = true;
            rig.net.fate = [&, datagrams = 0](memory_datagram& d) mutable {
                if (datagrams == moment)
                    anna.bearer().media_config({});
                if (datagrams == moment + 1) {
                    to_bob.ice_controlling = false;
                    anna.bearer().media_config(to_bob);
                }
                if (datagrams++ == moment + 3 && bob_is_notified) {
                    to_anna.ice_controlling = true;
                    bob.bearer().media_config(to_anna);
                }
                return rig.carry(d);
            };
            anna.bearer().media_config(to_bob);
            bob.bearer().media_config(to_anna);
            run_for(ticks_per_second);
            anna.bearer().media_config(to_bob);
            run_for(10 * ticks_per_second);
            bob.say("Hello");
            EXPECT_EQ(anna.take_audio(), "Hello");
        }
}

// The handshake fails while Anna waits for the answer to her offer.
TEST(rtp_channel, a_handshake_that_fails_during_a_renegotiation_ends_no_call) {
    two_channels rig({.flags = channels::no_ice});
    media_party &anna = *rig.anna, &bob = *rig.bob;
    auto [to_bob, to_anna] = rig.negotiated();
    to_anna.ice_controlling = true;
    anna.bearer().media_config(to_bob);
    anna.bearer().local_config({}, anna.own.audio, {});
    run_for(60 * ticks_per_second);
    EXPECT_EQ(anna.received(), "");

    anna.bearer().media_config(to_bob);
    bob.bearer().media_config(to_anna);
    run_for(50);
    bob.say("Hello");
    EXPECT_EQ(anna.take_audio(), "Hello");
}

// A peer that keeps its DTLS association also continues its packet numbers.
TEST(rtp_channel, renegotiation_with_the_same_peer_needs_no_new_handshake) {
    constexpr char handshake = 22;
    two_channels rig({.flags = channels::no_ice});
    media_party &anna = *rig.anna, &bob = *rig.bob;
    auto [to_bob, to_anna] = rig.negotiated();
    to_anna.ice_controlling = true;
    anna.bearer().media_config(to_bob);
    bob.bearer().media_config(to_anna);
    run_for(50);
    for (int packets = 0; packets < 0x10100; ++packets)
        bob.say(".");
    anna.take_audio();

    rig.wire.clear();
    anna.bearer().media_config({});
    anna.bearer().media_config(to_bob);
    anna.say("Hello Bob");
    bob.say("Hello Anna");
    EXPECT_EQ(bob.take_audio(), "Hello Bob");
    EXPECT_EQ(anna.take_audio(), "Hello Anna");
    for (const memory_datagram& d : rig.wire)
        EXPECT_NE(d.data.str()[0], handshake);

    ++to_bob.rtp_port; // a new path needs a new handshake
    anna.bearer().media_config(to_bob);
    serial_queue_run();
    EXPECT_EQ(rig.wire.back().data.str()[0], handshake);
}

TEST(rtp_channel, after_a_hold_a_peer_continues_its_packet_numbers_or_begins_again) {
    two_channels rig;
    media_party &anna = *rig.anna, &bob = *rig.bob;
    media_config to_bob = anna.way_to(bob), to_anna = bob.way_to(anna);
    to_bob.own_key = to_anna.peer_key = key_of('a');
    to_bob.peer_key = to_anna.own_key = key_of('b');
    rig.kernel.random_step = 0; // Bob's audio keeps its SSRC
    anna.bearer().media_config(to_bob);
    bob.bearer().media_config(to_anna);
    for (int packets = 0; packets < 0x10100; ++packets)
        bob.say(".");
    anna.take_audio();

    for (const bool begins_again : {false, true}) {
        anna.bearer().media_config({});
        anna.bearer().media_config(to_bob);
        if (begins_again)
            bob.bearer().media_config(to_anna);
        bob.say("Hello Anna");
        EXPECT_EQ(anna.take_audio(), "Hello Anna");
    }
}

TEST(rtp_channel, switches_to_the_address_family_of_the_peer_and_back) {
    two_channels rig;
    const ip_addr carl6 = str::to_ip("2001:db8::3").address,
                  dora6 = str::to_ip("2001:db8::4").address;
    rig.net.add_host("C6", carl6);
    rig.net.add_host("D6", dora6);
    const auto both = start_module<module_entity>("media", "BOTH", "0 A C6");
    media_party carl, dora;
    carl.open({.addr = anna_addr});
    const auto only6 = start_module<module_entity>("media", "ONLY6", "0 - D6");
    dora.open({.addr = dora6});
    // The local preference of an IPv6 address is 30005 beside an IPv4 address, and 35001 alone.
    EXPECT_EQ(carl.own.audio.candidates.at(1).rtp_priority, 2121610751u);
    EXPECT_EQ(dora.own.audio.candidates.at(0).rtp_priority, 2122889727u);

    carl.bearer().media_config(
        {.media_type = 16, .peer_ice = dora.own.audio, .ice_controlling = true});
    dora.bearer().media_config({.media_type = 16, .peer_ice = carl.own.audio});
    run_for(50);
    carl.say("six");
    EXPECT_EQ(dora.take_audio(), "six");

    carl.bearer().local_config({}, {}, {});
    carl.bearer().media_config(carl.way_to(*rig.bob));
    rig.bob->bearer().media_config(rig.bob->way_to(carl));
    carl.say("four");
    EXPECT_EQ(rig.bob->take_audio(), "four");
}

TEST(rtp_channel, uses_the_ice_variant_of_a_peer_that_names_its_version) {
    two_channels rig({.flags = channels::no_dtls});
    const candidate_section& own = rig.bob->own.audio;
    rig.bob->bearer().media_config(
        {.media_type = 16,
         .peer_ice = candidate_section{
             .usr = "peer", .pwd = "secret", .candidates = {{third_sender_addr, {}, 7000}}}});
    const auto answers = [&](uint32_t version) {
        rig.third_sender.take_datagrams();
        rig.to_bob(stun_check_request({}, {"peer", own.usr.view(), own.pwd.view()},
                                      {.controlling = true, .implementation_version = version},
                                      stun_flavour::microsoft)
                       .str(),
                   0, third_sender_addr);
        return rig.third_sender.take_datagrams().at(0).data;
    };
    serial_queue_run();
    const packet check = answers(2); // the agent starts again and doesn't answer this check
    const stun_credentials peer{"peer", own.usr.view(), "secret"};
    EXPECT_EQ(stun_parse_request(check, peer).error, stun_unauthorized);
    EXPECT_EQ(stun_parse_request(check, peer, stun_flavour::microsoft).error, 0);
    EXPECT_TRUE(stun_parse_success(answers(2), {}, own.pwd.view(), stun_flavour::microsoft));
}

TEST(rtp_channel, learns_its_outside_address_from_a_stun_server) {
    two_channels rig;
    rig.nat = true;
    const media_device again(rig.net, "A2", anna_addr, "- - - DNS");
    media_party carl;
    carl.stun_setting = "stun.example:7000";
    carl.open({.addr = anna_addr, .t38 = true});
    EXPECT_EQ(rig.resolver->last<dns_event_gethostbyname>().name, "stun.example");
    rig.resolver->partner = dynamic_cast<serial*>(carl.channel());
    rig.resolver->send(dns_event_gethostbyname_result{.addr = third_sender_addr});
    EXPECT_EQ(rig.third_sender.take_datagrams().size(), 3u);
    run_for(10); // the channel repeats its request
    for (const memory_datagram& d : rig.third_sender.take_datagrams()) {
        EXPECT_EQ(carl.own.rtp_port, 0);
        stun_transaction transaction;
        d.data.str().copy(reinterpret_cast<char*>(transaction.data()), transaction.size(), 4);
        rig.third_sender.send_to(
            d.from, stun_success_response(transaction, {d.from.addr, d.from.port}).str());
    }

    const uint16_t port = carl.own.rtp_port, next = port + 1, fax = carl.own.t38_port;
    const std::vector<candidate> audio{{anna_addr, {}, port, next, 0, 0, 2130569727, 2130569470},
                                       {outside_addr, anna_addr, port, next, port, next, 1694362623,
                                        1694362366, candidate_type::srflx}};
    const std::vector<candidate> t38{
        {anna_addr, {}, fax, 0, 0, 0, 2130570495},
        {outside_addr, anna_addr, fax, 0, fax, 0, 1694363135, 0, candidate_type::srflx}};
    EXPECT_TRUE(carl.own.audio.candidates == audio);
    EXPECT_TRUE(carl.own.t38.candidates == t38);
}

TEST(rtp_channel, works_without_a_stun_server_whose_name_is_unknown) {
    two_channels rig;
    const media_device again(rig.net, "A2", anna_addr, "- - - DNS");
    media_party carl;
    carl.stun_setting = "stun.example";
    carl.open({.addr = anna_addr});
    rig.resolver->partner = dynamic_cast<serial*>(carl.channel());
    rig.resolver->send(dns_event_gethostbyname_result{.result = dns_result::nxdomain});
    EXPECT_EQ(carl.alarms, "50007 DNS name of STUN server could not be resolved;");
    EXPECT_EQ(carl.own.audio.candidates.size(), 1u);
}

TEST(rtp_channel, waits_less_than_a_second_for_a_silent_stun_server) {
    two_channels rig;
    media_party carl;
    carl.stun_setting = "192.0.2.66:7000";
    carl.open({.addr = bob_addr});
    run_for(39);
    EXPECT_EQ(carl.own.rtp_port, 0);
    run_for(1);
    EXPECT_EQ(carl.own.audio.candidates.size(), 1u);
}

TEST(rtp_channel, reads_the_setting_of_stun_servers) {
    const std::pair<const char*, const char*> cases[] = {
        {"", "[::]:0 [::]:0 "},
        {"192.0.2.1", "192.0.2.1:3478 [::]:0 "},
        {"192.0.2.1:0x10,[2001:db8::1]:5", "192.0.2.1:16 [2001:db8::1]:5 "},
        {"192.0.2.1:0,stun.example", "192.0.2.1:3478 [::]:0 "},
        {"192.0.2.1.example:9,192.0.2.2", "[::]:9 [::]:0 192.0.2.1.example"},
        {":3478,192.0.2.2", "[::]:0 [::]:0 "}};
    for (const auto& [setting, expected] : cases) {
        const auto [at, name] = stun_servers::parse(setting);
        EXPECT_EQ(lib_string("%#a:%u %#a:%u %s", at[0].addr, at[0].port, at[1].addr, at[1].port,
                             name.view()),
                  expected);
    }
}

#include "common/media/rtp/rtp_security.h"
#include "common/media/rtp/stun_server.h"
#include "common/media/sctp/sctp_packet.h"
#include "common/media/stun.h"
#include "common/protocol/inet/dns_event.h"
#include "test/unit/hex.h"
#include "test/unit/rig/device_certificate.h"
#include "test/unit/rig/media_rig.h"
#include "test/unit/rig/memory/memory_files.h"

#include <gtest/gtest.h>
#include <random>

using namespace tarv_os;

namespace {

module_of<recording_module<event_recorder<dns_provider>>> stun_resolver_kind("test_stun_resolver");

const ip_addr anna_addr = ip_addr::v4(192, 0, 2, 1), bob_addr = ip_addr::v4(192, 0, 2, 2),
              outside_addr = ip_addr::v4(203, 0, 113, 7),
              stranger_addr = ip_addr::v4(192, 0, 2, 66);
constexpr uint32_t no_ice_or_dtls = channels::no_ice | channels::no_dtls;

srtp_key key_of(char material, uint16_t suite = srtp_suite::aes128_80) {
    srtp_key key{.tag = 1, .suite = suite};
    key.material.fill(material);
    return key;
}

// Anna and Bob on a device each, and a stranger with a bare port.
struct two_channels {
    explicit two_channels(rtp_channel_config config = {.flags = no_ice_or_dtls}) {
        kernel.random_step = 0x01030507;
        kernel.srtp_mips = 3;
        net.fate = [this](memory_datagram& d) { return carry(d); };
        devices[0].emplace(net, "A", anna_addr, "FILES CERT-A RSA DNS");
        config.addr = anna_addr;
        anna->open(config);
        devices[1].emplace(net, "B", bob_addr, "- CERT-B RSA");
        config.addr = bob_addr;
        bob->open(config);
        stranger.bind_datagrams(7000);
    }
    ~two_channels() {
        anna.reset();
        bob.reset();
        for (const char* name : {"rtp_channel", "ice_check"})
            EXPECT_TRUE(mem_client_count_is(name, 0)) << name;
        EXPECT_EQ(devices[0]->host.socket_count() + devices[1]->host.socket_count(), 0u);
        EXPECT_EQ(the_kernel().mips, mips_before);
    }

    // Anna's NAT keeps her ports.
    datagram_fate carry(memory_datagram& d) {
        if (nat && d.to.addr == anna_addr)
            return datagram_fate::lost;
        if (nat && d.from.addr == anna_addr)
            d.from.addr = outside_addr;
        if (nat && d.to.addr == outside_addr)
            d.to.addr = anna_addr;
        wire.push_back(d);
        return datagram_fate::arrives;
    }
    void connect() {
        anna->bearer().media_config(anna->way_to(*bob));
        bob->bearer().media_config(bob->way_to(*anna));
        serial_queue_run();
    }
    // A packet as if from Anna.
    void to_bob(const std::string& datagram, uint16_t behind_rtp = 0,
                const ip_addr& from = anna_addr) {
        net.deliver(
            {{from, 7000}, {bob_addr, uint16_t(bob->own.rtp_port + behind_rtp)}, packet(datagram)});
        serial_queue_run();
    }
    static std::string rtp(int sequence, const char* payload, int type = 8) {
        return bytes(lib_string("80 %02x %04x %08x 00000005", type, sequence, 160 * sequence)) +
               payload;
    }
    std::string on_the_wire() const {
        std::string all;
        for (const memory_datagram& d : wire)
            all += d.data.str();
        return all;
    }

    const int mips_before = the_kernel().mips;
    stack_kernel kernel;
    running_time time;
    memory_network net;
    const std::unique_ptr<memory_files> files = memory_files::start("FILES");
    const std::unique_ptr<module_entity> services[4] = {
        start_module<module_entity>("tls_provider", "CIPHERS"),
        start_module<module_entity>("test_device_certificate", "CERT-A"),
        start_module<module_entity>("test_device_certificate", "CERT-B"),
        start_module<module_entity>("rsa_crypt", "RSA")};
    const std::unique_ptr<recording_module<event_recorder<dns_provider>>> resolver =
        start_module<recording_module<event_recorder<dns_provider>>>("test_stun_resolver", "DNS");
    std::optional<media_device> devices[2];
    memory_peer stranger{net.add_host("STRANGER", stranger_addr)};
    std::optional<media_party> anna{std::in_place}, bob{std::in_place};
    std::vector<memory_datagram> wire;
    bool nat = false;
};

} // namespace

TEST(rtp_channel, two_find_each_other_and_carry_sound_and_reports) {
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
        {"lite", 0,
         [](configs& c, two_channels&) {
             c[0].ice_controlling = false;
             c[0].peer_ice->lite = true;
         },
         true},
    };
    for (const auto& one : cases) {
        SCOPED_TRACE(one.name);
        two_channels rig({.flags = one.flags, .ice_trace = true});
        media_party &anna = *rig.anna, &bob = *rig.bob;
        configs config{anna.way_to(bob), bob.way_to(anna)};
        config[0].peer_ice = bob.own.audio;
        config[1].peer_ice = anna.own.audio;
        config[0].ice_controlling = true;
        one.change(config, rig);
        anna.bearer().media_config(config[0]);
        bob.bearer().media_config(config[1]);
        run_for(100);

        anna.say("Hello Bob");
        bob.say("Hello Anna");
        EXPECT_EQ(bob.take_sound(), "Hello Bob") << rig.kernel.debug;
        EXPECT_EQ(anna.take_sound(), "Hello Anna");
        EXPECT_NE(str::contains(rig.on_the_wire(), "Hello"), one.secret);

        run_for(2 * 250); // the second report answers the first
        for (media_party* side : {&anna, &bob}) {
            EXPECT_EQ(side->heard(), "CHANNEL_MEDIA_STATISTICS");
            EXPECT_EQ(side->alarms, "");
        }
        const auto [lost, jitter, round_trip] =
            anna.last<channel_event_media_statistics>().counters;
        EXPECT_EQ(lost, 0u);
        EXPECT_LE(round_trip, 2u);

        packet dump;
        mem_client_dump("rtp_channel", dump);
        EXPECT_EQ(str::contains(dump.str(), "|0|0|********"), one.secret) << dump.str();
        EXPECT_FALSE(str::contains(dump.str(), "616161"));
    }
}

TEST(rtp_channel, finds_a_path_to_a_peer_without_rtcp) {
    two_channels rig({.flags = channels::no_dtls});
    media_config to_bob = rig.anna->way_to(*rig.bob), to_anna = rig.bob->way_to(*rig.anna);
    to_bob.ice_controlling = true;
    to_bob.peer_ice = rig.bob->own.audio;
    to_anna.peer_ice = rig.anna->own.audio;
    for (media_config* config : {&to_bob, &to_anna})
        for (candidate& way : config->peer_ice->candidates)
            way.rtcp_port = 0;
    rig.anna->bearer().media_config(to_bob);
    rig.bob->bearer().media_config(to_anna);
    run_for(100);
    rig.anna->say("Hello");
    EXPECT_EQ(rig.bob->take_sound(), "Hello");
}

// It answers checks, and has nominated a path once for all.
TEST(rtp_channel, finds_a_path_anew_to_a_peer_that_goes_on_with_its_session) {
    two_channels rig({.flags = channels::no_dtls});
    media_party &anna = *rig.anna, &bob = *rig.bob;
    media_config to_bob = anna.way_to(bob), to_anna = bob.way_to(anna);
    to_bob.ice_controlling = true;
    to_bob.peer_ice = bob.own.audio;
    to_anna.peer_ice = anna.own.audio;
    to_anna.peer_ice->candidates.push_back({outside_addr, {}, 7000, 7001}); // leads nowhere
    anna.bearer().media_config(to_bob);
    media_party again; // with Bob's credentials, but without his memory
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
        EXPECT_EQ(anna.take_sound(), "Hello");
    }
}

TEST(rtp_channel, what_was_to_be_encrypted_never_goes_on_in_the_clear) {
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
        rig.connect(); // its timers still run
        configs config{anna.way_to(bob), bob.way_to(anna)};
        config[0].peer_ice = bob.own.audio;
        config[1].peer_ice = anna.own.audio;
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

TEST(rtp_channel, a_former_peer_cannot_resume_in_the_place_of_a_new_one) {
    two_channels rig({.flags = channels::no_ice});
    media_party &anna = *rig.anna, &bob = *rig.bob;
    media_config to_bob = anna.way_to(bob), to_anna = bob.way_to(anna);
    to_bob.peer_ice = bob.own.audio;
    to_anna.peer_ice = anna.own.audio;
    to_bob.ice_controlling = true;
    for (const char* heard : {"again", "again", ""}) {
        to_bob.peer_ice->fingerprint.octets[0] += !*heard;
        anna.bearer().media_config(to_bob);
        bob.bearer().media_config(to_anna);
        run_for(50);
        bob.say("again");
        EXPECT_EQ(anna.take_sound(), heard);
    }
}

// A peer that has its association goes on with it, and with the count of its packets.
TEST(rtp_channel, a_new_negotiation_with_the_same_peer_needs_no_new_handshake) {
    constexpr char handshake = 22;
    two_channels rig({.flags = channels::no_ice});
    media_party &anna = *rig.anna, &bob = *rig.bob;
    media_config to_bob = anna.way_to(bob), to_anna = bob.way_to(anna);
    to_bob.peer_ice = bob.own.audio;
    to_anna.peer_ice = anna.own.audio;
    to_anna.ice_controlling = true;
    anna.bearer().media_config(to_bob);
    bob.bearer().media_config(to_anna);
    run_for(50);
    for (int packets = 0; packets < 0x10100; ++packets)
        bob.say(".");
    anna.take_sound();

    rig.wire.clear();
    anna.bearer().media_config({});
    anna.bearer().media_config(to_bob);
    anna.say("Hello Bob");
    bob.say("Hello Anna");
    EXPECT_EQ(bob.take_sound(), "Hello Bob");
    EXPECT_EQ(anna.take_sound(), "Hello Anna");
    for (const memory_datagram& d : rig.wire)
        EXPECT_NE(d.data.str()[0], handshake);

    ++to_bob.rtp_port; // another path needs another one
    anna.bearer().media_config(to_bob);
    serial_queue_run();
    EXPECT_EQ(rig.wire.back().data.str()[0], handshake);
}

TEST(rtp_channel, changes_to_the_family_that_the_peer_has_and_back) {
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
    EXPECT_EQ(carl.own.audio.candidates.at(1).rtp_priority, 2121610751u); // 30005: behind IPv4
    EXPECT_EQ(dora.own.audio.candidates.at(0).rtp_priority, 2122889727u);

    carl.bearer().media_config(
        {.media_type = 16, .peer_ice = dora.own.audio, .ice_controlling = true});
    dora.bearer().media_config({.media_type = 16, .peer_ice = carl.own.audio});
    run_for(50);
    carl.say("six");
    EXPECT_EQ(dora.take_sound(), "six");

    carl.bearer().local_config({}, {}, {});
    carl.bearer().media_config(carl.way_to(*rig.bob));
    rig.bob->bearer().media_config(rig.bob->way_to(carl));
    carl.say("four");
    EXPECT_EQ(rig.bob->take_sound(), "four");
}

TEST(rtp_channel, listens_to_a_multicast_group_until_it_is_told_otherwise) {
    two_channels rig;
    const ip_addr group = ip_addr::v4(233, 252, 0, 1);
    for (const uint16_t port : {5004, 0}) {
        rig.bob->bearer().media_config(
            {.media_type = 16, .multicast_addr = group, .multicast_port = port});
        serial_queue_run();
        rig.stranger.send_to({group, 5004}, rig.rtp(1, "all"));
        EXPECT_EQ(rig.bob->take_sound(), port ? "all" : "");
    }
}

TEST(rtp_channel, checks_in_the_flavour_of_a_peer_that_names_its_version) {
    two_channels rig({.flags = channels::no_dtls});
    const candidate_section& own = rig.bob->own.audio;
    rig.bob->bearer().media_config(
        {.media_type = 16,
         .peer_ice = candidate_section{
             .usr = "peer", .pwd = "secret", .candidates = {{stranger_addr, {}, 7000}}}});
    const auto answers = [&](uint32_t version) {
        rig.stranger.take_datagrams();
        rig.to_bob(stun_check_request({}, {"peer", own.usr.view(), own.pwd.view()},
                                      {.controlling = true, .implementation_version = version},
                                      stun_flavour::microsoft)
                       .str(),
                   0, stranger_addr);
        return rig.stranger.take_datagrams().at(0).data;
    };
    serial_queue_run();
    const packet check = answers(2); // it begins again, and leaves this one unanswered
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
    rig.resolver->tell(dns_event_gethostbyname_result{.addr = stranger_addr});
    EXPECT_EQ(rig.stranger.take_datagrams().size(), 3u);
    run_for(10); // it asks again
    for (const memory_datagram& d : rig.stranger.take_datagrams()) {
        EXPECT_EQ(carl.own.rtp_port, 0);
        stun_transaction transaction;
        d.data.str().copy(reinterpret_cast<char*>(transaction.data()), transaction.size(), 4);
        rig.stranger.send_to(d.from,
                             stun_success_response(transaction, {d.from.addr, d.from.port}).str());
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

TEST(rtp_channel, goes_on_without_a_stun_server_whose_name_is_unknown) {
    two_channels rig;
    const media_device again(rig.net, "A2", anna_addr, "- - - DNS");
    media_party carl;
    carl.stun_setting = "stun.example";
    carl.open({.addr = anna_addr});
    rig.resolver->partner = dynamic_cast<serial*>(carl.channel());
    rig.resolver->tell(dns_event_gethostbyname_result{.result = dns_result::nxdomain});
    EXPECT_EQ(carl.alarms, "50007 DNS name of STUN server could not be resolved;");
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

TEST(rtp_channel, sends_digits_one_after_the_other_in_the_place_of_sound) {
    two_channels rig;
    for (const char digit : {'1', 'e', 'a'})
        rig.anna->bearer().rtp_dtmf(digit); // they wait for the media
    rig.bob->bearer().media_config(rig.bob->way_to(*rig.anna));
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
    EXPECT_EQ(rig.bob->take_sound(), "......");
    EXPECT_EQ(rig.bob->heard(), "PH-DTMF-NEAR-START PH-DTMF-NEAR PH-DTMF-NEAR-START PH-DTMF-NEAR");
    EXPECT_EQ(rig.bob->last<ph_event_dtmf_near>().digit, 'A');

    rig.anna->bearer().rtp_dtmf('#');
    rig.anna->bearer().rtp_dtmf('2');
    rig.anna->bearer().local_config({}, {}, {}); // ends the first at once
    run_for(20);
    EXPECT_EQ(rig.bob->heard(), "PH-DTMF-NEAR-START PH-DTMF-NEAR");
}

TEST(rtp_channel, plays_only_the_payload_of_whole_packets) {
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
    for (const auto& [datagram, sound] : cases) {
        rig.to_bob(bytes(datagram));
        EXPECT_EQ(rig.bob->take_sound(), sound) << datagram;
    }
}

TEST(rtp_channel, follows_a_source_that_keeps_sending) {
    two_channels rig;
    rig.connect();
    for (const char* payload : {"1", "2", "3", "4", "5"})
        rig.to_bob(rig.rtp(*payload, payload), 0, stranger_addr);
    EXPECT_EQ(rig.bob->take_sound(), "145");
    rig.bob->say("here");
    EXPECT_EQ(rig.stranger.take_datagrams().size(), 1u);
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
            rig.stranger.send_to({bob_addr, rig.bob->own.t38_port}, bytes("0000 01 06 0000"));
        if (type == media_type::t38udp)
            rig.bob->bearer().ph_fax_send(0x83, packet::empty_packet());
        rig.bob->say("private");
        EXPECT_EQ(rig.stranger.take_datagrams().size(), diverted);
    }
}

TEST(rtp_channel, carries_messages_in_sctp_through_dtls) {
    // It has no port for RTCP, and the test speaks SCTP for it.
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
        void serial_timeout(context_t timer) override { part_timer::expire(timer); }
        void fingerprint_known(byte_view) override {}
        void keys_agreed() override {}
        void config_failed(media_failure) override {}
        void dtls_deliver(packet data) override { got = data.str(); }
        void send_to_peer(media_flow flow, packet datagram) override {
            if (flow == media_flow::rtp)
                rig.net.deliver(
                    {{stranger_addr, 7000}, {bob_addr, rig.bob->own.rtp_port}, datagram});
        }
        std::string listen() { // the last SCTP packet that comes
            for (int tick = 0; tick < 10; ++tick) {
                run_for(1);
                for (const memory_datagram& d : rig.stranger.take_datagrams())
                    security.receive({*port, media_flow::rtp, {d.from.addr, d.from.port}}, d.data);
            }
            return std::exchange(got, {});
        }
        std::string ask(uint32_t tag, const sctp_chunk& chunk) {
            security.send_application_data(sctp_packet_of(tag, chunk));
            return listen();
        }
        two_channels& rig;
        rtp_security security;
        socket* port;
        std::string got;
    };
    two_channels rig({.flags = channels::no_ice});
    browser peer(rig);
    peer.security.initialize();
    rig.bob->bearer().media_config({.media_type = media_type::data_channel,
                                    .addr = stranger_addr,
                                    .rtp_port = 7000,
                                    .peer_ice = rig.anna->own.audio,
                                    .ice_controlling = true});
    peer.security.connect(false, rig.bob->own.audio.fingerprint.view());
    peer.listen();

    const std::string init_ack =
        peer.ask(0, {sctp_chunk_type::init, 0, bytes("00000007 00010000 0001 0001 00000001")});
    ASSERT_EQ(init_ack.size(), 264u);
    uint32_t tag = 0;
    byte_reader(std::string_view(init_ack).substr(16)).u32(tag);
    EXPECT_TRUE(peer.ask(tag, {sctp_chunk_type::cookie_echo, 0, init_ack.substr(36)})
                    .ends_with(bytes("0b000004")));
    peer.ask(tag, {sctp_chunk_type::data, 3, bytes("00000001 0000 0000 00000035") + "Hello"});
    EXPECT_EQ(rig.bob->take_sound(), "Hello");
    rig.bob->say("Hello you!!!");
    EXPECT_TRUE(peer.listen().ends_with("Hello you!!!"));
    EXPECT_FALSE(str::contains(rig.on_the_wire(), "Hello"));
}

TEST(rtp_channel, drops_protected_packets_that_come_again) {
    two_channels rig;
    media_config to_bob = rig.anna->way_to(*rig.bob), to_anna = rig.bob->way_to(*rig.anna);
    to_bob.own_key = to_anna.peer_key = to_anna.own_key = to_bob.peer_key = key_of('k');
    rig.anna->bearer().media_config(to_bob);
    rig.bob->bearer().media_config(to_anna);
    for (int i = 0; i < 100; ++i)
        rig.anna->say(".");
    EXPECT_EQ(rig.bob->take_sound().size(), 100u);
    for (const memory_datagram& d : std::exchange(rig.wire, {}))
        rig.to_bob(d.data.str());
    EXPECT_EQ(rig.bob->take_sound(), "");
}

TEST(rtp_channel, raises_one_alarm) {
    const struct {
        void (*happens)(two_channels&);
        const char* alarm;
        bool keys = false;
    } cases[] = {
        {[](two_channels& rig) { // the late ones make up for the gap
             for (const int n : {0xffff, 2, 0, 1, 1})
                 rig.to_bob(bytes(lib_string("800d %04x 00000000 00000005", n)));
         },
         ""},
        {[](two_channels& rig) {
             for (const int n : {1, 2, 3, 6})
                 rig.to_bob(rig.rtp(n, "."));
         },
         "50002 Excessive loss of Data (50%/10s);"},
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
        one.happens(rig);
        run_for(501);
        rig.bob->media_close();
        EXPECT_EQ(rig.bob->alarms, one.alarm);
    }
}

TEST(rtp_channel, captures_a_call_however_short) {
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
        EXPECT_TRUE(str::contains(frames.back(), "CSeq: 13 BYE"));
        if (packets) {
            EXPECT_EQ(
                hex(frames[3].substr(0, 44)),
                hex(bytes("020000000000 020000000000 0800 450000c8 00004000 7f117721 c0000202 "
                          "c0000201 4004 4002 00b4 0000 8008")));
        }
        EXPECT_EQ(rig.files->handle_count(), 0u);
    }
}

TEST(rtp_channel, outlives_cut_and_random_datagrams_and_strangers) {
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
        rig.anna->say("sound");
        rig.anna->bearer().rtp_dtmf('1');
        rig.anna->bearer().ph_fax_send(0x200, packet("frame"));
        run_for(500);
        EXPECT_FALSE(str::contains(rig.anna->heard(), "FAILED"));

        const std::vector<memory_datagram> seen = rig.wire;
        for (int round = 0; round < 3000; ++round, run_for(round % 10 == 0)) {
            memory_datagram d = seen[chance() % seen.size()];
            std::string data = d.data.str();
            for (int changes = chance() % 4; changes--;)
                data[chance() % data.size()] = static_cast<char>(chance());
            d.data = packet(data.substr(0, chance() % (2 * data.size())));
            if (chance() % 4 == 0)
                d.from.addr = stranger_addr;
            rig.net.deliver(d);
            if (round % 500 == 0) // the checks begin again
                rig.bob->bearer().media_config(config[1]);
        }
    }
}

// The H.323 module: its options, its listeners, and reused signalings.
#include "common/protocol/h323/provider/h323_options.h"
#include "test/unit/protocol/h323/h323_stories.h"

using namespace tarv_os;

namespace {

TEST(h323_options, are_read_and_limited) {
    const std::pair<std::string, const char*> cases[] = {
        {"", "1719 1720 v5 fix=1 1000 19 50 1500 00"},
        {"/ras-rrq-ttl 5 /ras-retry-count 0 /ras-request-timeout 0 /ras-restart-timeout 3",
         "1719 1720 v5 fix=1 10 2 50 500 00"},
        {"/RAS-RRQ-TTL 4000 /ras-request-timeout 010 /V2 /fix 0 /sig-port-tcp 0x10 /ras-trace",
         "1719 16 v2 fix=0 1800 19 400 1500 01"},
        {"/ras-port /trace /v4 /unknown 7 /ras-port", "1719 1720 v4 fix=1 1000 19 50 1500 11"},
    };
    for (auto [line, expected] : cases) {
        line = "H323 0 TCP - - - - - " + line;
        const h323_options o = h323_options::parse(lib_tokenize(line.data(), 64).words);
        EXPECT_EQ(lib_string("%u %u v%u fix=%u %u %u %u %u %u%u", o.ras_port, o.sig_port_tcp,
                             o.h225_version, o.fix, o.ras.time_to_live, o.ras.retry_count,
                             o.ras.request_timeout, o.ras.restart_timeout, o.h225_trace,
                             o.ras_trace),
                  expected);
    }
}

class h323_provider : public h323_story {
protected:
    bool answers(uint16_t port) { return memory_peer(a.tcp).connect({b.addr, port}); }
};

TEST_F(h323_provider, a_caller_is_assigned_to_the_smallest_matching_network) {
    const auto network = [&](uint32_t type, uint8_t host, uint8_t mask) -> app_line& {
        return b.add_line({.addr = ip_addr::v4(192, 0, 2, host),
                           .mask = ip_addr::v4(255, 255, 255, mask),
                           .port = 1720,
                           .voip_type = type});
    };
    network(voip_type::gateway, 128, 128);
    EXPECT_FALSE(answers(1720));

    app_line& caller = a.add_line({.addr = b.addr, .port = 1720});
    const auto takes_the_call = [&](app_line& line) {
        caller.dial(voice_to("1"), with_channel::no);
        return line.listener.received() == "SIG_SETUP";
    };
    EXPECT_TRUE(takes_the_call(network(voip_type::gateway, 0, 0)));
    EXPECT_TRUE(takes_the_call(network(voip_type::gateway, 0, 252)));
    EXPECT_FALSE(takes_the_call(network(voip_type::gateway, 0, 240)));
}

TEST_F(h323_provider, a_trunk_with_its_own_port_accepts_only_its_peers) {
    b.add_line({.addr = ip_addr::v4(192, 0, 2, 9), .port = 2000});
    b.add_line({.addr = ip_addr::v4(192, 0, 2, 9), .port = 2002, .alt_gk = a.addr});
    EXPECT_FALSE(answers(2000));
    EXPECT_TRUE(answers(2002));
}

TEST_F(h323_provider, shared_listeners_remain_while_in_use) {
    app_line& old = b.add_line({.port = 1720});
    app_line& next = b.create_line({.port = 1720});
    old.listener.send(sig_event_listen_cancel{});
    old.listener.close();
    old.send(ras_event_unregister{});
    old.send(b.provider(), serial_event_close{old.partner.get()});
    next.listen(); // the old listeners are still being cancelled
    EXPECT_TRUE(answers(1720));
    next.close();
    EXPECT_EQ(b.tcp.socket_count() + b.tls.socket_count(), 0u);
}

TEST_F(h323_provider, of_4096_idle_connections_the_longest_idle_is_closed_first) {
    app_line& caller = a.add_line({.addr = b.addr, .port = 1720});
    b.add_line({.port = 1720});
    app_call& call = caller.dial(voice_to("1"), with_channel::no);
    std::list<memory_peer> idle;
    for (int i = 0; i < 4098; ++i)
        EXPECT_TRUE(idle.emplace_back(a.tcp).connect({b.addr, 1720}));
    EXPECT_EQ(std::ranges::count_if(idle, &memory_peer::connected), 4096);
    EXPECT_FALSE(idle.front().connected());
    EXPECT_EQ(call.received(), "");
}

TEST_F(h323_provider, limits_the_memory_for_incomplete_messages) {
    app_line& line = b.add_line({.port = 1720});
    std::string setup;
    net.watch_streams = [&](const memory_datagram& sent) { setup = sent.data.str(); };
    a.add_line({.addr = b.addr, .port = 1720}).dial(voice_to("1"), with_channel::no);
    net.watch_streams = nullptr;
    line.accept(with_channel::no);
    for (const bool call_first : {false, true}) {
        std::list<memory_peer> modest, callers; // only callers may be closed
        for (int i = 0; i < 3000; ++i) {
            modest.emplace_back(a.tcp).connect({b.addr, 1720});
            modest.back().write(std::string("\3\0\0\x9x", 5));
        }
        for (int i = 0; i < 1000; ++i) {
            callers.emplace_back(a.tcp).connect({b.addr, 1720});
            callers.back().write((call_first ? setup : "") + std::string("\3\0\xff\xff", 4) +
                                 std::string(60000, 'x'));
            if (call_first)
                line.accept(with_channel::no).send(sig_event_rel{});
        }
        EXPECT_LT(std::ranges::count_if(callers, &memory_peer::connected), 130);
    }
}

TEST_F(h323_provider, limits_the_memory_for_unread_answers) {
    b.add_line({.port = 1720});
    // A CONNECT for an unknown call gets an answer.
    const std::string question = bytes("0300 0009 0802 0001 07");
    std::string questions;
    for (int i = 0; i < 990; ++i)
        questions += question;
    std::list<memory_peer> callers;
    for (int i = 0; i < 200; ++i) {
        callers.emplace_back(a.tcp).connect({b.addr, 1720});
        callers.back().write(question);
        net.is_jammed = true;
        callers.back().write(questions);
        net.is_jammed = false;
    }
    EXPECT_LT(std::ranges::count_if(callers, &memory_peer::connected), 190);
    EXPECT_TRUE(callers.back().connected());
}

TEST_F(h323_provider, a_registration_with_unchanged_settings_continues) {
    app_line& office = *b.add_gatekeeper().line;
    app_line& old = a.add_line(anna());
    signaling_config config = anna();
    config.existing = &old.sig();
    app_line& same = a.create_line(config);
    old.listener.send(sig_event_listen_cancel{});
    same.listen();
    old.partner = nullptr;
    EXPECT_EQ(&same.sig(), config.existing);
    EXPECT_EQ(same.received(), "RAS_REGISTRATION_UP");
    office.dial(voice_to("12", 1), with_channel::no);
    EXPECT_EQ(wire(), "RRQ RCF SETUP");

    config.alias = h323_aliases("bob"); // the old registration must end first
    EXPECT_NE(&a.add_line(config).sig(), config.existing);
    run_for(2 * ticks_per_second);
    EXPECT_EQ(wire(), "");
    run_for(9 * ticks_per_second);
    EXPECT_EQ(wire(), "RRQ RCF");
}

TEST_F(h323_provider, a_password_is_stored_as_its_digest) {
    EXPECT_EQ(hex(a.provider().protect_password("abc")),
              "a9993e364706816aba3e25717850c26c9cd0d89d");
    EXPECT_TRUE(a.provider().protect_password(nullptr).empty());
}

} // namespace

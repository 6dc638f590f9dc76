// Tests sockets, connections, certificate names, the NAT mapping, and the deletion of a transport.
#include "common/protocol/sip/transaction/sip_tac.h"
#include "common/protocol/sip/transaction/sip_tas.h"
#include "common/protocol/sip/transport/tsip_connections.h"
#include "test/unit/expect_has.h"
#include "test/unit/protocol/sip/transport/sip_wire.h"

using namespace tarv_os;
using namespace std::string_literals;

namespace {

constexpr sip_socket_addr far_end = sip_wire::peer;

// Sends OPTIONS requests, and leaves received requests unanswered.
struct asker final : sip_transaction_user {
    explicit asker(sip_wire& wire) {
        transport = &wire.transport();
        wire.owner = this;
    }

    bool ask(std::string_view name = {}, sip_socket_addr to = far_end, uint16_t alt_port = 0) {
        return sip_tac::create(*this, ++cseq, {{}, to.addr, to.port, alt_port, name})
            .xmit_options_request({"sip:b@h", "<sip:a@h>;tag=1", "<sip:b@h>", "sip:a@h", "id"});
    }
    void recv_response(sip_tac& answered, SIPMessage&) override {
        connection = answered.connection();
    }
    void recv_options(sip_tas& asked, SIPMessage&) override { open = &asked; }
    void recv_timeout(sip_transaction& failed, SIPMessage&, bool) override {
        errors += lib_string("%u ", failed.error_code());
        if (const auto action = std::exchange(on_timeout, {}))
            action();
    }

    uint32_t cseq = 0;
    tsip_conn_ref connection; // connection of the last response
    serial_ptr<sip_tas> open;
    std::string errors;
    std::function<void()> on_timeout;
};

const std::string options_headers = "Via: SIP/2.0/TCP 10.0.0.9\r\nFrom: <sip:a@h>;tag=1\r\n"
                                    "To: <sip:b@h>\r\nCall-ID: id\r\nCSeq: 1 OPTIONS\r\n\r\n";
const std::string options_request = "OPTIONS sip:b@h SIP/2.0\r\n" + options_headers;
const std::string options_answer = "SIP/2.0 200 OK\r\n" + options_headers;

std::vector<fake_socket*> sockets_used(sip_wire& wire) {
    std::vector<fake_socket*> used;
    for (const auto& message : wire.net.take_sent())
        used.push_back(message.socket);
    return used;
}

// Opens a connection on which a response has been sent.
fake_socket* opened_by(asker& user, sip_wire& wire) {
    user.ask();
    fake_socket* opened = sockets_used(wire).at(0);
    opened->receive(options_answer);
    return opened;
}

packet chain_of(std::initializer_list<std::string> names) {
    queue chain;
    for (const std::string& name : names)
        chain.put_tail(packet(name));
    return chain.get_all();
}

std::string described(const fake_socket& s) {
    return lib_string("%s %x %s: %s", s.name(), s.options, s.local_cert_name.c_str(), s.requests);
}

} // namespace

// ---- Sockets

TEST(sip_transport, creates_sockets_for_its_protocol_and_options) {
    const sip_transport_settings all{
        .microsoft_stuff = true, .share_local_port = true, .tls_unchecked = true};
    const struct {
        sip_transport_config config;
        sip_transport_settings settings;
        const char *listening, *accepted, *opened;
    } cases[] = {
        {{5060, sip_protocol::tcp, true, "name"},
         all,
         "TSIP_LISTEN 0 : SOCKET_BIND SOCKET_LISTEN SOCKET_ACCEPT ",
         "TSIP_IN 42 : ",
         "TSIP_OUT 42 : SOCKET_BIND SOCKET_CONNECT "},
        {{5060, sip_protocol::tls},
         {},
         "SIPS_LISTEN 0 : SOCKET_BIND SOCKET_LISTEN SOCKET_ACCEPT ",
         "SIPS_IN 42 own.example: ",
         "SIPS_OUT 42 own.example: SOCKET_CONNECT "},
        {{5060, sip_protocol::tls, true, "name"},
         all,
         "SIPS_LISTEN 0 : SOCKET_BIND SOCKET_LISTEN SOCKET_ACCEPT ",
         "SIPS_IN 2042 name: ",
         "SIPS_OUT 24042 name: SOCKET_BIND SOCKET_CONNECT "},
    };
    for (const auto& c : cases) {
        sip_wire wire(c.config, c.settings);
        EXPECT_EQ(described(*wire.net.connect({far_end.addr, 1234})), c.accepted);
        EXPECT_EQ(described(*wire.net.port_socket(5060)), c.listening);
        asker(wire).ask();
        EXPECT_EQ(described(*sockets_used(wire).at(0)), c.opened);
        EXPECT_EQ(wire.net.newest->local_port == 5060, c.settings.share_local_port);
    }
}

TEST(sip_transport, sends_datagrams_from_its_actual_port_and_only_in_its_address_families) {
    sip_wire wire({.port = 0});
    EXPECT_EQ(described(*wire.net.newest), "SIP_UDP 82 : SOCKET_BIND SOCKET_CONNECT ");
    EXPECT_TRUE(wire.transport().bound());
    EXPECT_EQ(wire.transport().local_ip4(), (sip_socket_addr{wire.net.own_addr, 40000}));

    asker user(wire);
    EXPECT_FALSE(user.ask({}, {str::to_ip("2001:db8::9").address, 5060}));
    EXPECT_TRUE(user.ask());
    wire.transport().send_keepalive(far_end.addr, 7);
    EXPECT_EQ(wire.sent_lines(), "OPTIONS sip:b@h SIP/2.0 > 10.0.0.9:5060\n > 10.0.0.9:7\n");
}

TEST(sip_transport, serves_each_family_through_its_own_provider) {
    for (const sip_protocol protocol : {sip_protocol::udp, sip_protocol::tcp}) {
        fake_network net6("NET6");
        net6.own_addr = str::to_ip("2001:db8::1").address;
        sip_wire wire({5060, protocol}, {}, &net6);
        EXPECT_EQ(wire.transport().local_ip6(), (sip_socket_addr{net6.own_addr, 5060}));
        asker user(wire);
        user.ask({}, {str::to_ip("2001:db8::9").address, 5060});
        EXPECT_EQ(net6.take_sent().size(), 1u);
        EXPECT_EQ(wire.sent_lines(), "");

        wire.used = false;
        wire.transport().try_delete();
        serial_queue_run();
        EXPECT_TRUE(wire.transport_gone());
        EXPECT_EQ(net6.socket_count() + wire.net.socket_count(), 0u);
    }
}

// ---- Connections

TEST(sip_connection, keeps_messages_in_order_until_connected_and_is_reused) {
    sip_wire wire(sip_protocol::tcp);
    wire.net.servers_answer = false;
    asker user(wire);
    EXPECT_TRUE(user.ask());
    EXPECT_TRUE(user.ask());
    EXPECT_TRUE(wire.sent().empty());
    wire.net.newest->answer();
    user.ask();
    const auto sent = wire.sent();
    ASSERT_EQ(sent.size(), 3u);
    for (size_t i = 0; i < sent.size(); ++i)
        EXPECT_HAS(sent[i], lib_string("CSeq: %u ", i + 1));
    EXPECT_TRUE(mem_client_count_is("tsip_conn", 1));
}

TEST(sip_connection, a_failed_one_notifies_its_transactions_whose_owner_may_retry) {
    sip_wire wire(sip_protocol::tcp);
    wire.net.servers_answer = false;
    asker user(wire);
    user.ask();
    user.ask();
    sip_tac_invite& withdrawn = sip_tac_invite::create(user, 9, {{}, far_end.addr, far_end.port});
    withdrawn.xmit_invite_request({"sip:b@h", "<sip:a@h>;tag=1", "<sip:b@h>", "sip:a@h", "id"});
    withdrawn.cancel();
    user.on_timeout = [&] { user.ask(); };
    wire.net.newest->reset();
    EXPECT_EQ(user.errors, "9 9 ");
    wire.net.newest->answer();
    EXPECT_EQ(wire.sent_lines(), "OPTIONS sip:b@h SIP/2.0 > 10.0.0.9:5060\n");
    EXPECT_EQ(wire.net.socket_count(), 2u);
}

TEST(sip_connection, carries_the_response_back_or_a_new_one_does) {
    sip_wire wire(sip_protocol::tcp);
    asker user(wire);
    const auto accepted = wire.net.connect({far_end.addr, 1234});
    accepted->receive(options_request);
    user.open->xmit_response(180);
    EXPECT_EQ(wire.sent_lines(), "SIP/2.0 180 Ringing > 10.0.0.9:1234\n");

    accepted->close();
    EXPECT_FALSE(accepted);
    EXPECT_TRUE(mem_client_count_is("tsip_conn", 0));
    // The new connection may get the memory of the closed one.
    wire.net.connect({far_end.addr, 1235});
    user.open->xmit_response(200);
    EXPECT_EQ(wire.sent_lines(), "SIP/2.0 200 OK > 10.0.0.9:5060\n");
}

TEST(sip_connection,
     opened_by_the_peer_carries_requests_only_with_tls_and_the_right_name_and_port) {
    const struct {
        sip_protocol protocol;
        const char* name;
        uint16_t port, alt_port;
        bool taken;
    } cases[] = {
        {sip_protocol::tcp, "", 1234, 0, false},
        {sip_protocol::tls, "pbx.example", 1234, 0, true},
        {sip_protocol::tls, "pbx.example", 5061, 1234, true},
        {sip_protocol::tls, "pbx.example", 5061, 0, false},
        {sip_protocol::tls, "other.example", 1234, 0, false},
    };
    for (const auto& c : cases) {
        sip_wire wire(c.protocol);
        fake_socket* accepted = wire.net.connect({far_end.addr, 1234}, 5060, {"pbx.example"});
        wire.net.server = {c.name};
        asker(wire).ask(c.name, {far_end.addr, c.port}, c.alt_port);
        EXPECT_EQ(sockets_used(wire).at(0) == accepted, c.taken) << &c - cases;
    }
}

// There can be no second connection between the same two ports.
TEST(sip_connection, opened_by_the_peer_carries_requests_if_both_share_their_ports) {
    sip_wire wire(sip_protocol::tcp);
    wire.settings.share_local_port = true;
    fake_socket* const accepted = wire.net.connect(far_end);
    asker(wire).ask();
    EXPECT_EQ(sockets_used(wire).at(0), accepted);
}

TEST(sip_connection, opened_by_us_is_closed_when_idle) {
    sip_wire wire(sip_protocol::tcp);
    asker user(wire);
    wire.set_uptime(100);
    const auto accepted = wire.net.connect({far_end.addr, 1234});
    accepted->receive("\r\n\r\n");
    const serial_ptr<fake_socket> opened = opened_by(user, wire);
    for (const uint32_t uptime : {0, 132, 133}) {
        wire.set_uptime(uptime);
        wire.pass(250);
        EXPECT_EQ(!opened, uptime == 133);
    }
    EXPECT_TRUE(accepted);
}

// Any host can open a connection, so unauthenticated connections must not fill the memory.
TEST(sip_connection, from_an_unauthenticated_peer_has_limits_of_time_and_memory) {
    const std::string start = "OPTIONS sip:b@h SIP/2.0\r\nContent-Length: 180000\r\n\r\n";
    const struct {
        std::string first, every_five_seconds;
        bool stays;
    } cases[] = {
        {"", "", false},
        {start, "", false},
        {start, "x", false},
        {options_request, "", true},
        {options_request, options_request, true},
    };
    for (const auto& c : cases) {
        sip_wire wire(sip_protocol::tcp);
        const auto accepted = wire.net.connect({far_end.addr, 1234});
        accepted->receive(c.first);
        for (int round = 0; round < 7; ++round) {
            ASSERT_TRUE(accepted);
            wire.pass(5 * ticks_per_second);
            if (accepted)
                accepted->receive(c.every_five_seconds);
        }
        EXPECT_EQ(!!accepted, c.stays) << &c - cases;
    }

    sip_wire wire(sip_protocol::tcp);
    const auto silent = wire.net.connect({far_end.addr, 1});
    std::vector<serial_ptr<fake_socket>> greedy;
    for (uint16_t port = 2; port < 52; ++port) {
        greedy.push_back(wire.net.connect({far_end.addr, port}));
        greedy.back()->receive(start + std::string(170'000, 'x'));
    }
    EXPECT_TRUE(silent);
    EXPECT_EQ(std::ranges::count_if(greedy, [](auto& each) { return each; }), 47);
    EXPECT_FALSE(greedy.front());
}

TEST(sip_connection, ends_if_its_peer_reads_no_answers) {
    sip_wire wire(sip_protocol::tcp);
    wire.settings.answer_all_options = true;
    const auto accepted = wire.net.connect({far_end.addr, 1234});
    accepted->receive(options_request);
    accepted->reads = false;
    for (int i = 0; i < 1000; ++i)
        accepted->receive(options_request);
    ASSERT_TRUE(accepted);
    accepted->receive(options_request);
    EXPECT_FALSE(accepted);
}

TEST(sip_connection, stays_while_a_phone_rings) {
    sip_wire wire(sip_protocol::tcp);
    asker user(wire);
    wire.set_uptime(100);
    sip_tac_invite::create(user, 1, {{}, far_end.addr, far_end.port})
        .xmit_invite_request({"sip:b@h", "<sip:a@h>;tag=1", "<sip:b@h>", "sip:a@h", "id"});
    const serial_ptr<fake_socket> opened = sockets_used(wire).at(0);
    std::string ringing = "SIP/2.0 180 Ringing\r\n" + options_headers;
    opened->receive(ringing.replace(ringing.find("OPTIONS"), 7, "INVITE"));
    wire.set_uptime(1000);
    wire.pass(250);
    EXPECT_TRUE(opened);
}

TEST(sip_connection, opened_by_us_stays_while_the_peers_call_rings_here) {
    sip_wire wire(sip_protocol::tcp);
    asker user(wire);
    wire.set_uptime(100);
    const serial_ptr<fake_socket> opened = opened_by(user, wire);
    opened->receive(options_request);
    wire.set_uptime(1000);
    wire.pass(250);
    ASSERT_TRUE(opened);
    user.open->xmit_response(200);
    EXPECT_EQ(sockets_used(wire).at(0), opened);
    wire.set_uptime(2000);
    wire.pass(250);
    EXPECT_FALSE(opened);
}

TEST(sip_connection, a_permanent_one_is_reopened_until_it_is_released) {
    sip_wire wire(sip_protocol::tcp);
    asker user(wire);
    wire.set_uptime(100);
    const serial_ptr<fake_socket> first = opened_by(user, wire);
    wire.transport().connections().make_permanent(user.connection);
    wire.set_uptime(1000);
    wire.pass(250);
    ASSERT_TRUE(first);

    first->receive("OPTIONS half a message");
    first->reset();
    user.ask();
    EXPECT_EQ(wire.sent_lines() + wire.reports, "");
    wire.pass(250);
    EXPECT_EQ(wire.sent_lines() + wire.reports, "OPTIONS sip:b@h SIP/2.0 > 10.0.0.9:5060\nlost ");
    wire.receive(options_request);
    ASSERT_TRUE(user.open);
    EXPECT_EQ(user.open->request()->request_uri(), "sip:b@h");

    wire.net.newest->reset();
    wire.transport().connections().close(user.connection);
    wire.pass(250);
    EXPECT_TRUE(mem_client_count_is("tsip_conn", 0));
    EXPECT_EQ(wire.reports, "lost lost "); // both registrations have used this connection
}

TEST(sip_connection, all_can_be_closed_and_no_more_are_accepted) {
    sip_wire wire(sip_protocol::tcp);
    asker user(wire);
    wire.net.connect({far_end.addr, 1234});
    opened_by(user, wire);
    wire.transport().connections().make_permanent(user.connection);
    wire.transport().shutdown_connections();
    EXPECT_FALSE(wire.net.connect(far_end));
    wire.pass(250);
    EXPECT_TRUE(mem_client_count_is("tsip_conn", 0));
}

// ---- Certificates

TEST(sip_certificate, must_have_the_expected_name_its_alias_or_its_domain) {
    sip_wire wire(sip_protocol::tls);
    wire.aliases = {{"example.com", "sip1.carrier.example"}};
    wire.domains = {{"proxy.example", "example.com"}, {"example.com", "second.step"}};
    const struct {
        const char* expected;
        certificate_names names;
        bool accepted;
    } cases[] = {
        {"", {"any"}, true},
        {"pbx.example", {}, false},
        {"pbx.example", {"PBX.Example"}, true},
        {"pbx.example", {"pbx.example.evil"}, false},
        {"pbx.example", {"bx.example"}, false},
        {"a.b.pbx.example", {"*.pbx.example"}, true},
        {"pbx.example", {"*.pbx.example"}, false},
        {"pbx.example", {"pbx.*"}, false},
        {"büro.net", {"x", chain_of({"y", "BÜRO.net"})}, true},
        {"pbx.example", {"x", chain_of({"pbx.example\0.evil"s})}, false},
        {"10.0.0.9", {"x", {}, chain_of({"10.0.0.8", "10.0.0.9"})}, true},
        {"example.com", {"*.carrier.example"}, true},
        {"proxy.example", {"example.com"}, true},
        {"proxy.example", {"sip1.carrier.example"}, true},
        {"proxy.example", {"second.step"}, false},
    };
    for (const auto& c : cases)
        EXPECT_EQ(wire.transport().connections().check_certificate(c.expected, c.names), c.accepted)
            << &c - cases;
}

TEST(sip_certificate, decides_which_connection_is_used_and_if_anything_is_sent) {
    sip_wire wire(sip_protocol::tls);
    wire.net.server = {"Carrier", chain_of({"*.carrier.example"})};
    asker user(wire);
    user.ask("sip.carrier.example");
    fake_socket* first = sockets_used(wire).at(0);
    user.ask("sip2.carrier.example");
    EXPECT_EQ(sockets_used(wire), std::vector{first});

    user.ask("bank.example");
    EXPECT_TRUE(wire.sent().empty());
    EXPECT_EQ(user.errors, "8 ");
    EXPECT_EQ(wire.kernel.debug, "sip_transport::serial_event(SOCKET_CONNECT_COMPLETE) Remote "
                                 "server certificate mismatch: Carrier (bank.example)");

    wire.settings.no_certificate_check = true;
    user.ask("bank.example");
    EXPECT_NE(sockets_used(wire).at(0), first);
}

// ---- NAT

TEST(sip_nat_mapping, asks_each_server_three_times_and_refreshes_the_result) {
    const sip_socket_addr first{ip_addr::v4(192, 0, 2, 1)}, second{ip_addr::v4(192, 0, 2, 2), 99};
    sip_wire wire;
    sip_transport& transport = wire.transport();
    uint32_t now = 0;
    const auto requests_until = [&](uint32_t end) {
        std::string schedule;
        for (;; now += wire.time.next_timer()) {
            for (const auto& request : wire.net.take_sent())
                schedule += lib_string("%u:%u ", now, request.to.port);
            if (now >= end)
                return schedule;
        }
    };
    transport.nat.set_stun_servers({}, second);
    EXPECT_FALSE(transport.nat.server());
    transport.nat.set_stun_servers(first, second);
    transport.nat.start();
    EXPECT_EQ(requests_until(300), "0:3478 50:3478 100:3478 150:99 200:99 250:99 ");
    EXPECT_EQ(wire.kernel.debug, "SIP: No response from STUN server 192.0.2.2:99");
    EXPECT_TRUE(transport.nat.failed());
    EXPECT_EQ(requests_until(1450), "1300:3478 1350:3478 1400:3478 1450:99 ");

    const auto answer = [](char port) {
        return "\1\1\0\14"s + "sixteen bytes..." + "\0\1\0\10\0\1\0"s + port + "\xcb\0\x71\5"s;
    };
    wire.receive(answer(1), {first.addr, 3478}); // this answer comes too late
    wire.receive(answer(2), second);
    wire.receive(answer(3), second); // answers no request
    EXPECT_EQ(transport.nat.mapped(), (sip_socket_addr{ip_addr::v4(203, 0, 113, 5), 2}));
    EXPECT_FALSE(transport.nat.failed());
    EXPECT_EQ(requests_until(1451), "7450:3478 ");
}

// ---- Closing

TEST(sip_transport, is_deleted_when_unused_and_its_sockets_have_closed) {
    for (const sip_protocol protocol : {sip_protocol::udp, sip_protocol::tcp}) {
        sip_wire wire(protocol);
        asker user(wire);
        opened_by(user, wire);
        wire.transport().connections().make_permanent(user.connection);
        if (protocol == sip_protocol::tcp) {
            wire.net.newest->reset();
            wire.net.connect({far_end.addr, 1234});
        }
        wire.receive(options_request);
        ASSERT_TRUE(user.open);
        wire.transport().try_delete();
        EXPECT_EQ(wire.sent_lines() + wire.reports, "");

        wire.used = false;
        wire.transport().try_delete();
        EXPECT_EQ(wire.reports, "retired ");
        EXPECT_EQ(wire.sent_lines(), "") << "no 500";
        EXPECT_EQ(wire.reports, "retired dropped ");
        EXPECT_TRUE(wire.transport_gone());
        EXPECT_FALSE(user.open);
        EXPECT_EQ(wire.net.socket_count(), 0u);
        EXPECT_EQ(the_kernel().running_timers, 0);
    }
}

TEST(sip_transport, may_lose_its_last_user_with_its_last_connection) {
    sip_wire wire(sip_protocol::tcp);
    wire.net.servers_answer = false;
    asker user(wire);
    user.ask();
    user.ask();
    wire.net.port_socket(5060)->reset();
    user.on_timeout = [&] {
        wire.used = false;
        wire.transport().try_delete();
    };
    wire.net.newest->reset();
    EXPECT_TRUE(wire.transport_gone());
    EXPECT_EQ(user.errors, "9 ");
}

#include "common/protocol/tls/tls_socket.h"

#include "test/unit/protocol/tls/tls_sides.h"

using namespace tarv_os;
using namespace tarv_os::tls_test;

TEST_F(tls_sockets, read_no_more_than_the_user_wants) {
    using event = socket_event_recv;
    libssl_peer peer(libssl_peer::role::client, {});
    tls_user own;
    own.reads_on = false;
    own.begin(tls_role::server);
    talk(own, peer);
    const struct {
        int arrives, asked_for;
        uint32_t options;
        size_t received; // bytes received so far
        int asked;       // bytes requested from TCP
    } steps[] = {
        {60, 0, 0, 0, 0},
        {0, 100, 0, 0, 5},
        {0, 10, 0, 10, 5}, // replaces the previous request for 100 bytes
        {60, 0, 0, 10, 0},
        {60, 100, 0, 110, 0},
        {0, 100, event::partial, 120, 0},
        {0, 100, event::partial, 180, 0},
        {0, 100, event::partial, 180, 5},
        {1, 0, 0, 181, 0},
    };
    for (const auto& s : steps) {
        SCOPED_TRACE(&s - steps);
        if (s.arrives)
            own.receive(peer.write(std::string(s.arrives, 'x')));
        if (s.asked_for)
            own.ask(s.asked_for, s.options);
        EXPECT_EQ(own.received.size(), s.received);
        EXPECT_EQ(own.tcp()->asked, s.asked);
    }
}

TEST_F(tls_sockets, close_in_any_order) {
    enum class phase { created, handshake, connected };
    using step = void (*)(tls_user & own);
    const step user_closes = [](tls_user& own) { own.tell(socket_event_shutdown{}); };
    const step user_aborts = [](tls_user& own) { own.tell(socket_event_shutdown{.abort = true}); };
    const step peer_closes = [](tls_user& own) {
        own.tcp()->close();
        serial_queue_run();
    };
    const step tcp_fails = [](tls_user& own) {
        own.tcp()->reset();
        serial_queue_run();
    };
    const step asks = [](tls_user& own) { own.ask(100, 0); };
    const step sends = [](tls_user& own) { // TCP has no room for these data
        if (own.tcp())
            own.tcp()->has_room = false;
        own.tell(socket_event_send{packet("much")});
    };
    const struct {
        phase when;
        std::vector<step> steps;
        const char* log;
    } cases[] = {
        {phase::created, {user_closes}, "down:0 "},
        {phase::created, {tcp_fails, user_closes}, "down:0 "},
        {phase::handshake, {user_closes}, "down:0 "},
        {phase::handshake, {peer_closes, user_closes}, "down:0 "},
        {phase::handshake, {tcp_fails}, "down:0 "},
        {phase::connected, {user_closes, user_closes}, "down:0 "},
        {phase::connected, {peer_closes, user_closes}, "down:0 "}, // the user never reads
        {phase::connected, {peer_closes, asks, asks, user_closes}, "closed closed down:0 "},
        {phase::connected, {asks, peer_closes, user_closes}, "closed down:0 "},
        {phase::connected, {asks, tcp_fails, asks, user_closes}, "closed closed down:0 "},
        {phase::connected, {tcp_fails, asks, user_closes}, "closed down:0 "},
        {phase::connected, {sends, tcp_fails}, "down:0 "},
        {phase::connected, {tcp_fails, sends}, "down:0 "},
        {phase::connected, {asks, sends, tcp_fails}, "closed down:0 "},
        {phase::connected, {sends, user_aborts}, "down:0 "},
        {phase::connected, {sends, user_closes, user_aborts}, "down:0 "},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(&c - cases);
        libssl_peer peer(libssl_peer::role::client, {});
        tls_user own;
        if (c.when != phase::created)
            own.begin(tls_role::server);
        if (c.when == phase::connected)
            talk(own, peer);
        own.heard.clear();
        for (const step s : c.steps)
            s(own);
        EXPECT_EQ(own.heard, c.log);
    }
}

TEST_F(tls_sockets, deliver_data_received_before_the_end) {
    for (const bool says_goodbye : {false, true}) {
        libssl_peer peer(libssl_peer::role::client, {});
        tls_user own;
        own.begin(tls_role::server);
        talk(own, peer);
        own.heard.clear();
        own.ask(100, 0);
        own.receive(peer.write(std::string(60, 'x')));
        EXPECT_EQ(own.received, "");
        if (says_goodbye)
            own.receive(peer.close());
        else
            own.tcp()->close();
        serial_queue_run();
        EXPECT_EQ(own.received.size(), 60u);
        EXPECT_EQ(own.heard, "closed ");
        peer.talk(own.sent());
        EXPECT_EQ(peer.closed_by_other_side(), says_goodbye);
        own.tell(socket_event_shutdown{});
        EXPECT_EQ(own.heard, "closed down:0 ");
    }
}

TEST_F(tls_sockets, plain_connections_may_be_upgraded) {
    libssl_peer peer(libssl_peer::role::server, {});
    tls_user own(socket_option::tls_upgrade);
    own.begin(tls_role::client);
    own.tell(socket_event_send{packet("CONNECT")});
    own.ask(10);
    own.reads_on = false;
    own.receive("200 please");
    EXPECT_EQ(own.received, "200 please");
    EXPECT_EQ(own.sent(), "CONNECT");
    EXPECT_EQ(own.heard, "connected:+:00 sent ");

    own.tell(socket_event_tls_upgrade{});
    own.tell(socket_event_send{packet("too early")});
    talk(own, peer);
    EXPECT_EQ(own.heard, "connected:+:00 sent connected:test+test.example:11 ");
    own.tell(socket_event_send{packet("hello")});
    talk(own, peer);
    EXPECT_EQ(peer.received, "hello");

    tls_user other(socket_option::tls_upgrade);
    other.begin(tls_role::client);
    other.tcp()->reset();
    serial_queue_run();
    EXPECT_EQ(other.heard, "connected:+:00 down:0 ");
}

TEST_F(tls_sockets, servers_accept_connections_of_a_listener) {
    for (const bool assigned : {false, true}) {
        libssl_peer peer(libssl_peer::role::client, {});
        tls_user listener, own;
        listener.tell(socket_event_bind{.port = 443});
        EXPECT_EQ(listener.used->local_port, 443);
        store().asked.clear();
        if (assigned) {
            listener.tell(socket_event_listen_assign{own.used});
            own.tell(socket_event_accept{.local_cert_name = "example.org"});
        } else {
            listener.tell(socket_event_accept{own.used, "example.org"});
        }
        talk(own, peer);
        EXPECT_EQ(own.heard, "accepted:+:00 ");
        EXPECT_EQ(store().asked, "example.org");
        listener.tell(socket_event_listen_cancel{});
        EXPECT_EQ(listener.heard, "cancelled ");
        EXPECT_EQ(listener.tcp(), nullptr);
    }
}

TEST_F(tls_sockets, provider_keeps_them_until_they_are_closed) {
    serial& provider = *modman::find_serial("TLS");
    libssl_peer peer(libssl_peer::role::client, {});
    tls_user own;
    own.begin(tls_role::server);
    own.send(provider, serial_event_close{.closing = own.used});
    own.send(provider, serial_event_close{.closing = &own});
    talk(own, peer);
    EXPECT_EQ(own.heard, "accepted:+:00 ");

    packet dump;
    mem_client_dump("tls_socket", dump);
    const std::string expected =
        lib_string("   0(%x): TLS_SOCKET.%u name=SIP state=3 connected=1 app_closed=0 tcp_closed=0 "
                   "recv_bytes=0 wait_recv=1 send_requested=0 up=%x down=%x\r\n",
                   own.used, own.used->level(), &own, own.tcp());
    EXPECT_EQ(dump.str(), expected);
}

TEST_F(tls_sockets, limit_the_memory_for_incomplete_handshakes) {
    libssl_peer peer(libssl_peer::role::client, {});
    tls_user own;
    own.begin(tls_role::server);
    own.receive(peer.talk()); // a slow phone has only sent its ClientHello
    std::list<tls_user> held;
    for (int i = 0; i < 200; ++i) {
        held.emplace_back().begin(tls_role::server);
        held.back().receive("\x16\3\1\xff\xff");
    }
    EXPECT_EQ(held.front().heard, "down:7 ");
    EXPECT_EQ(std::ranges::count(held, "", &tls_user::heard), 8'000'000 / 0xffff);
    talk(own, peer);
    EXPECT_EQ(own.heard, "accepted:+:00 ");
}

TEST_F(tls_sockets, close_automatically_when_their_user_has_gone) {
    serial& provider = *modman::find_serial("TLS");
    libssl_peer peer(libssl_peer::role::client, {});
    for (const char* phase : {"listens", "is connected", "has lost its connection"}) {
        SCOPED_TRACE(phase);
        auto own = std::make_unique<tls_user>();
        if (*phase == 'l')
            own->tell(socket_event_listen{});
        else
            own->begin(tls_role::server);
        if (*phase == 'h')
            own->tcp()->reset();
        own->send(provider, serial_event_close{.closing = std::exchange(own->used, nullptr)});
        own.reset();
        serial_queue_run();
        EXPECT_TRUE(mem_client_count_is("tls_socket", 0));
    }
}

TEST_F(tls_sockets, renegotiate_only_when_allowed) {
    static const char* const line[] = {"TLS", "0", "NET", "CERTS", "CERTS", "/no-renegotiation"};
    dynamic_cast<tls_socket_provider*>(modman::find("TLS"))->configure(line);
    libssl_peer peer(libssl_peer::role::server, {});
    tls_user own;
    EXPECT_EQ(own.used->options, socket_option::tls_no_renegotiation);
    EXPECT_EQ(own.tcp()->options, socket_option::tls_no_renegotiation);
    own.begin(tls_role::client);
    talk(own, peer);
    own.ask(100);
    SSL_renegotiate(peer.ssl());
    SSL_do_handshake(peer.ssl());
    talk(own, peer);
    EXPECT_EQ(peer.error, "no renegotiation");
    EXPECT_EQ(own.heard, "connected:test+test.example:11 down:7 "); // libssl closes the connection
}

TEST(tls_session_cache, keeps_256_sessions_for_an_hour) {
    kernel_answers kernel;
    tls_session_cache cache;
    const tls_endpoints server{tls_role::server, own_addr, 443, peer_addr, 50000};
    const auto item = [&](char id, const tls_endpoints& ends) {
        auto made = std::make_unique<tls_session_cache_item>();
        made->created = kernel.date;
        made->ends = ends;
        made->session.id = octets(&id, 1);
        return made;
    };
    const auto found = [&](const tls_endpoints& ends, byte_view id) {
        const auto* session = cache.find(ends, id, tls_session_cache::peers::all);
        return session ? static_cast<char>(session->session.id[0]) : '-';
    };
    cache.add(item('a', server));
    kernel.date += 3600;
    cache.add(item('b', server));
    EXPECT_EQ(found(server, "a"), 'a');
    EXPECT_EQ(found(server, {}), 'a');
    kernel.date += 1;
    EXPECT_EQ(found(server, "a"), '-');
    EXPECT_EQ(found(server, {}), 'b');
    kernel.date -= 2;
    EXPECT_EQ(found(server, "b"), '-');

    cache.add(item('a', server));
    cache.add(item('a', server)); // already known
    for (int i = 0; i < 255; ++i)
        cache.add(item(static_cast<char>(i), {}));
    EXPECT_EQ(found(server, "a"), 'a');
    cache.add(item('z', server));
    EXPECT_EQ(found(server, "a"), '-');

    // The port of the connecting side differs each time.
    cache.clear();
    const tls_endpoints client{tls_role::client, own_addr, 50000, peer_addr, 443};
    cache.add(item('s', server));
    cache.add(item('c', client));
    for (const bool at_own : {true, false})
        for (const auto& [ends, id] : {std::pair(server, 's'), std::pair(client, 'c')}) {
            tls_endpoints other_port = ends;
            (at_own ? other_port.local_port : other_port.remote_port) = 1;
            EXPECT_EQ(found(other_port, {}), at_own == (id == 'c') ? id : '-');
        }
}

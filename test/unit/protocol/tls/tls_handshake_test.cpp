#include "common/protocol/tls/tls_record_layer.h"

#include "test/unit/protocol/tls/tls_sides.h"

#include <map>

using namespace tarv_os;
using namespace tarv_os::tls_test;

namespace {

// A client whose steps are controlled by the test, including wrong ones.
struct manual_client {
    explicit manual_client(tls_user& server) : server(server) {
        context.peer.key = test_rsa_key().public_key();
    }

    void put(tls_content type, packet body) {
        packet sent(record(type, body.str(), static_cast<char>(context.version())));
        if (write)
            write->protect_record(sent);
        put(sent.str());
    }
    void put(const std::string& bytes) {
        server.receive(bytes);
        for (const std::string& record : records_in(server.sent())) {
            packet answer(record);
            EXPECT_TRUE(!read || read->unprotect_record(answer));
            answer.drop_head(5);
            take(static_cast<tls_content>(record[0]), std::move(answer));
        }
    }
    void put(tls_message type, packet body) {
        const uint8_t header[] = {static_cast<uint8_t>(type), 0,
                                  static_cast<uint8_t>(body.length() >> 8),
                                  static_cast<uint8_t>(body.length())};
        body.put_head(header, sizeof header);
        context.transcript.add(body);
        put(tls_content::handshake, body);
    }

    packet hello() {
        context.begin_handshake();
        context.renegotiation.add_to(context.client_hello);
        return context.write_client_hello();
    }
    void greet() { put(tls_message::client_hello, hello()); }
    void certify(const certificate_chain& chain) {
        put(tls_message::certificate, context.write_certificate(chain));
    }
    void exchange_keys() {
        put(tls_message::client_key_exchange, context.write_client_key_exchange());
        context.derive_keys();
    }
    void verify() {
        put(tls_message::certificate_verify, context.write_certificate_verify(test_rsa_key()));
    }
    void finish() {
        put(tls_content::change_cipher_spec, packet("\1"));
        write = context.create_session(tls_direction::write);
        put(tls_message::finished, context.write_finished());
    }

    std::string log; // messages such as "hello done ", alerts as "[Bad MAC] ", application data
    tls_context context{tls_transport::stream, tls_role::client};

private:
    void take(tls_content type, packet body) {
        if (type == tls_content::handshake)
            take_message(std::move(body));
        else if (type == tls_content::change_cipher_spec)
            read = context.create_session(tls_direction::read);
        else if (type == tls_content::alert)
            log += lib_string("[%s] ", tls_alert_text(static_cast<tls_alert>(body.str()[1])));
        else
            log += body.str();
    }
    void take_message(packet message) {
        uint8_t type;
        message.look_head(&type, 1);
        const bool hello = type == static_cast<uint8_t>(tls_message::server_hello);
        const bool finished = type == static_cast<uint8_t>(tls_message::finished);
        const tls_handshake_hash before = context.transcript.hash();
        context.transcript.add(message);
        message.drop_head(4);
        EXPECT_TRUE(!hello || context.read_server_hello(message));
        EXPECT_TRUE(!finished || context.read_finished(message, before));
        log += names.at(static_cast<tls_message>(type));
    }

    static inline const std::map<tls_message, const char*> names{
        {tls_message::server_hello, "hello "},
        {tls_message::certificate, "certificate "},
        {tls_message::certificate_request, "request "},
        {tls_message::server_hello_done, "done "},
        {tls_message::finished, "finished "}};

    tls_user& server;
    std::unique_ptr<tls_session> read, write; // null: not encrypted
};

} // namespace

TEST_F(tls_sockets, work_with_libssl) {
    using enum libssl_peer::role;
    for (const auto side : {client, server})
        for (const int version : {TLS1_VERSION, TLS1_1_VERSION})
            for (const char* ciphers : {"AES128-SHA", "AES256-SHA"})
                for (const bool mutual : {false, true}) {
                    SCOPED_TRACE(lib_string("libssl %s, version %x, %s, %u",
                                            side == client ? "client" : "server", version, ciphers,
                                            mutual));
                    forget_sessions();
                    const bool own_is_server = side == client;
                    libssl_peer::settings settings{.version = version,
                                                   .ciphers = ciphers,
                                                   .asks_for_certificate = mutual || own_is_server};
                    libssl_session session;
                    for (const bool resumed : {false, true}) {
                        libssl_peer peer(side, settings);
                        tls_user own(mutual && own_is_server ? +socket_option::tls_mutual : 0);
                        own.begin(own_is_server ? tls_role::server : tls_role::client);
                        talk(own, peer);
                        ASSERT_TRUE(peer.connected()) << peer.error << kernel.debug;
                        EXPECT_EQ(SSL_session_reused(peer.ssl()), resumed);
                        EXPECT_EQ(own.heard, !own_is_server ? "connected:test+test.example:11 "
                                             : mutual       ? "accepted:test+test.example:11 "
                                                            : "accepted:+:00 ");

                        const std::string much(20000, 'x');
                        own.tell(socket_event_send{packet(much)});
                        own.ask(10000);
                        own.receive(peer.write(much));
                        talk(own, peer);
                        EXPECT_EQ(own.received, much);
                        EXPECT_EQ(peer.received, much);
                        EXPECT_TRUE(own.heard.ends_with("sent "));

                        session = peer.session();
                        settings.session = session.get();
                        own.tell(socket_event_shutdown{});
                        EXPECT_TRUE(own.heard.ends_with("down:0 "));
                        talk(own, peer);
                        EXPECT_TRUE(peer.closed_by_other_side());
                    }
                }
}

TEST_F(tls_sockets, renegotiate_with_libssl) {
    using enum libssl_peer::role;
    for (const auto side : {client, server})
        for (const bool resumed : {false, true}) {
            SCOPED_TRACE(lib_string("%u %u", side, resumed));
            forget_sessions();
            libssl_session session;
            libssl_peer::settings settings{.asks_for_certificate = side == server};
            for (int i = 0; i <= resumed; ++i) {
                libssl_peer peer(side, settings);
                SSL_set_options(peer.ssl(), SSL_OP_ALLOW_CLIENT_RENEGOTIATION);
                tls_user own;
                own.begin(side == client ? tls_role::server : tls_role::client);
                talk(own, peer);
                EXPECT_EQ(SSL_session_reused(peer.ssl()), i);
                const std::string log = own.heard;
                session = peer.session();
                settings.session = session.get();

                own.ask(100);
                SSL_renegotiate(peer.ssl());
                SSL_do_handshake(peer.ssl());
                talk(own, peer);
                EXPECT_FALSE(SSL_renegotiate_pending(peer.ssl()));
                EXPECT_TRUE(peer.connected()) << peer.error;
                EXPECT_EQ(own.heard, log); // only the first handshake is reported
                own.tell(socket_event_send{packet("from here")});
                own.receive(peer.write("from there"));
                talk(own, peer);
                EXPECT_EQ(own.received + peer.received, "from therefrom here");
                own.tell(socket_event_shutdown{});
                talk(own, peer);
            }
        }
}

TEST_F(tls_sockets, a_server_keeps_its_key_during_a_connection) {
    libssl_peer peer(libssl_peer::role::server, {});
    tls_user own;
    own.begin(tls_role::client);
    talk(own, peer);
    forget_sessions(); // the server sends no certificate in a resumed session
    store().peer_key = rsa_public_key::decode(bytes("3006 020121 020103"));
    own.ask(100);
    SSL_renegotiate(peer.ssl());
    SSL_do_handshake(peer.ssl());
    talk(own, peer);
    EXPECT_EQ(peer.error, "alert bad certificate");
    EXPECT_EQ(own.heard, "connected:test+test.example:11 down:2 ");
}

// Each message costs a log entry, a decryption, or an answer that the peer may leave unread.
TEST_F(tls_sockets, a_peer_that_sends_only_warnings_and_handshakes_is_disconnected) {
    const auto warn = [](manual_client& client) { // sends the alert user_canceled
        client.put(tls_content::alert, packet("\1\x5a"));
    };
    const auto greet = [](manual_client& client) { client.greet(); };
    const auto connect = [](manual_client& client) {
        client.greet();
        client.exchange_keys();
        client.finish();
    };
    const auto warn_and_say_nothing = [](manual_client& client) {
        client.put(tls_content::alert, packet("\1\x5a"));
        client.put(tls_content::application_data, packet());
    };
    const auto warn_and_talk = [](manual_client& client) {
        client.put(tls_content::alert, packet("\1\x5a"));
        client.put(tls_content::application_data, packet("x"));
    };
    const struct {
        void (*begins)(manual_client&), (*goes_on)(manual_client&);
        bool stays = false;
    } cases[] = {{greet, greet},
                 {greet, warn},
                 {connect, connect},
                 {connect, warn_and_say_nothing},
                 {connect, warn_and_talk, true}};
    for (const auto& c : cases) {
        tls_user own;
        own.begin(tls_role::server);
        manual_client client(own);
        c.begins(client);
        own.ask(100);
        for (int i = 0; i < 150 && own.tcp(); ++i)
            c.goes_on(client);
        EXPECT_EQ(own.tcp() != nullptr, c.stays) << own.heard;
    }
}

TEST_F(tls_sockets, messages_may_be_split_into_records) {
    using enum libssl_peer::role;
    for (const auto side : {client, server}) {
        libssl_peer peer(side, {});
        tls_user own;
        own.begin(side == client ? tls_role::server : tls_role::client);
        bool in_clear = true;
        talk(own, peer, [&](std::string& flight) {
            std::string all;
            for (const std::string& record : records_in(flight)) {
                in_clear = in_clear && record[0] == static_cast<char>(tls_content::handshake);
                if (!in_clear)
                    all += record;
                for (size_t i = 5; in_clear && i < record.size(); ++i)
                    all += record.substr(0, 3) + std::string{0, 1, record[i]};
            }
            flight = all;
        });
        EXPECT_TRUE(peer.connected());
        EXPECT_NE(own.heard, "");
    }
}

TEST_F(tls_sockets, clients_may_support_only_triple_des) {
    tls_user own;
    own.begin(tls_role::server);
    manual_client client(own);
    std::string hello = client.hello().str();
    hello.replace(hello.find(bytes("0035002f")), 4, bytes("000a000a"));
    client.put(tls_message::client_hello, packet(hello));
    client.exchange_keys();
    client.finish();
    EXPECT_EQ(client.log, "hello certificate done finished ");
    EXPECT_EQ(client.context.server_hello.suite, tls_suite::rsa_3des);
    EXPECT_EQ(own.heard, "accepted:+:00 ");
    own.ask(100);
    client.put(tls_content::application_data, packet("hello"));
    EXPECT_EQ(own.received, "hello");
}

TEST_F(tls_sockets, clients_must_prove_their_identity_in_each_handshake) {
    const certificate_chain none, stolen{{packet(test_certificate())}};
    for (const certificate_chain& chain : {none, stolen})
        for (const bool first : {true, false}) {
            tls_user own(socket_option::tls_mutual);
            own.begin(tls_role::server);
            manual_client client(own);
            if (!first) {
                client.greet();
                client.certify(stolen);
                client.exchange_keys();
                client.verify();
                client.finish();
                EXPECT_EQ(std::exchange(client.log, {}),
                          "hello certificate request done finished ");
                EXPECT_EQ(std::exchange(own.heard, {}), "accepted:test+test.example:11 ");
                own.ask(100);
            }
            client.greet();
            client.certify(chain);
            client.exchange_keys();
            client.finish();
            EXPECT_EQ(client.log, "hello certificate request done [Handshake failure] ");
            EXPECT_EQ(own.heard, "down:2 ");
        }
}

TEST_F(tls_sockets, a_hello_at_the_wrong_time_changes_nothing) {
    tls_user own;
    own.begin(tls_role::server);
    manual_client client(own);
    client.greet();
    client.put(tls_message::client_hello, packet("what?"));
    client.exchange_keys();
    client.finish();
    // 100: no renegotiation
    EXPECT_EQ(client.log, "hello certificate done [TLS alert 100] finished ");
}

TEST_F(tls_sockets, badly_encrypted_secrets_all_fail_alike) {
    const rsa_public_key key = test_rsa_key().public_key();
    for (const packet& ciphertext :
         {packet(std::string(128, 'x')), rsa_encrypt_packet(packet("short"), key),
          rsa_encrypt_packet(packet("\3\2" + std::string(46, 's')), key)}) {
        tls_user own;
        own.begin(tls_role::server);
        manual_client client(own);
        client.greet();
        client.put(tls_message::client_key_exchange, tls_write_value(ciphertext));
        client.context.derive_keys();
        client.finish();
        EXPECT_EQ(client.log, "hello certificate done [Bad MAC] ");
    }
}

TEST_F(tls_sockets, a_secret_split_over_two_blocks_is_rejected) {
    tls_user own;
    own.begin(tls_role::server);
    manual_client client(own);
    client.greet();
    client.context.secrets.create_pre_master(client.context.client_hello.version);
    const std::string secret(byte_view(client.context.secrets.pre_master()).characters());
    packet halves = rsa_encrypt_packet(packet(secret.substr(0, 24)), test_rsa_key().public_key());
    halves.join(rsa_encrypt_packet(packet(secret.substr(24)), test_rsa_key().public_key()));
    client.put(tls_message::client_key_exchange, tls_write_value(halves));
    client.context.derive_keys();
    client.finish();
    EXPECT_EQ(client.log, "hello certificate done [Bad MAC] ");
}

TEST_F(tls_sockets, clients_may_prove_their_identity_only_once) {
    tls_user own(socket_option::tls_mutual);
    own.begin(tls_role::server);
    manual_client client(own);
    client.greet();
    client.certify({{packet(test_certificate())}});
    client.exchange_keys();
    client.verify();
    client.verify();
    EXPECT_EQ(client.log, "hello certificate request done [Unexpected message] ");
}

TEST_F(tls_sockets, servers_reject_an_unrequested_certificate) {
    tls_user own;
    own.begin(tls_role::server);
    manual_client client(own);
    client.greet();
    client.certify({{packet(test_certificate())}});
    EXPECT_EQ(client.log, "hello certificate done [Unexpected message] ");
}

TEST_F(tls_sockets, an_unreadable_certificate_proves_nothing) {
    tls_user own(socket_option::tls_mutual | socket_option::tls_connect_untrusted);
    own.begin(tls_role::server);
    manual_client client(own);
    client.greet();
    client.certify({{packet(test_certificate())}});
    client.exchange_keys();
    client.verify();
    client.finish();
    EXPECT_EQ(std::exchange(client.log, {}), "hello certificate request done finished ");
    own.ask(100);
    client.greet();
    client.put(tls_message::certificate, packet("what?"));
    client.exchange_keys();
    client.verify(); // signed with the key of the first handshake
    EXPECT_EQ(client.log, "hello certificate request done [Decode error] ");
}

TEST_F(tls_sockets, servers_may_send_their_certificate_only_once) {
    const struct {
        int certificates;
        const char* error;
    } cases[] = {{0, "alert handshake failure"}, {1, ""}, {2, "alert unexpected message"}};
    for (const auto& c : cases) {
        libssl_peer peer(libssl_peer::role::server, {});
        tls_user own;
        own.begin(tls_role::client);
        talk(own, peer, [&](std::string& flight) {
            std::string all;
            for (const std::string& record : records_in(flight))
                for (int i = record[5] == 11 ? c.certificates : 1; i > 0; --i)
                    all += record;
            flight = all;
        });
        EXPECT_EQ(peer.error, c.error);
    }
}

TEST_F(tls_sockets, clients_may_withhold_their_certificate) {
    libssl_peer peer(libssl_peer::role::server, {.asks_for_certificate = true});
    tls_user own(socket_option::tls_no_client_cert);
    own.begin(tls_role::client);
    talk(own, peer);
    EXPECT_EQ(peer.error, "peer did not return a certificate");
}

TEST_F(tls_sockets, alerts_state_the_error) {
    const std::string no_suites =
        bytes("16030100 2d 01000029 0302") + std::string(32, 'r') + bytes("00 0002 0005 0100");
    const struct {
        std::string received;
        const char* sent;
        const char* log;
        const char* logged;
    } cases[] = {
        {record(tls_content::application_data, "hello"), "020a", "down:2 ", "c010a Unexpected"},
        {record(static_cast<tls_content>(24), "x"), "020a", "down:2 ", "c010a Unexpected"},
        {record(tls_content::change_cipher_spec, "\1"), "020a", "down:2 ", "c010a Unexpected"},
        {record(tls_content::alert, "\2"), "0232", "down:2 ", "c0132 Decode error"},
        {record(tls_content::alert, "\2\50"), "", "down:7 ", "c0228 Handshake failure"},
        {record(tls_content::alert, "\1\132"), "", "", "c025a User cancelled"},
        {record(tls_content::alert, {1, 0}), "0100", "down:0 ", ""},
        {record(tls_content::handshake, bytes("01040000")), "0216", "down:2 ", "c0116 Record"},
        {record(tls_content::handshake, bytes("0103ffff")), "", "", ""},
        {record(tls_content::handshake, bytes("01000000")), "0232", "down:2 ", "c0132 Decode"},
        {record(tls_content::handshake, bytes("02000000")), "020a", "down:2 ", "c010a Unexp"},
        {record(tls_content::handshake, bytes("0d000000")), "020a", "down:2 ", "c010a Unexp"},
        {record(tls_content::handshake, bytes("63000000")), "020a", "down:2 ", "c010a Unexp"},
        {no_suites, "0228", "down:2 ", "c0128 Handshake failure"},
        {bytes("8002010301"), "", "down:7 ", ""}, // a truncated message of SSL 2.0
        {bytes("1603010000 1603010000"), "", "", ""},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(hex(c.received));
        store().logged.clear();
        tls_user own;
        own.begin(tls_role::server);
        own.receive(c.received);
        const std::string sent = own.sent();
        EXPECT_EQ(hex(sent.substr(std::min<size_t>(sent.size(), 5))), c.sent);
        EXPECT_EQ(own.heard, c.log);
        EXPECT_EQ(store().logged.substr(0, strlen(c.logged)), c.logged);
        EXPECT_EQ(store().logged.empty(), *c.logged == 0);
    }
    EXPECT_EQ(store().logged, "");
}

TEST_F(tls_sockets, changed_or_missing_bytes_end_the_connection) {
    using enum libssl_peer::role;
    for (const auto side : {client, server})
        for (const bool cut : {false, true}) {
            size_t at = 0, passed = 0;
            do {
                libssl_peer peer(side, {});
                tls_user own;
                own.begin(side == client ? tls_role::server : tls_role::client);
                passed = 0;
                talk(own, peer, [&](std::string& bytes) {
                    const size_t length = bytes.size();
                    if (cut)
                        bytes.resize(std::min(length, std::max(at, passed) - passed));
                    else if (at >= passed && at < passed + length)
                        bytes[at - passed] ^= 1;
                    passed += length;
                });
                // The version in the first record's header is ignored.
                const bool harmless = at >= passed || (!cut && (at == 1 || at == 2));
                EXPECT_EQ(own.heard.find("ed:") != std::string::npos, harmless)
                    << lib_string("%u %u %u: %s", side, cut, at, own.heard);
                if (own.tcp())
                    own.tcp()->close();
                serial_queue_run();
                EXPECT_EQ(own.heard.find("down:") != std::string::npos, !harmless);
            } while (at++ < passed);
            EXPECT_GT(passed, 250u);
        }
}

TEST_F(tls_sockets, accept_the_hello_of_ssl_2) {
    const std::string suites = bytes("010080 00002f 0000ff");
    const struct {
        std::string suites, id, challenge;
        const char* answer;
    } cases[] = {
        {suites, "", std::string(16, 'c'), "hello certificate done finished "},
        {suites, std::string(16, 'i'), std::string(32, 'c'), "hello certificate done finished "},
        {suites, "", std::string(8, 'b') + std::string(32, 'c'),
         "hello certificate done finished "},
        {suites, "", std::string(15, 'c'), "[Illegal parameter] "},
        {suites, std::string(15, 'i'), std::string(16, 'c'), "[Decode error] "},
        {suites.substr(1), "", std::string(16, 'c'), "[Decode error] "},
        {"", "", std::string(16, 'c'), "[Decode error] "},
        {suites, "", std::string(8192, 'c'), "[Decode error] "},
    };
    for (const auto& c : cases) {
        const std::string lengths{0,
                                  static_cast<char>(c.suites.size()),
                                  0,
                                  static_cast<char>(c.id.size()),
                                  static_cast<char>(c.challenge.size() >> 8),
                                  static_cast<char>(c.challenge.size())};
        const std::string hello = bytes("010302") + lengths + c.suites + c.id + c.challenge;
        tls_user own;
        own.begin(tls_role::server);
        manual_client client(own);
        client.context.transcript.add(packet(hello));
        const size_t length = std::min<size_t>(c.challenge.size(), 32);
        std::copy_n(c.challenge.end() - length, length,
                    client.context.client_hello.random.end() - length);
        client.put(std::string{static_cast<char>(0x80 | hello.size() >> 8),
                               static_cast<char>(hello.size())} +
                   hello);
        if (client.log == "hello certificate done ") {
            client.exchange_keys();
            client.finish();
        }
        EXPECT_EQ(client.log, c.answer);
    }
}

TEST_F(tls_sockets, certificates_are_checked_as_the_options_say) {
    constexpr uint32_t unchecked = socket_option::tls_unchecked;
    constexpr uint32_t untrusted = socket_option::tls_connect_untrusted;
    const struct {
        x509_result opinion;
        uint32_t options;
        const char *asked, *log, *error;
    } cases[] = {
        {x509_result::ok, 0, "strict ", "connected:test+test.example:11 ", ""},
        {x509_result::ok, untrusted, "lenient ", "connected:test+test.example:11 ", ""},
        {x509_result::unknown_ca, untrusted, "lenient ", "connected:test+test.example:01 ", ""},
        {x509_result::unknown_ca, unchecked, "", "connected:test+test.example:01 ", ""},
        {x509_result::unknown_ca, 0, "strict ", "down:1 ", "alert unknown ca"},
        {x509_result::certificate_revoked, 0, "strict ", "down:2 ", "alert certificate revoked"},
        {x509_result::certificate_expired, 0, "strict ", "down:2 ", "alert certificate expired"},
        {x509_result::internal_error, 0, "strict ", "down:2 ", "alert internal error"},
        {x509_result{77}, 0, "strict ", "down:2 ", "alert bad certificate"},
    };
    for (const auto& c : cases) {
        forget_sessions();
        store().opinion = c.opinion;
        store().asked.clear();
        libssl_peer peer(libssl_peer::role::server, {});
        tls_user own(c.options);
        own.begin(tls_role::client);
        talk(own, peer);
        EXPECT_EQ(own.heard, c.log);
        EXPECT_EQ(store().asked, c.asked);
        EXPECT_EQ(peer.error, c.error);
    }
}

// A session with an unchecked peer must not be resumed where the peer's identity is required.
TEST_F(tls_sockets, sessions_are_resumed_only_with_the_same_trust) {
    constexpr uint32_t unchecked = socket_option::tls_unchecked;
    const auto connect = [](tls_role role, uint32_t options, SSL_SESSION* session) {
        const auto other =
            role == tls_role::client ? libssl_peer::role::server : libssl_peer::role::client;
        libssl_peer peer(other, {.session = session});
        tls_user own(options | (role == tls_role::server ? +socket_option::tls_mutual : 0));
        own.begin(role);
        talk(own, peer);
        EXPECT_TRUE(peer.connected());
        return std::pair(peer.session(), SSL_session_reused(peer.ssl()));
    };
    for (const tls_role role : {tls_role::client, tls_role::server}) {
        const auto session = connect(role, unchecked, nullptr).first;
        EXPECT_TRUE(connect(role, unchecked, session.get()).second);
        EXPECT_TRUE(connect(role, socket_option::tls_connect_untrusted, session.get()).second);
        EXPECT_FALSE(connect(role, 0, session.get()).second);
    }
}

// No certificate is checked when a session is resumed, so a server could use the session of one
// domain to pose as another.
TEST_F(tls_sockets, sessions_are_resumed_only_with_the_same_certificate) {
    const auto connect = [](const char* domain, SSL_SESSION* session) {
        libssl_peer peer(libssl_peer::role::server, {.session = session});
        tls_user own(0, domain);
        own.begin(tls_role::client);
        talk(own, peer);
        EXPECT_TRUE(peer.connected());
        return std::pair(peer.session(), SSL_session_reused(peer.ssl()));
    };
    const auto session = connect("a.example", nullptr).first;
    EXPECT_FALSE(connect("b.example", session.get()).second);
    EXPECT_FALSE(connect(nullptr, session.get()).second);
    EXPECT_TRUE(connect("a.example", session.get()).second);

    tls_user refused(0, "a.example");
    refused.begin(tls_role::client);
    refused.receive(record(tls_content::alert, "\2\50"));
    EXPECT_FALSE(connect("a.example", session.get()).second); // the server would refuse it again
}

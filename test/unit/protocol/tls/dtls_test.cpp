#include "common/protocol/tls/dtls.h"

#include "common/lib/crypto/digest.h"
#include "common/os/module.h"
#include "test/unit/kernel_answers.h"
#include "test/unit/protocol/tls/libssl_peer.h"

#include <deque>
#include <functional>
#include <gtest/gtest.h>

using namespace tarv_os;
using namespace dtls_option;

namespace {

const ip_addr addr = ip_addr::v4(192, 0, 2, 1);
constexpr uint16_t port = 5004;

// Owns a DTLS engine, and records its callbacks.
struct phone final : dtls_user, certificate_manager {
    explicit phone(const char* name) : engine(*this, 3, name, 1, true) { engine.initialize(this); }

    std::deque<packet> sent;
    std::string log;
    std::string received;
    std::string fingerprint; // fingerprint of our certificate
    uint32_t timer = 0;      // duration of the engine's timer in ticks; 0: not running
    srtp_key local, remote;
    tls_saved_session session;
    std::deque<std::function<void()>> rsa_work;

    certificate_chain certificates{{packet(test_certificate())}};
    std::function<void(packet& ciphertext)> spoil_secret = [](packet&) {};
    std::function<void()> when_connected = [] {};
    dtls engine;

    bool recv(const packet& datagram) { return engine.recv(datagram, addr, port); }
    void work() {
        for (; !rsa_work.empty(); rsa_work.pop_front())
            rsa_work.front()();
    }

    void initialized(context_t, byte_view digest) override { fingerprint = hex(digest); }
    void connected(context_t) override {
        log += "connected ";
        when_connected();
    }
    void connection_closed(context_t, dtls_error error) override {
        EXPECT_EQ(timer, 0u);
        log += lib_string("closed:%u ", error);
    }
    void send(context_t, packet datagram) override {
        EXPECT_LE(datagram.length(), 1240);
        sent.push_back(std::move(datagram));
    }
    void recv_application_data(context_t, packet data) override { received += data.str(); }
    void timer_start(context_t, uint32_t ticks) override { timer = ticks; }
    void timer_stop(context_t) override { timer = 0; }
    void use_srtp_result(context_t, const srtp_key* mine, const srtp_key* theirs) override {
        log += lib_string("srtp:%x ", mine ? mine->suite : 0);
        local = mine ? *mine : srtp_key{};
        remote = theirs ? *theirs : srtp_key{};
    }
    void rsa_encrypt(context_t, packet message, rsa_public_key key) override {
        rsa_work.push_back([=, this] {
            packet ciphertext = rsa_encrypt_packet(message, key);
            spoil_secret(ciphertext);
            engine.rsa_encrypt_result(ciphertext);
        });
    }
    void rsa_decrypt(context_t, packet ciphertext, rsa_private_key key) override {
        rsa_work.push_back(
            [=, this] { engine.rsa_decrypt_result(rsa_decrypt_packet(ciphertext, key)); });
    }
    void rsa_sign(context_t, packet hash, rsa_private_key key) override {
        rsa_work.push_back([=, this] { engine.rsa_sign_result(tarv_os::rsa_sign(hash, key)); });
    }
    void rsa_verify(context_t, packet hash, packet signature, rsa_public_key key) override {
        rsa_work.push_back(
            [=, this] { engine.rsa_verify_result(tarv_os::rsa_verify(hash, signature, key)); });
    }
    tls_saved_session get_session() override { return session; }
    void save_session(const tls_saved_session& s) override {
        log += "saved ";
        session = s;
    }
    std::optional<tls_secret> resume_session(byte_view id) override {
        return std::ranges::equal(session.id, id) ? std::optional(session.master_secret)
                                                  : std::nullopt;
    }

    bool get_certificate_info(const certificate_chain& chain, certificate_info& info) override {
        info.key = test_rsa_key().public_key();
        return chain[0].str() == test_certificate();
    }
    x509_result validate(const certificate_chain&, x509_check) override { return x509_result::ok; }
    certificate_chain get_device_cert() override { return certificates; }
    rsa_private_key get_device_key() override { return test_rsa_key(); }
    certificate_chain get_domain_cert(const char*) override { return {}; }
    rsa_private_key get_domain_key(const char*) override { return {}; }
};

class dtls_engine : public testing::Test {
protected:
    dtls_engine() { modman::start_cmdline("tls_provider SOFT"); }
    ~dtls_engine() override { delete modman::find("SOFT"); }

    kernel_answers kernel;
};

// Exchanges messages until both sides are silent. Flight number `lost` doesn't arrive, and our
// engine retransmits it.
int talk(phone& own, libssl_peer& peer, int lost = -1) {
    int flights = 0;
    for (std::string answer = peer.talk();;) {
        if (!answer.empty())
            own.recv(packet(answer));
        own.work();
        if (own.sent.empty())
            return flights;
        if (flights++ == lost) {
            own.sent.clear();
            own.engine.timeout();
        }
        answer.clear();
        for (; !own.sent.empty(); own.sent.pop_front())
            answer += peer.talk(own.sent.front().str());
    }
}

using deliverer = std::function<void(phone& to, const packet& datagram)>;
// Connects two engines until neither has anything to send or to wait for. `deliver` may change the
// datagrams.
void talk(phone& a, phone& b, const deliverer& deliver = &phone::recv) {
    for (;;) {
        while (!a.sent.empty() || !b.sent.empty()) {
            for (phone* from : {&a, &b}) {
                const auto datagrams = std::exchange(from->sent, {});
                for (const packet& datagram : datagrams)
                    deliver(from == &a ? b : a, datagram);
                a.work();
                b.work();
            }
        }
        phone& next = a.timer && (!b.timer || a.timer <= b.timer) ? a : b;
        if (!next.timer)
            return;
        next.timer = 0;
        next.engine.timeout();
    }
}

void connect(phone& client, phone& server, uint32_t options = 0, byte_view fingerprint = {}) {
    server.engine.connect(tls_role::server, options, {});
    client.engine.connect(tls_role::client, options, fingerprint);
}

std::string fingerprint_of(const std::string& certificate) {
    const auto digest = digest_of<sha256>(certificate);
    return {digest.begin(), digest.end()};
}

// Returns an unencrypted record.
std::string datagram_record(tls_content type, const std::string& body, uint8_t epoch = 0) {
    return static_cast<char>(type) + bytes("feff00") + static_cast<char>(epoch) +
           bytes("000000000000") + static_cast<char>(body.size() >> 8) +
           static_cast<char>(body.size()) + body;
}
std::string message(tls_message type, uint8_t sequence, const packet& body) {
    const std::string length{0, static_cast<char>(body.length() >> 8),
                             static_cast<char>(body.length())};
    return datagram_record(tls_content::handshake, static_cast<char>(type) + length + '\0' +
                                                       static_cast<char>(sequence) +
                                                       bytes("000000") + length + body.str());
}

void expect_same_keys(const phone& own, libssl_peer& peer, bool is_server) {
    std::string keys(60, '\0'); // two keys and two salts, the client's first
    SSL_export_keying_material(peer.ssl(), reinterpret_cast<uint8_t*>(keys.data()), keys.size(),
                               "EXTRACTOR-dtls_srtp", 19, nullptr, 0, 0);
    const std::string by_client = hex(keys.substr(0, 16) + keys.substr(32, 14));
    const std::string by_server = hex(keys.substr(16, 16) + keys.substr(46, 14));
    EXPECT_EQ(hex(own.local.material).substr(0, 60), is_server ? by_server : by_client);
    EXPECT_EQ(hex(own.remote.material).substr(0, 60), is_server ? by_client : by_server);
}

} // namespace

TEST_F(dtls_engine, works_with_libssl) {
    using enum libssl_peer::role;
    const char* both = "SRTP_AES128_CM_SHA1_32:SRTP_AES128_CM_SHA1_80";
    struct {
        libssl_peer::role peer;
        libssl_peer::settings settings;
        uint32_t options;
        const char* log;
    } const cases[] = {
        {client, {}, no_client_certificate, "saved connected "},
        {client,
         {.ciphers = "AES128-SHA", .srtp_profiles = both},
         use_srtp,
         "saved connected srtp:22 "},
        {client, {}, use_srtp | no_cookie | no_client_certificate, "saved connected srtp:0 "},
        {server, {}, 0, "saved connected "},
        {server,
         {.asks_for_certificate = true, .srtp_profiles = "SRTP_AES128_CM_SHA1_32"},
         use_srtp,
         "saved connected srtp:21 "},
    };
    for (const auto& c : cases) {
        int flights = 1;
        for (int lost = -1; lost < flights; ++lost) {
            SCOPED_TRACE(lib_string("case %u, lost %i", &c - cases, lost));
            phone own("test");
            libssl_peer::settings settings = c.settings;
            settings.version = DTLS1_VERSION;
            libssl_peer peer(c.peer, settings);
            const bool is_server = c.peer == client;
            if (lost == 0 && is_server && !(c.options & no_cookie))
                // The server can't retransmit its HelloVerifyRequest, because it keeps no state for
                // it.
                continue;
            const bool sees_certificate = !(c.options & no_client_certificate);
            own.engine.connect(is_server ? tls_role::server : tls_role::client, c.options,
                               sees_certificate ? fingerprint_of(test_certificate()) : "");
            flights = talk(own, peer, lost);
            ASSERT_TRUE(peer.connected()) << peer.error << kernel.debug;
            EXPECT_EQ(own.log, c.log);

            own.engine.send_application_data(packet("from the phone"));
            own.recv(packet(peer.write("from libssl")));
            talk(own, peer);
            EXPECT_EQ(own.received, "from libssl");
            EXPECT_EQ(peer.received, "from the phone");

            if (own.local.suite)
                expect_same_keys(own, peer, is_server);

            if (lost == -1)
                own.engine.close();
            else
                own.recv(packet(peer.close()));
            talk(own, peer);
            EXPECT_TRUE(peer.closed_by_other_side());
            EXPECT_EQ(own.log, std::string(c.log) + "closed:0 ");
        }
    }
}

TEST_F(dtls_engine, resumes_sessions) {
    phone client("client"), server("server");
    connect(client, server, use_srtp);
    talk(client, server);
    EXPECT_EQ(client.log, "saved connected srtp:22 ");
    EXPECT_EQ(server.log, "saved connected srtp:22 ");

    for (const bool known : {true, false}) {
        phone next_client("client"), next_server("server");
        next_client.session = client.session;
        if (known)
            next_server.session = server.session;
        connect(next_client, next_server, use_srtp);
        talk(next_client, next_server);
        const char* log = known ? "connected srtp:22 " : "saved connected srtp:22 ";
        EXPECT_EQ(next_client.log, log);
        EXPECT_EQ(next_server.log, log);
        EXPECT_EQ(next_client.local, next_server.remote);
        EXPECT_EQ(next_client.remote, next_server.local);
        EXPECT_NE(next_client.local, client.local);
    }
}

TEST_F(dtls_engine, a_client_resumes_only_sessions_that_it_has_offered) {
    phone client("client");
    client.engine.connect(tls_role::client, 0, {});
    const tls_server_hello without_id{.version = tls_version::dtls_1_0,
                                      .suite = tls_suite::rsa_aes128};
    client.recv(packet(message(tls_message::server_hello, 0, without_id.write()) +
                       datagram_record(tls_content::change_cipher_spec, "\1") +
                       datagram_record(tls_content::handshake, "anything", 1)));
    EXPECT_EQ(client.log, "closed:3 ");
}

TEST_F(dtls_engine, datagrams_may_be_truncated_duplicated_and_reordered) {
    const packet issuer(std::string(3000, 'i'));
    const deliverer ways[] = {
        [](phone& to, const packet& datagram) {
            for (int size = 0; size <= datagram.length(); ++size)
                to.recv(datagram.copy_head(size));
        },
        [](phone& to, const packet& datagram) {
            packet twice = datagram;
            twice.join(datagram);
            to.recv(twice);
        },
        [held = std::map<phone*, packet>()](phone& to, const packet& datagram) mutable {
            packet& before = held[&to];
            if (before) {
                to.recv(datagram);
                to.recv(std::exchange(before, {}));
            } else {
                before = datagram;
            }
        },
    };
    for (const deliverer& way : ways) {
        phone client("client"), server("server");
        for (phone* side : {&client, &server}) {
            side->certificates.add(issuer);
            side->engine.initialize(side);
        }
        for (const char* log : {"saved connected ", "connected "}) {
            client.log = server.log = {};
            connect(client, server);
            talk(client, server, way);
            EXPECT_EQ(client.log, log);
            EXPECT_EQ(server.log, log);
        }
    }
}

// Each side must connect or give up, and if both connect they must have the same keys.
TEST_F(dtls_engine, one_changed_byte_does_no_harm) {
    for (const bool resumed : {true, false}) {
        int changed = 0, passed = 0, connected = 0;
        do {
            phone client("client"), server("server");
            if (resumed)
                client.session = server.session = {octets("id", 2), {}};
            connect(client, server, use_srtp | no_cookie);
            passed = 0;
            talk(client, server, [&](phone& to, const packet& datagram) {
                std::string bytes = datagram.str();
                if (changed >= passed && changed < passed + datagram.length())
                    bytes[changed - passed] ^= 1;
                passed += datagram.length();
                to.recv(packet(bytes));
            });
            EXPECT_NE(client.log, "") << changed;
            EXPECT_NE(server.log, "") << changed;
            if (client.local.suite && server.local.suite) {
                EXPECT_EQ(client.local, server.remote);
                ++connected;
            }
            ++changed;
        } while (changed < passed);
        EXPECT_GT(connected, 100);
    }
}

TEST_F(dtls_engine, rejected_records) {
    struct {
        size_t at; // offset in the record of a ClientHello
        const char* changed;
        bool taken;
        bool answered = false;
    } const cases[] = {
        {0, "", true, true},       {0, "13", false}, // type
        {1, "fefd", false},                          // version
        {3, "0002", false},                          // epoch
        {3, "0001", true},                           // next epoch: kept for later
        {5, "0001", false},                          // sequence number above 32 bits
        {11, "ffff", false},                         // longer than the datagram
        {13, "00", true},                            // HelloRequest
        {14, "001000", true},                        // longer than 4095 bytes
        {17, "0004", true, false},                   // message 4 before message 0: kept
        {17, "0005", true},                          // message 5 before message 0: dropped
        {19, "001000", true},                        // fragment offset
        {22, "0000ff", true},                        // fragment longer than the record
    };
    phone client("client");
    client.engine.connect(tls_role::client, 0, {});
    const std::string hello = client.sent[0].str();
    for (const auto& c : cases) {
        SCOPED_TRACE(lib_string("%u %s", c.at, c.changed));
        phone server("server");
        EXPECT_FALSE(server.recv(packet(hello))); // an idle engine ignores records
        server.engine.connect(tls_role::server, no_cookie, {});
        const std::string changed = bytes(c.changed);
        std::string datagram = hello;
        datagram.replace(c.at, changed.size(), changed);
        EXPECT_EQ(server.recv(packet(datagram)), c.taken);
        EXPECT_EQ(!server.sent.empty(), c.answered);
    }
    phone server("server");
    server.engine.connect(tls_role::server, no_cookie, {});
    EXPECT_TRUE(server.recv(packet(hello + "what is this?")));
    EXPECT_FALSE(server.engine.recv(packet(hello), addr, port + 1)); // from another port
}

TEST_F(dtls_engine, needs_a_certificate) {
    phone client("client");
    EXPECT_EQ(client.fingerprint, hex(fingerprint_of(test_certificate())));
    client.engine.connect(tls_role::client, 0, {});
    client.certificates = {};
    client.engine.initialize(&client); // closes the association silently
    EXPECT_EQ(client.log, "");
    EXPECT_EQ(client.timer, 0u);
    EXPECT_EQ(client.fingerprint, "");
    EXPECT_TRUE(client.dtls_disabled);
    client.certificates = {{packet(test_certificate())}};
    client.engine.initialize(&client); // stays disabled until the owner enables it
    EXPECT_EQ(client.fingerprint, "");
}

TEST_F(dtls_engine, gives_up_after_repeated_time_outs) {
    phone client("client"), server("server");
    client.engine.connect(tls_role::client, 0, {}, dtls::start::paused);
    server.engine.connect(tls_role::server, 0, {}, dtls::start::paused);
    EXPECT_EQ(client.timer + server.timer, 0u);
    client.engine.unpause();
    server.engine.unpause();
    EXPECT_EQ(server.timer, 250u);
    server.engine.timeout();
    EXPECT_EQ(server.log, "closed:1 ");

    for (const uint32_t ticks : {50, 100, 200, 400, 800}) {
        EXPECT_EQ(client.timer, ticks);
        EXPECT_EQ(client.log, "");
        client.engine.timeout();
    }
    EXPECT_EQ(client.log, "closed:1 ");
    ASSERT_EQ(client.sent.size(), 5u);
    EXPECT_TRUE(client.sent[0].equal(client.sent[4]));
}

TEST_F(dtls_engine, cookies_are_valid_for_one_address_and_port) {
    phone client("client"), server("server");
    server.engine.connect(tls_role::server, 0, {});
    client.engine.connect(tls_role::client, 0, {});
    server.recv(client.sent[0]);
    client.recv(server.sent[0]);
    EXPECT_EQ(server.sent[0].length(), 13 + 12 + 3 + 32);
    server.engine.recv(client.sent[1], addr, port + 1);
    EXPECT_EQ(server.sent[1].length(), 13 + 12 + 3 + 32);
    EXPECT_FALSE(server.sent[1].equal(server.sent[0]));
    server.recv(client.sent[1]);
    EXPECT_GT(server.sent[2].length(), 100);
}

TEST_F(dtls_engine, the_peer_is_verified_by_its_fingerprint) {
    const std::string& certificate = test_certificate();
    const std::string good = fingerprint_of(certificate);
    const auto digest = [&]<class Digest>(Digest) {
        const auto made = digest_of<Digest>(certificate);
        return std::string(made.begin(), made.end());
    };
    const std::map<std::string, bool> cases{
        {digest(md5()), true},           {digest(sha1()), true},
        {digest(sha224()), true},        {good, true},
        {digest(sha384()), true},        {digest(sha512()), true},
        {good.substr(0, 24), false},     {fingerprint_of(good), false},
        {digest(sha512()) + "x", false},
    };
    for (const auto& [fingerprint, matches] : cases) {
        phone client("client"), server("server");
        connect(client, server, use_srtp, fingerprint);
        talk(client, server);
        EXPECT_EQ(client.log, matches ? "saved connected srtp:22 " : "srtp:0 closed:4 ")
            << hex(fingerprint);
        EXPECT_EQ(server.log,
                  matches ? "saved connected srtp:22 " : "saved connected srtp:22 closed:0 ");
    }
}

TEST_F(dtls_engine, badly_encrypted_secrets_all_fail_alike) {
    const std::function<void(packet&)> ways[] = {
        [](packet& ciphertext) { ciphertext = packet(std::string(128, 'x')); },
        [](packet& ciphertext) { // encrypts another well-formed secret
            ciphertext = rsa_encrypt_packet(packet("\xfe\xff" + std::string(46, 's')),
                                            test_rsa_key().public_key());
        },
        [](packet& ciphertext) {
            ciphertext = rsa_encrypt_packet(packet("short"), test_rsa_key().public_key());
        },
    };
    for (const auto& way : ways) {
        phone client("client"), server("server");
        client.spoil_secret = way;
        connect(client, server);
        talk(client, server);
        EXPECT_EQ(client.log, "closed:1 ");
        EXPECT_EQ(server.log, "closed:1 ");
    }
    phone client("client"), server("server");
    client.spoil_secret = [](packet& ciphertext) { ciphertext = {}; };
    connect(client, server);
    talk(client, server);
    EXPECT_EQ(client.log, "closed:3 ");
}

TEST_F(dtls_engine, application_data_is_accepted_only_from_a_verified_peer) {
    phone client("client"), server("server");
    connect(client, server);
    const packet data(datagram_record(tls_content::application_data, "hello"));
    EXPECT_TRUE(client.recv(data));
    talk(client, server);
    client.recv(data);
    client.engine.recv(packet(datagram_record(tls_content::application_data, "hello", 1)), addr,
                       port);
    EXPECT_EQ(client.received, "");
    EXPECT_EQ(client.log, "saved connected ");
}

TEST_F(dtls_engine, the_owner_may_close_before_everything_is_read) {
    phone client("client"), server("server");
    client.when_connected = [&] { client.engine.close(); };
    connect(client, server, use_srtp);
    talk(client, server, [](phone& to, const packet& datagram) {
        packet twice = datagram;
        twice.join(datagram);
        to.recv(twice);
    });
    EXPECT_EQ(client.log, "saved connected srtp:0 closed:0 ");
    EXPECT_EQ(server.log, "saved connected srtp:22 closed:0 ");
}

TEST_F(dtls_engine, negotiates_srtp) {
    struct {
        const char* extension;
        const char* answer;    // a server's answer to this offer; empty: none
        bool accepted = false; // a client accepts this extension as an answer
    } const cases[] = {
        {"0002 0001 00", "0002000100", true},
        {"0002 0002 00", "0002000200", true},
        {"0002 0001 02 abcd", "0002000100", true},
        {"0004 0002 0001 00", "0002000100"},
        {"0002 0001", "0002000100"},
        {"0002 0001 02 ab", ""},
        {"0002 0001 03 abcdef", ""},
        {"0002 0003 00", ""},
        {"0008 0001 00", ""},
        {"0000 00", ""},
        {"", ""},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.extension);
        const tls_extensions extensions{{tls_extension::use_srtp, packet(bytes(c.extension))}};
        tls_context other(tls_transport::datagram);
        other.server_hello.suite = tls_suite::rsa_aes128;
        other.client_hello.extensions = other.server_hello.extensions = extensions;

        phone server("server");
        server.engine.connect(tls_role::server, use_srtp | no_cookie, {});
        server.recv(packet(message(tls_message::client_hello, 0, other.write_client_hello())));
        const std::string answer = hex(server.sent.at(0).str());
        const size_t at = answer.find("0009000e0005");
        EXPECT_EQ(at == answer.npos ? "" : answer.substr(at + 12, 10), c.answer);

        phone client("client");
        client.engine.connect(tls_role::client, use_srtp, {});
        client.recv(packet(
            message(tls_message::server_hello, 0, other.write_server_hello()) +
            message(tls_message::certificate, 1, other.write_certificate(client.certificates)) +
            message(tls_message::server_hello_done, 2, {})));
        EXPECT_EQ(client.log, c.accepted ? "" : "srtp:0 closed:5 ");
        EXPECT_EQ(client.rsa_work.size(), c.accepted ? 1u : 0u);
    }
}

TEST(dtls_buffer, fragments_may_arrive_in_any_order) {
    const std::string whole = "0123456789";
    std::vector<std::pair<int, int>> pieces{{0, 3}, {2, 4}, {5, 3}, {6, 1}, {8, 2}};
    do {
        dtls_buffer buffer;
        for (const auto& [offset, length] : pieces) {
            buffer.put_fragment(11, 10, static_cast<uint32_t>(offset),
                                packet(whole.substr(offset, length)));
            buffer.put_fragment(11, 9, 0, packet("another"));
        }
        uint8_t type = 0;
        EXPECT_EQ(buffer.get_message(type).str(), whole);
        EXPECT_EQ(type, 11);
        EXPECT_FALSE(buffer.get_message(type));
    } while (std::ranges::next_permutation(pieces).found);
}

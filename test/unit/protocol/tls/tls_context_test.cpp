#include "common/protocol/tls/tls_context.h"
#include "test/unit/kernel_answers.h"
#include "test/unit/protocol/tls/rsa_key.h"

#include <gtest/gtest.h>

using namespace tarv_os;

namespace {

// A client and a server that exchange messages.
struct handshake {
    explicit handshake(tls_transport over = tls_transport::stream)
        : client(over, tls_role::client), server(over, tls_role::server) {}

    void hash(const packet& message) {
        client.transcript.add(message);
        server.transcript.add(message);
    }
    void run() {
        for (tls_context* side : {&client, &server})
            side->transcript.restart();
        client.client_hello.extensions.clear();
        client.renegotiation.add_to(client.client_hello);
        const packet hello = client.write_client_hello();
        EXPECT_EQ(server.read_client_hello(hello), tls_alert::none);
        hash(hello);
        server.server_hello.extensions.clear();
        EXPECT_TRUE(server.renegotiation.accept_client(server.client_hello,
                                                       server.server_hello.extensions));
        const packet answer = server.write_server_hello();
        EXPECT_TRUE(client.read_server_hello(answer));
        hash(answer);
        EXPECT_TRUE(client.renegotiation.accept_server(client.server_hello.extensions));
        EXPECT_TRUE(client.renegotiation.peer_is_secure() && server.renegotiation.peer_is_secure());

        client.peer.key = key.public_key();
        const packet secret = client.write_client_key_exchange();
        EXPECT_TRUE(server.read_client_key_exchange(secret, key));
        hash(secret);
        EXPECT_TRUE(client.derive_keys() && server.derive_keys());
        finish(client, server);
        finish(server, client);
    }
    void finish(tls_context& from, tls_context& to) {
        const tls_handshake_hash before = to.transcript.hash();
        const packet finished = from.write_finished();
        std::string changed = finished.str();
        changed[11] ^= 1;
        for (const packet& wrong :
             {packet(changed), packet(finished.str() + "x"), finished.copy_head(11)})
            EXPECT_FALSE(to.read_finished(wrong, before));
        EXPECT_TRUE(to.read_finished(finished, before));
        hash(finished);
    }

    kernel_answers kernel;
    const rsa_private_key key = test_rsa_key();
    tls_context client, server;
};

// A TLS or DTLS ClientHello: version, suites, and the part after the compression methods.
packet client_hello(const char* version, const char* suites, const char* behind = "",
                    const char* cookie = "") {
    const std::string list = bytes(suites);
    const char length = static_cast<char>(list.size());
    return packet(bytes(version) + std::string(32, 'r') + bytes("02 4142") + bytes(cookie) + '\0' +
                  length + list + bytes("0100") + bytes(behind));
}

} // namespace

TEST(tls_context, pseudo_random_function) {
    std::array<uint8_t, 32> out;
    tls_prf(bytes("0102030405"), "label", "seed", out);
    EXPECT_EQ(hex(out), "3f3064bbbf4ed9aa52f11cc12dbd3f5b0d3086b3391c3858ea1df6c559209ad6");
}

TEST(tls_context, both_sides_agree_and_renegotiate) {
    for (const auto over : {tls_transport::stream, tls_transport::datagram}) {
        handshake h(over);
        h.run();
        EXPECT_EQ(h.client.server_hello.suite, tls_suite::rsa_aes256);
        EXPECT_EQ(h.client.version(),
                  over == tls_transport::datagram ? tls_version::dtls_1_0 : tls_version::tls_1_1);
        EXPECT_EQ(h.client.secrets.master(), h.server.secrets.master());
        EXPECT_EQ(h.client.server_hello.session_id, h.server.session_id());
        std::array<uint8_t, 60> a, b;
        h.client.secrets.export_keying_material("EXTRACTOR-dtls_srtp", h.client.randoms(), a);
        h.server.secrets.export_keying_material("EXTRACTOR-dtls_srtp", h.server.randoms(), b);
        EXPECT_EQ(a, b);
        const tls_secret first = h.client.secrets.master();
        h.run();
        EXPECT_NE(h.client.secrets.master(), first);
    }
}

TEST(tls_context, renegotiations_of_another_connection_fail) {
    handshake h;
    h.run();
    tls_extensions answer;
    const tls_client_hello first{.renegotiation_suite = true};
    EXPECT_FALSE(h.server.renegotiation.accept_client(first, answer));
    EXPECT_FALSE(h.server.renegotiation.accept_client({}, answer));
    EXPECT_FALSE(h.client.renegotiation.accept_server({}));
    EXPECT_FALSE(h.client.renegotiation.accept_server(
        {{tls_extension::renegotiation_info, packet(std::string(1, '\0'))}}));

    tls_renegotiation legacy;
    legacy.finished(tls_role::client, {});
    EXPECT_TRUE(legacy.accept_client({}, answer));
    EXPECT_FALSE(legacy.peer_is_secure());
    EXPECT_TRUE(answer.empty());
}

TEST(tls_context, client_hellos) {
    using enum tls_alert;
    struct {
        packet hello;
        tls_alert alert;
        uint16_t version = 0;
        uint16_t suite = 0;
    } const cases[] = {
        {client_hello("0303", "000a 0035"), none, tls_version::tls_1_1, tls_suite::rsa_aes256},
        {client_hello("0301", "002f"), none, tls_version::tls_1_0, tls_suite::rsa_aes128},
        {client_hello("0300", "002f"), protocol_version},
        {client_hello("0302", "0005 00ff"), handshake_failure},
        {client_hello("0302", "002f", "0000"), none, tls_version::tls_1_1, tls_suite::rsa_aes128},
        {client_hello("0302", "002f", "0004 00170000"), none, tls_version::tls_1_1,
         tls_suite::rsa_aes128},
        {client_hello("0302", "002f", "0005 00170000"), decode_error},
        {client_hello("0302", "002f", "0005 0017000200"), decode_error},
    };
    for (const auto& c : cases) {
        tls_context server(tls_transport::stream);
        EXPECT_EQ(server.read_client_hello(c.hello), c.alert) << hex(c.hello.str());
        EXPECT_EQ(server.has_agreed(), c.alert == none);
        if (c.alert != none)
            continue;
        EXPECT_EQ(server.version(), c.version);
        EXPECT_EQ(server.server_hello.suite, c.suite);
        EXPECT_EQ(hex(server.client_hello.session_id), "4142");
        for (int size = 0; size < client_hello("0303", "000a 0035").length() - 2; ++size)
            EXPECT_NE(server.read_client_hello(c.hello.copy_head(size)), none);
    }
    for (const char* version : {"fefd", "0100"}) {
        tls_context server(tls_transport::datagram);
        EXPECT_EQ(server.read_client_hello(client_hello(version, "002f", "", "00")),
                  protocol_version);
    }
}

TEST(tls_context, truncated_server_hellos_and_certificates_are_rejected) {
    handshake h;
    h.server.server_hello.suite = tls_suite::rsa_aes128;
    h.server.server_hello.extensions = {{tls_extension::use_srtp, packet("12345")}};
    const packet hello = h.server.write_server_hello();
    const int without_extensions = 2 + 32 + 1 + 24 + 3;
    for (int size = 0; size <= hello.length(); ++size) {
        const bool whole = size == hello.length() ||
                           (size >= without_extensions && size <= without_extensions + 2);
        EXPECT_EQ(h.client.read_server_hello(hello.copy_head(size)), whole) << size;
    }
    EXPECT_EQ(tls_extension_find(h.client.server_hello.extensions, tls_extension::use_srtp)->str(),
              "12345");

    certificate_chain chain;
    chain.add(packet("mine"));
    chain.add(packet("issuer's"));
    const packet certificates = tls_context::write_certificate(chain);
    EXPECT_EQ(hex(certificates.str()).substr(0, 20), "0000120000046d696e65");
    for (int size = 0; size < certificates.length(); ++size)
        EXPECT_FALSE(h.client.read_certificate(certificates.copy_head(size)));
    EXPECT_TRUE(h.client.read_certificate(certificates));
    ASSERT_EQ(h.client.peer_certificates.size(), 2u);
    EXPECT_EQ(h.client.peer_certificates[1].str(), "issuer's");
    EXPECT_TRUE(h.client.read_certificate(tls_context::write_certificate({})));
    EXPECT_TRUE(h.client.peer_certificates.empty());
}

TEST(tls_context, servers_must_choose_supported_values) {
    const struct {
        uint16_t version, suite;
        bool good;
    } cases[] = {
        {tls_version::tls_1_1, tls_suite::rsa_aes128, true},
        {tls_version::ssl_3_0, tls_suite::rsa_aes128, false},
        {tls_version::tls_1_1 + 1, tls_suite::rsa_aes128, false},
        {tls_version::dtls_1_0, tls_suite::rsa_aes128, false},
        {tls_version::tls_1_1, tls_suite::null, false},
        {tls_version::tls_1_1, 5, false},
    };
    for (const auto& c : cases) {
        const tls_server_hello hello{.version = c.version, .suite = c.suite};
        tls_context client(tls_transport::stream, tls_role::client);
        EXPECT_EQ(client.read_server_hello(hello.write()), c.good) << c.version << ' ' << c.suite;
        EXPECT_EQ(client.has_agreed(), c.good);
    }
}

TEST(tls_context, the_second_hello_of_dtls_differs_only_in_the_cookie) {
    kernel_answers kernel;
    tls_context client(tls_transport::datagram);
    const std::string first = client.write_client_hello().str();
    const packet request =
        tls_write_hello_verify_request(tls_version::dtls_1_0, packet(std::string(32, 'c')));
    for (int size = 0; size < request.length(); ++size)
        EXPECT_FALSE(client.read_hello_verify_request(request.copy_head(size)));
    EXPECT_TRUE(client.read_hello_verify_request(request));
    std::string second = first;
    second.replace(35, 1, std::string(1, 32) + std::string(32, 'c'));
    EXPECT_EQ(client.write_client_hello().str(), second);
}

TEST(tls_context, badly_encrypted_secrets_show_only_at_the_end) {
    handshake h;
    const auto secret_of = [&](const packet& ciphertext) {
        EXPECT_TRUE(h.server.read_client_key_exchange(tls_write_value(ciphertext), h.key));
        return h.server.secrets.pre_master();
    };
    h.server.server_hello.version = tls_version::tls_1_1;
    h.server.client_hello.version = 0x303;
    const rsa_public_key half = h.key.public_key();
    const packet good = rsa_encrypt_packet(packet("\x03\x03" + std::string(46, 's')), half);
    EXPECT_EQ(hex(secret_of(good)), "0303" + hex(std::string(46, 's')));

    const packet bad[] = {rsa_encrypt_packet(packet("\x03\x02" + std::string(46, 's')), half),
                          rsa_encrypt_packet(packet("\x03\x03" + std::string(45, 's')), half),
                          packet(std::string(128, 'x')), packet("short")};
    std::set<tls_secret> secrets;
    for (const packet& ciphertext : bad) {
        secrets.insert(secret_of(ciphertext));
        EXPECT_EQ(secret_of(ciphertext), secret_of(ciphertext));
    }
    EXPECT_EQ(secrets.size(), std::size(bad));

    EXPECT_FALSE(h.server.read_client_key_exchange(good, h.key)); // the length field is missing
    EXPECT_FALSE(h.server.read_client_key_exchange(tls_write_value(good), {}));
}

TEST(tls_context, client_certificates_are_verified) {
    handshake h;
    h.hash(packet("all messages so far"));
    const packet verify = h.client.write_certificate_verify(h.key);
    const tls_handshake_hash before = h.server.transcript.hash();
    EXPECT_FALSE(h.server.read_certificate_verify(verify, before)); // the peer's key is unknown
    h.server.peer.key = h.key.public_key();
    EXPECT_TRUE(h.server.read_certificate_verify(verify, before));
    EXPECT_FALSE(h.server.read_certificate_verify(verify.copy_head(100), before));
    EXPECT_FALSE(h.server.read_certificate_verify(verify, {}));
}

TEST(tls_context, alerts) {
    struct {
        tls_alert alert;
        const char* body;
        const char* text;
    } const cases[] = {
        {tls_alert::close_notify, "0100", "Close notify"},
        {tls_alert::no_renegotiation, "0164", "TLS alert 100"},
        {tls_alert::unknown_ca, "0230", "Unknown CA"},
    };
    for (const auto& c : cases) {
        const packet body = tls_write_alert(c.alert);
        EXPECT_EQ(hex(body.str()), c.body);
        EXPECT_EQ(tls_alert_text(c.alert), c.text);
        tls_alert read{};
        tls_alert_severity level{};
        EXPECT_TRUE(tls_read_alert(body, read, level));
        EXPECT_EQ(read, c.alert);
        EXPECT_FALSE(tls_read_alert(body.copy_head(1), read, level));
    }
}

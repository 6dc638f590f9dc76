#include "common/protocol/tls/tls_socket.h"

#include "common/os/log_events.h"
#include "common/protocol/tls/tls_socket_provider.h"
#include "test/unit/kernel_answers.h"
#include "test/unit/libssl_peer.h"

#include <functional>
#include <gtest/gtest.h>

using namespace tarv_os;

namespace {

const ip_addr own_addr = ip_addr::v4(10, 0, 0, 1);
const ip_addr peer_addr = ip_addr::v4(10, 0, 0, 9);

// A TCP connection whose other end is the test.
struct tcp_socket final : socket {
    using socket::socket;

    const std::shared_ptr<std::string> sent = std::make_shared<std::string>(); // and not taken yet
    int asked = 0; // bytes that the code under test waits for

    void receive(std::string_view bytes) {
        arrived += bytes;
        deliver();
    }
    void close() {
        closed = true;
        deliver();
    }

private:
    void serial_event(serial*, event& e) override {
        if (e.is<socket_event_connect>() || e.is<socket_event_accept>()) {
            auto* accept = e.as<socket_event_accept>();
            auto& up = accept ? dynamic_cast<tcp_socket&>(*accept->socket) : *this;
            up.local_addr = own_addr;
            up.remote_addr = peer_addr;
            up.local_port = accept ? 443 : next_port++;
            up.remote_port = accept ? next_port++ : 443;
            up.send_bound(accept ? event(socket_event_accept_complete{})
                                 : event(socket_event_connect_complete{}));
        } else if (auto* send = e.as<socket_event_send>()) {
            *sent += send->data.str();
            send_bound(socket_event_send_result{});
        } else if (auto* recv = e.as<socket_event_recv>()) {
            EXPECT_EQ(asked, 0) << "asked twice";
            asked = recv->count;
            deliver();
        } else if (e.is<socket_event_shutdown>()) {
            send_bound(socket_event_shutdown{.error = 7});
        }
    }
    void deliver() {
        if (!asked || (arrived.size() < static_cast<size_t>(asked) && !closed))
            return;
        const packet data(arrived.substr(0, asked));
        arrived.erase(0, data.length());
        const bool all = data.length() == std::exchange(asked, 0);
        send_bound(socket_event_recv_result{data, all ? socket_event_recv_result::ok
                                                      : socket_event_recv_result::closed});
    }

    std::string arrived;
    bool closed = false;
    static inline uint16_t next_port = 50000;
};

struct tcp_stack final : socket_provider, module_entity {
    explicit tcp_stack(arguments args) : socket_provider("NET"), module_entity(args[0]) {}
    serial* get_serial() override { return this; }
    socket* create_socket(socket_type, uint32_t options, serial& user, context_t context,
                          const char* name, bool) override {
        newest = new tcp_socket(name);
        newest->options = options;
        newest->bind(user, context);
        return newest;
    }
    void serial_event(serial*, event& e) override {
        if (auto* close = e.as<serial_event_close>())
            delete close->closing;
    }
    tcp_socket* newest = nullptr;
};
module_of<tcp_stack> tcp_stack_kind("test_tcp_stack");

// Knows one certificate, that of both sides.
struct certificates final : serial, module_entity, certificate_manager {
    explicit certificates(arguments args) : serial("CERTS"), module_entity(args[0]) {}
    serial* get_serial() override { return this; }
    void* get_interface(interface_id id) override {
        return id == certificate_manager::id ? static_cast<certificate_manager*>(this) : nullptr;
    }
    void serial_event(serial*, event& e) override {
        subscriber = e.as<certificate_event_subscribe>()->subscriber;
    }

    bool get_certificate_info(const certificate_chain& chain, certificate_info& info) override {
        info = {"test", packet("test.example"), packet("4444"), test_rsa_key().public_key()};
        return chain[0].str() == test_certificate();
    }
    x509_result validate(const certificate_chain&, x509_check check) override {
        asked += check == x509_check::strict ? "strict " : "lenient ";
        return opinion;
    }
    certificate_chain get_device_cert() override { return {{packet(test_certificate())}}; }
    rsa_private_key get_device_key() override { return test_rsa_key(); }
    certificate_chain get_domain_cert(const char* domain) override {
        asked += domain;
        return get_device_cert();
    }
    rsa_private_key get_domain_key(const char*) override { return test_rsa_key(); }

    serial* subscriber = nullptr;
    x509_result opinion = x509_result::ok;
    std::string asked;
};
module_of<certificates> certificates_kind("test_certificates");

struct certificates_changed {
    static constexpr event_type type{0x2b01};
};

// Uses one TLS socket and notes what it hears.
struct tls_user final : serial {
    explicit tls_user(uint32_t options = 0, const char* cert_name = nullptr) : serial("USER") {
        auto& provider = *modman::find_interface<socket_provider>("TLS");
        used = provider.create_socket(socket_type::stream, options, *this, 0, "SIP", false);
        tcp_ = dynamic_cast<tcp_stack*>(modman::find("NET"))->newest;
        sent_ = tcp()->sent;
        this->cert_name = cert_name;
    }
    ~tls_user() override {
        if (!used)
            return;
        send(*used, socket_event_shutdown{});
        serial_queue_run();
        send(*modman::find_serial("TLS"), serial_event_close{.closing = used});
        serial_queue_run();
    }

    template <class E>
    void tell(E e) {
        send(*used, std::move(e));
        serial_queue_run();
    }
    void begin(tls_role role) {
        if (role == tls_role::client)
            return tell(socket_event_connect{peer_addr, 443, cert_name});
        tls_user listener;
        listener.tell(socket_event_accept{used, cert_name});
    }
    void ask(int count, uint32_t options = socket_event_recv::partial) {
        tell(socket_event_recv{count, options});
    }

    tcp_socket* tcp() const { return dynamic_cast<tcp_socket*>(tcp_.get()); } // null once closed
    std::string sent() { return std::exchange(*sent_, {}); }
    void receive(std::string_view bytes) {
        if (tcp())
            tcp()->receive(bytes);
        serial_queue_run();
    }

    socket* used = nullptr;
    text cert_name;
    std::string heard;
    std::string received;
    bool reads_on = true;

private:
    serial_ref tcp_;
    std::shared_ptr<std::string> sent_;
    void serial_event(serial*, event& e) override {
        if (auto* up = e.as<socket_event_connect_complete>())
            heard += lib_string("connected:%s+%s:%u%u ", up->remote_cert_name.c_str(),
                                up->dns_names.str(), up->trusted, up->secure);
        else if (auto* up = e.as<socket_event_accept_complete>())
            heard += lib_string("accepted:%s+%s:%u%u ", up->remote_cert_name.c_str(),
                                up->dns_names.str(), up->trusted, up->secure);
        else if (auto* down = e.as<socket_event_shutdown>())
            heard += lib_string("down:%u ", down->error);
        else if (e.is<socket_event_send_result>())
            heard += "sent ";
        else if (auto* data = e.as<socket_event_recv_result>()) {
            received += data->data.str();
            if (data->result == socket_event_recv_result::closed)
                heard += "closed ";
            else if (reads_on)
                send(*used, socket_event_recv{10000, socket_event_recv::partial});
        }
    }
};

class tls_sockets : public testing::Test {
protected:
    tls_sockets() {
        kernel.moments = "<_TLS_SOCKET/>";
        for (const char* line : {"tls_provider SOFT", "test_tcp_stack NET",
                                 "test_certificates CERTS", "tls TLS 0 NET CERTS"})
            modman::start_cmdline(line);
        serial_queue_run();
    }
    ~tls_sockets() override {
        for (const char* name : {"TLS", "CERTS", "NET", "SOFT"})
            delete modman::find(name);
    }
    static certificates& store() { return dynamic_cast<certificates&>(*modman::find("CERTS")); }
    static void forget_sessions() {
        store().send(*store().subscriber, certificates_changed{});
        serial_queue_run();
    }

    kernel_answers kernel;
};

// Until neither has anything to say. What comes from the peer may be changed on its way.
void talk(
    tls_user& own, libssl_peer& peer,
    const std::function<void(std::string&)>& change = [](auto&) {}) {
    std::string to_peer, to_own;
    do {
        to_own = peer.talk(to_peer);
        change(to_own);
        own.receive(to_own);
        to_peer = own.sent();
    } while (!to_own.empty() || !to_peer.empty());
}

// An unprotected record
std::string record(tls_content type, const std::string& body, char minor_version = 1) {
    return std::string{static_cast<char>(type), 3, minor_version,
                       static_cast<char>(body.size() >> 8), static_cast<char>(body.size())} +
           body;
}

// A client that takes each step by itself, also the wrong ones.
struct manual_client {
    explicit manual_client(tls_user& server) : server(server) {
        context.role = tls_role::client;
        context.peer.key = test_rsa_key().public_key();
    }

    void put(tls_content type, packet body) {
        packet sent(record(type, body.str(), static_cast<char>(context.version)));
        if (write)
            write->protect_record(sent);
        server.receive(sent.str());
        std::string all = server.sent();
        for (size_t length; !all.empty(); all.erase(0, length)) {
            length = 5 + static_cast<uint8_t>(all[3]) * 256u + static_cast<uint8_t>(all[4]);
            packet answer(all.substr(0, length));
            EXPECT_TRUE(!read || read->unprotect_record(answer));
            answer.drop_head(5);
            take(static_cast<tls_content>(all[0]), std::move(answer));
        }
    }
    void put(tls_message type, packet body) {
        const uint8_t header[] = {static_cast<uint8_t>(type), 0,
                                  static_cast<uint8_t>(body.length() >> 8),
                                  static_cast<uint8_t>(body.length())};
        body.put_head(header, sizeof header);
        context.hash_handshake_message(body);
        put(tls_content::handshake, body);
    }

    packet hello() {
        context.reset_handshake_hash();
        context.client_hello_extensions.clear();
        context.add_client_renegotiation_info();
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

    std::string heard; // message types, "alert:" and its number, application data
    tls_context context{tls_context::transport::stream};

private:
    void take(tls_content type, packet body) {
        if (type == tls_content::handshake)
            take_message(std::move(body));
        else if (type == tls_content::change_cipher_spec)
            read = context.create_session(tls_direction::read);
        else if (type == tls_content::alert)
            heard += lib_string("alert:%u ", body.str()[1]);
        else
            heard += body.str();
    }
    void take_message(packet message) {
        uint8_t type;
        message.look_head(&type, 1);
        const bool hello = type == static_cast<uint8_t>(tls_message::server_hello);
        const bool finished = type == static_cast<uint8_t>(tls_message::finished);
        context.compute_verify_data("server finished");
        context.hash_handshake_message(message);
        message.drop_head(4);
        EXPECT_TRUE(!hello || context.read_server_hello(message));
        EXPECT_TRUE(!finished || context.read_finished(message));
        heard += lib_string("%u ", type);
    }

    tls_user& server;
    std::unique_ptr<tls_session> read, write; // null: no protection
};

} // namespace

TEST_F(tls_sockets, speak_with_libssl) {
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
                    openssl_ptr<SSL_SESSION, SSL_SESSION_free> session;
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

                        session.reset(SSL_SESSION_dup(SSL_get_session(peer.ssl())));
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
            openssl_ptr<SSL_SESSION, SSL_SESSION_free> session;
            libssl_peer::settings settings{.asks_for_certificate = side == server};
            for (int i = 0; i <= resumed; ++i) {
                libssl_peer peer(side, settings);
                SSL_set_options(peer.ssl(), SSL_OP_ALLOW_CLIENT_RENEGOTIATION);
                tls_user own;
                own.begin(side == client ? tls_role::server : tls_role::client);
                talk(own, peer);
                EXPECT_EQ(SSL_session_reused(peer.ssl()), i);
                const std::string heard = own.heard;
                session.reset(SSL_SESSION_dup(SSL_get_session(peer.ssl())));
                settings.session = session.get();

                own.ask(100);
                SSL_renegotiate(peer.ssl());
                SSL_do_handshake(peer.ssl());
                talk(own, peer);
                EXPECT_FALSE(SSL_renegotiate_pending(peer.ssl()));
                EXPECT_TRUE(peer.connected()) << peer.error;
                EXPECT_EQ(own.heard, heard); // only the first handshake is told
                own.tell(socket_event_send{packet("from here")});
                own.receive(peer.write("from there"));
                talk(own, peer);
                EXPECT_EQ(own.received + peer.received, "from therefrom here");
                own.tell(socket_event_shutdown{});
                talk(own, peer);
            }
        }
}

TEST_F(tls_sockets, clients_may_have_only_triple_des) {
    tls_user own;
    own.begin(tls_role::server);
    manual_client client(own);
    std::string hello = client.hello().str();
    hello.replace(hello.find(bytes("0035002f")), 4, bytes("000a000a"));
    client.put(tls_message::client_hello, packet(hello));
    client.exchange_keys();
    client.finish();
    EXPECT_EQ(client.heard, "2 11 14 20 ");
    EXPECT_EQ(client.context.suite, tls_suite::rsa_3des);
    EXPECT_EQ(own.heard, "accepted:+:00 ");
    own.ask(100);
    client.put(tls_content::application_data, packet("hello"));
    EXPECT_EQ(own.received, "hello");
}

TEST_F(tls_sockets, clients_prove_who_they_are_in_each_handshake) {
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
                EXPECT_EQ(std::exchange(client.heard, {}), "2 11 13 14 20 ");
                EXPECT_EQ(std::exchange(own.heard, {}), "accepted:test+test.example:11 ");
                own.ask(100);
            }
            client.greet();
            client.certify(chain);
            client.exchange_keys();
            client.finish();
            EXPECT_EQ(client.heard, "2 11 13 14 alert:40 ");
            EXPECT_EQ(own.heard, "down:2 ");
        }
}

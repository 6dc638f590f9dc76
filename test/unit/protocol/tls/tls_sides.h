// TLS sockets of the module "tls", their users, and the layer below them, for tests.
#pragma once

#include "common/os/log_events.h"
#include "common/protocol/tls/tls_socket_provider.h"
#include "test/unit/kernel_answers.h"
#include "test/unit/protocol/tls/libssl_peer.h"

#include <functional>

namespace tarv_os::tls_test {

inline const ip_addr own_addr = ip_addr::v4(10, 0, 0, 1);
inline const ip_addr peer_addr = ip_addr::v4(10, 0, 0, 9);

// A TCP connection whose other end is the test.
struct tcp_socket final : socket {
    using socket::socket;

    // Data that the test hasn't taken yet.
    const std::shared_ptr<std::string> sent = std::make_shared<std::string>();
    int asked = 0;        // bytes that the code under test waits for
    bool has_room = true; // TCP accepts more data

    void receive(std::string_view bytes) {
        arrived += bytes;
        deliver();
    }
    void close() {
        closed = true;
        deliver();
    }
    void reset() { send_bound(socket_event_shutdown{.error = 7}); }

private:
    void serial_event(serial*, event& e) override {
        if (e.is<socket_event_connect, socket_event_accept>()) {
            auto* accept = e.as<socket_event_accept>();
            auto& up =
                accept && accept->socket ? dynamic_cast<tcp_socket&>(*accept->socket) : *this;
            up.local_addr = own_addr;
            up.remote_addr = peer_addr;
            up.local_port = accept ? 443 : next_port++;
            up.remote_port = accept ? next_port++ : 443;
            up.send_bound(accept ? event(socket_event_accept_complete{})
                                 : event(socket_event_connect_complete{}));
        } else if (auto* send = e.as<socket_event_send>()) {
            *sent += send->data.str();
            if (has_room)
                send_bound(socket_event_send_result{});
        } else if (auto* recv = e.as<socket_event_recv>()) {
            EXPECT_EQ(asked, 0) << "asked twice";
            asked = recv->count;
            deliver();
        } else if (auto* bind = e.as<socket_event_bind>()) {
            local_port = bind->port;
            send_bound(socket_event_bind_result{.local_port = local_port});
        } else if (e.is<socket_event_listen_cancel>()) {
            send_bound(socket_event_listen_cancel_complete{});
        } else if (auto* down = e.as<socket_event_shutdown>()) {
            if (has_room || down->abort)
                reset();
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
inline module_of<tcp_stack> tcp_stack_kind("test_tcp_stack");

// Provides the certificate that both sides use, and receives logged errors.
struct certificates final : serial, module_entity, certificate_manager {
    explicit certificates(arguments args) : serial("CERTS"), module_entity(args[0]) {}
    serial* get_serial() override { return this; }
    void* get_interface(interface_id id) override {
        return id == certificate_manager::id ? static_cast<certificate_manager*>(this) : nullptr;
    }
    void serial_event(serial*, event& e) override {
        if (auto* subscribe = e.as<certificate_event_subscribe>())
            subscriber = subscribe->subscriber;
        if (auto* error = e.as<log_event_error>())
            logged += lib_string("%x %s %s\n", error->code, error->message, error->details.str());
    }

    bool get_certificate_info(const certificate_chain& chain, certificate_info& info) override {
        info = {"test", packet("test.example"), packet("4444"), peer_key};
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
    rsa_public_key peer_key = test_rsa_key().public_key();
    std::string asked;
    std::string logged;
};
inline module_of<certificates> certificates_kind("test_certificates");

struct certificates_changed {
    static constexpr event_type type{0x2b01};
};

// Uses one TLS socket, and records its events.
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
        else if (e.is<socket_event_listen_cancel_complete>())
            heard += "cancelled ";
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
                                 "test_certificates CERTS", "tls TLS 0 NET CERTS CERTS /log /pcap"})
            modman::start_cmdline(line);
        serial_queue_run();
    }
    ~tls_sockets() override {
        for (const char* name : {"TLS", "CERTS", "NET", "SOFT"})
            delete modman::find(name);
        for (const char* name : {"tls_socket", "tls_context", "tls_record_layer"})
            EXPECT_TRUE(mem_client_count_is(name, 0)) << name;
    }
    static certificates& store() { return dynamic_cast<certificates&>(*modman::find("CERTS")); }
    static void forget_sessions() {
        store().send(*store().subscriber, certificates_changed{});
        serial_queue_run();
    }

    kernel_answers kernel;
};

// Exchanges data until both sides are silent. `change` may modify the peer's data on its way.
inline void talk(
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

inline std::vector<std::string> records_in(const std::string& flight) {
    std::vector<std::string> records;
    for (size_t at = 0, length; at < flight.size(); at += length) {
        length = 5 + static_cast<uint8_t>(flight.at(at + 3)) * 256u +
                 static_cast<uint8_t>(flight.at(at + 4));
        records.push_back(flight.substr(at, length));
    }
    return records;
}

// Returns an unencrypted record.
inline std::string record(tls_content type, const std::string& body, char minor_version = 1) {
    return std::string{static_cast<char>(type), 3, minor_version,
                       static_cast<char>(body.size() >> 8), static_cast<char>(body.size())} +
           body;
}

} // namespace tarv_os::tls_test

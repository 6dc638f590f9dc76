// A SIP transport over the module "tls", with libssl at the other end.
#include "test/unit/protocol/sip/transport/plain_transport.h"
#include "test/unit/protocol/sip/transport/sip_transaction_owner.h"
#include "test/unit/protocol/tls/tls_sides.h"

using namespace tarv_os;

namespace {

class sip_over_tls : public testing::Test {
protected:
    sip_over_tls() {
        wire.kernel.moments = "<_TLS_SOCKET/><get_uptime ret='1'/>";
        for (const char* line : {"tls_provider SOFT", "test_fake_network TCP",
                                 "test_certificates CERTS", "tls TLS 0 TCP CERTS CERTS"})
            modman::start_cmdline(line);
        wire.ip4_provider = modman::find_interface<socket_provider>("TLS");
        owner.transport =
            &port.emplace(wire, sip_transport_config{.port = 5061, .protocol = sip_protocol::tls});
        port->owner = &owner;
        serial_queue_run();
    }
    ~sip_over_tls() override {
        port.reset();
        for (const char* name : {"TLS", "CERTS", "TCP", "SOFT"})
            delete modman::find(name);
    }

    static fake_network& tcp() { return dynamic_cast<fake_network&>(*modman::find("TCP")); }

    // Exchanges data on the newest connection until both sides are silent.
    void talk(libssl_peer& peer, std::string to_own = {}) {
        do {
            if (tcp().newest)
                tcp().newest->receive(to_own);
            std::string to_peer;
            for (const fake_network::message& records : tcp().take_sent())
                to_peer += records.data;
            to_own = peer.talk(to_peer);
        } while (!to_own.empty());
    }

    sip_wire wire; // the stack around the port
    transaction_owner owner{wire};
    std::optional<plain_transport> port;
};

TEST_F(sip_over_tls, a_request_is_answered_on_its_connection) {
    libssl_peer phone(libssl_peer::role::client, {});
    ASSERT_TRUE(tcp().connect({sip_wire::peer.addr, 50000}, 5061));
    talk(phone);
    talk(phone, phone.write(peer_request("OPTIONS", "", "SIP/2.0/TLS 10.0.0.9;rport")));
    ASSERT_TRUE(owner.tas);

    owner.tas->xmit_response(200);
    talk(phone);
    EXPECT_TRUE(phone.received.starts_with(
        "SIP/2.0 200 OK\r\nVia: SIP/2.0/TLS 10.0.0.9;rport=50000;received=10.0.0.9\r\n"))
        << phone.received;
}

TEST_F(sip_over_tls, only_a_server_with_the_right_name_gets_the_request) {
    const auto ask = [&](const char* name, libssl_peer& server) {
        sip_tac::create(owner, 7, {.addr = sip_wire::peer.addr, .port = 5061, .name = name})
            .xmit_options_request(owner.dialog);
        talk(server);
    };
    libssl_peer impostor(libssl_peer::role::server, {}), server(libssl_peer::role::server, {});
    owner.then = [](sip_transaction& failed, SIPMessage&) {
        EXPECT_EQ(failed.error_code(), sip_certificate_mismatch);
    };
    ask("other.example", impostor);
    EXPECT_EQ(impostor.received, "");
    EXPECT_EQ(owner.callbacks, "silence ");

    owner.then = {};
    ask("test.example", server);
    EXPECT_TRUE(server.received.starts_with("OPTIONS ")) << server.received;
    talk(server, server.write(peer_response(200, "7 OPTIONS")));
    EXPECT_EQ(owner.callbacks, "silence response ");
}

} // namespace

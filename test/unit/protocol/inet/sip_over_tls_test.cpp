// SIP and TLS know nothing of which sockets they run on.
#include "test/unit/protocol/inet/ip_rig.h"
#include "test/unit/protocol/tls/tls_sides.h"

using namespace tarv_os;

TEST(sip_over_the_ip_stack, answers_over_tls_and_leaves_nothing_behind) {
    ip_rig rig;
    rig.kernel.random = 0x12345678;
    rig.start("ip6", "IP6", "0");
    rig.start("tls_provider", "SOFT");
    rig.start("test_certificates", "CERTS");
    rig.start("tls", "TLS", "0 IP6 CERTS CERTS");
    auto& sip =
        *get_interface<voip_provider>(*rig.start("sip", "SIP", "0 TLS TLS - -").get_serial());
    event_recorder<> user, listener;
    signaling& trunk = *sip.create_voip_signaling({.addr = addr_of("::1"), .user = &user});
    listener.partner = trunk.create_call(listener, 0, 0, "LISTEN", false);
    listener.tell(sig_event_listen{});
    run_for(2 * ticks_per_second);

    socket_end phone(*modman::find_interface<socket_provider>("TLS"), socket_type::stream);
    phone.tell(socket_event_connect{addr_of("::1"), 5061});
    ASSERT_EQ(phone.heard(), "SOCKET_CONNECT_COMPLETE") << rig.kernel.debug;
    phone.tell(socket_event_send{packet("OPTIONS sips:[::1] SIP/2.0\r\n"
                                        "Via: SIP/2.0/TLS [::1];branch=z9hG4bK-1\r\n"
                                        "From: <sip:100@phone.example>;tag=1\r\n"
                                        "To: <sips:[::1]>\r\n"
                                        "Call-ID: 1\r\n"
                                        "CSeq: 1 OPTIONS\r\n"
                                        "Content-Length: 0\r\n\r\n")});
    phone.tell(socket_event_recv{16});
    EXPECT_EQ(phone.last<socket_event_recv_result>().data.str(), "SIP/2.0 200 OK\r\n");

    phone.tell(socket_event_shutdown{});
    EXPECT_EQ(phone.last<socket_event_shutdown>().error, 0u);
    phone.release();
    const size_t listeners = 2; // SIP has one for each family
    run_for(30 * ticks_per_second - 1);
    EXPECT_TRUE(mem_client_count_is("tcp_socket", listeners + 1))
        << rig.command("IP6", " tcp-sockets");
    run_for(1);
    EXPECT_TRUE(mem_client_count_is("tcp_socket", listeners));
    EXPECT_TRUE(mem_client_count_is("tsip_conn", 0));
}

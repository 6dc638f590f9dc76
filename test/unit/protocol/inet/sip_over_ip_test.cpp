// SIP and TLS over the real IP stack.
#include "common/protocol/inet/ip4/ethernet/arp.h"
#include "common/protocol/sip/provider/sip_aliases.h"
#include "common/protocol/sip/provider/sip_settings.h"
#include "common/voip/ras_event.h"
#include "test/unit/hex.h"
#include "test/unit/protocol/inet/frames.h"
#include "test/unit/protocol/tls/tls_sides.h"

using namespace tarv_os;

TEST(sip_over_the_ip_stack, answers_over_tls_and_leaves_no_objects) {
    ip_rig rig;
    rig.kernel.random = 0x12345678;
    rig.start("ip6", "IP6", "0");
    rig.start("tls_provider", "SOFT");
    rig.start("test_certificates", "CERTS");
    rig.start("tls", "TLS", "0 IP6 CERTS CERTS");
    auto& sip = provider_in(rig.start("sip", "SIP", "0 TLS TLS - -"));
    event_recorder<> user, listener;
    signaling& trunk = *sip.create_voip_signaling({.addr = addr_of("::1"), .user = &user});
    listener.partner = trunk.create_call(listener, 0, 0, "LISTEN", false);
    listener.send(sig_event_listen{});
    run_for(2 * ticks_per_second);

    socket_end phone(*modman::find_interface<socket_provider>("TLS"), socket_type::stream);
    phone.send(socket_event_connect{addr_of("::1"), 5061});
    ASSERT_EQ(phone.received(), "SOCKET_CONNECT_COMPLETE") << rig.kernel.debug;
    phone.send(socket_event_send{packet("OPTIONS sips:[::1] SIP/2.0\r\n"
                                        "Via: SIP/2.0/TLS [::1];branch=z9hG4bK-1\r\n"
                                        "From: <sip:100@phone.example>;tag=1\r\n"
                                        "To: <sips:[::1]>\r\n"
                                        "Call-ID: 1\r\n"
                                        "CSeq: 1 OPTIONS\r\n"
                                        "Content-Length: 0\r\n\r\n")});
    phone.send(socket_event_recv{16});
    EXPECT_EQ(phone.last<socket_event_recv_result>().data.str(), "SIP/2.0 200 OK\r\n");

    phone.send(socket_event_shutdown{});
    EXPECT_EQ(phone.last<socket_event_shutdown>().error, 0u);
    phone.release();
    const size_t listeners = 2; // SIP has one for each address family
    run_for(30 * ticks_per_second - 1);
    EXPECT_TRUE(mem_client_count_is("tcp_socket", listeners + 1))
        << rig.command("IP6", " tcp-sockets");
    run_for(1);
    EXPECT_TRUE(mem_client_count_is("tcp_socket", listeners));
    EXPECT_TRUE(mem_client_count_is("tsip_conn", 0));
}

TEST(sip_over_the_ip_stack, finds_its_registrar_by_name_and_registers_over_ethernet) {
    constexpr size_t udp_at = 34, data_at = 42;
    ip_rig rig;
    rig.start_ip4("/addr 192.0.2.1 /dns 192.0.2.9");
    rig.start("dns", "DNS0",
              "0 IP0 /srv-name _sip._udp.pbx.example /srv-target a.example /srv-port 5070 "
              "/srv-prio 1 /srv-weight 1");
    auto& sip = provider_in(rig.start("sip", "SIP", "0 IP0 - - DNS0"));
    event_recorder<> user;
    sip.create_voip_signaling({.voip_type = static_cast<uint32_t>(sip_voip_type::reg_endpoint),
                               .gk_id = "pbx.example",
                               .alias = sip_aliases_of_user("anna"),
                               .user = &user});
    // Sends a response to the last request that went to that port of 192.0.2.9.
    const auto answer = [&](uint16_t port, auto response_to) {
        run_for(ticks_per_second / 5);
        const std::vector<std::string> frames = rig.eth0.take();
        ASSERT_EQ(frames.size(), 1u) << rig.kernel.debug;
        byte_reader udp(std::string_view(frames[0]).substr(udp_at));
        transport_ports ports;
        ASSERT_TRUE(ports.read(udp) && ports.dst == port);
        rig.eth0.receive(udp_frame({"192.0.2.9", "192.0.2.1"}, port, ports.src,
                                   response_to(frames[0].substr(data_at))));
    };

    run_for(2 * ticks_per_second);
    ASSERT_TRUE(sent_on(rig.eth0).starts_with("who has 192.0.2.9 to all")) << rig.kernel.debug;
    rig.eth0.receive(arp_frame(arp_message::reply, "192.0.2.9", "192.0.2.1"));
    answer(53, [](std::string query) {
        EXPECT_EQ(hex(query.substr(12)), "0161076578616d706c650000010001");
        return query.replace(2, 6, bytes("8180 0001 0001")) +
               bytes("c00c 0001 0001 0000003c 0004 c0000209");
    });
    answer(5070, [](const std::string& request) {
        EXPECT_TRUE(request.starts_with("REGISTER sip:pbx.example") &&
                    str::contains(request, "Via: SIP/2.0/UDP 192.0.2.1:"))
            << request;
        return "SIP/2.0 200 OK" + request.substr(request.find('\r'));
    });
    EXPECT_TRUE(std::ranges::any_of(user.events, &event::is<ras_event_registration_up>));
}

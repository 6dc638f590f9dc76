// The directory's server, client and replicator over the real TCP and TLS.
#include "test/unit/protocol/inet/ip_rig.h"
#include "test/unit/protocol/tls/tls_sides.h"
#include "test/unit/rig/ldap_rig.h"

using namespace tarv_os;

TEST(ldap_over_the_ip_stack, a_replicator_copies_follows_and_leaves_no_objects) {
    for (const char* server : {"[2001:db8::1]:389", "[2001:db8::1]:636"}) {
        SCOPED_TRACE(server);
        ip_rig rig;
        rig.kernel.random = 0x12345678;
        rig.start_ip6();
        rig.start("tls_provider", "SOFT");
        rig.start("test_certificates", "CERTS");
        rig.start("tls", "TLS", "0 IP6 CERTS CERTS");
        started_directory directory("LDAP", "IP6 TLS");
        directory_user master(directory, "MASTER"), slave(directory, "SLAVE");
        directory_user replicator(directory);
        const std::string large(100'000, 'x'); // more than a TCP window or a TLS record holds
        master.put("Anna", {{"pbx", large}});
        for (int i = 0; i < 250; ++i)
            master.put(lib_string("user%u", i));
        master.tell_module(ldap_event_server_map_dn{"pbx.example", "MASTER", "_PBX_", "secret"});

        for (const auto& [provider, port] : {std::pair{"IP6", 389}, {"IP6", 636}, {"TLS", 636}}) {
            socket_end web_client(*modman::find_interface<socket_provider>(provider),
                                  socket_type::stream);
            web_client.send(socket_event_connect{addr_of("2001:db8::1"), uint16_t(port)});
            ASSERT_EQ(web_client.received(), "SOCKET_CONNECT_COMPLETE");
            web_client.send(socket_event_send{packet("GET / HTTP/1.0\r\n\r\n")});
            run_for(30 * ticks_per_second);
            EXPECT_TRUE(mem_client_count_is("ldap_session", 0)) << provider << port;
        }

        replicator.tell(ldap_event_replicator_config{.server = server,
                                                     .user = "_PBX_",
                                                     .password = "secret",
                                                     .remote_dn = "cn=MASTER",
                                                     .local_dn = "cn=SLAVE"});
        run_for(5 * ticks_per_second);
        ASSERT_EQ(rig.vars.value("LDAP", "STATUS"), "Completed") << rig.kernel.debug;
        EXPECT_EQ(slave.names(), master.names());
        EXPECT_TRUE(slave.entry("Anna").value("pbx") == large);

        replicator.heard.clear();
        run_for(3600 * ticks_per_second);
        master.remove("Anna");
        run_for(ticks_per_second);
        EXPECT_EQ(slave.names("(cn=Anna)"), "");
        EXPECT_TRUE(replicator.heard.empty()); // an idle hour leaves the connection open

        master.tell_module(ldap_event_server_map_dn{});
        run_for(ticks_per_second);
        EXPECT_EQ(rig.vars.value("LDAP", "STATUS"), "Down");
        replicator.tell(ldap_event_replicator_close{});
        run_for(120 * ticks_per_second);
        for (const char* objects : {"ldap_client_conn", "ldap_session", "tcp_socket", "tls_socket"})
            EXPECT_TRUE(mem_client_count_is(objects, 0)) << objects;
    }
}

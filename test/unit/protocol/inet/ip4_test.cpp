#include "common/os/log_events.h"
#include "common/os/services.h"
#include "common/protocol/inet/core/checksum.h"
#include "common/protocol/inet/ip4/ethernet/arp.h"
#include "common/protocol/inet/ip_event.h"
#include "test/unit/expect_has.h"
#include "test/unit/hex.h"
#include "test/unit/protocol/inet/frames.h"

#include <gtest/gtest.h>

using namespace tarv_os;

namespace {

// A router between 192.0.2.0/24 and 198.51.100.0/24. It reaches 203.0.113.0/24 by 198.51.100.9.
class ip4_stack : public testing::Test, protected ip_rig {
protected:
    void start_router(const std::string& eth0_options = {}, const std::string& eth1_options = {}) {
        start_ip4("/addr 192.0.2.1 /mask 255.255.255.0 " + eth0_options);
        attach(
            "IP0", eth1,
            "/addr 198.51.100.1 /mask 255.255.255.0 /rt 203.0.113.0:255.255.255.0:198.51.100.9 " +
                eth1_options);
        eth0.receive(arp_frame(arp_message::request, "192.0.2.9", "192.0.2.1"));
        eth1.receive(arp_frame(arp_message::request, "198.51.100.9", "198.51.100.1"));
        eth0.take();
        eth1.take();
        run_for(ticks_per_second); // alarms of the first second aren't reported
    }
    static ip4_header header_to(const char* dst, ip4_header header = {.ttl = 64}) {
        header.protocol = 99;
        header.src = ip4_addr::parse("192.0.2.9");
        header.dst = ip4_addr::parse(dst);
        return header;
    }
    std::string alarms() {
        std::string all;
        for (const event& e : std::exchange(log.events, {}))
            if (const auto* alarm = e.as<log_event_alarm>())
                all += lib_string("%x %s %s %s\n", alarm->code, alarm->source, alarm->message,
                                  alarm->details.str());
            else if (const auto* cleared = e.as<log_event_clear_alarm>())
                all += lib_string("%x %s cleared\n", cleared->code, cleared->source);
        return all;
    }
    void lease(int32_t action, uint8_t host = 0) {
        tell("IP0", socket_event_if_config{str::to_id8("ETH0"),
                                           action,
                                           {192, 0, 2, host},
                                           {255, 255, 255, 0},
                                           {192, 0, 2, 254},
                                           {},
                                           {192, 0, 2, 53},
                                           "203.0.113.0:255.255.255.0:192.0.2.7"});
    }
};

} // namespace

TEST(internet_checksum, does_not_depend_on_how_the_bytes_are_split) {
    const std::string data = bytes("0001 f203 f4f5 f6f7"); // RFC 1071, section 3
    for (size_t cut = 0; cut <= data.size(); ++cut) {
        packet pieces(data.substr(0, cut));
        pieces.join(packet(data.substr(cut)));
        EXPECT_EQ(internet_checksum(pieces), 0xffff - 0xddf2) << cut;
    }
    EXPECT_EQ(internet_checksum(packet()), 0xffff);
}

TEST_F(ip4_stack, arp_entries_over_time) {
    start_ip4("/addr 192.0.2.1 /mask 255.255.255.0 /check-arp");
    socket_end own(ip4(), socket_type::datagram);
    own.bind(7);
    const auto send = [&] { own.send(socket_event_sendto{addr_of("192.0.2.9"), 9, packet("x")}); };
    const auto replies = [&] {
        eth0.receive(arp_frame(arp_message::reply, "192.0.2.9", "192.0.2.1"));
    };
    const auto other_replies = [&] {
        eth0.receive(arp_frame(arp_message::reply, "192.0.2.9", "192.0.2.1", {2, 0, 0, 0, 6, 6}));
    };
    const std::string datagram = "192.0.2.1>192.0.2.9 udp 7>9", asked = "who has 192.0.2.9 to all";
    const struct {
        uint32_t ticks;
        std::function<void()> then;
        std::string sent;
        const char* state;
    } steps[] = {
        {0, replies, "", nullptr}, // a reply creates no entry
        {0, send, asked, "Pending"},
        {119, {}, asked + ", " + asked + ", " + asked, "Pending"},
        {1, {}, "", nullptr},
        {0, send, asked, "Pending"},
        {0, replies, datagram, "Resolved"},
        {1500, {}, "", "Expired"},
        {0, send, datagram + ", who has 192.0.2.9", "Pending"},
        {0, replies, "", "Resolved"},
        {0, other_replies, "", "Zombie"},
        {249, send, "", "Zombie"},
        {1, send, asked, "Pending"},
        {0, replies, datagram, "Resolved"},
        {1500 + 9000, {}, "", nullptr},
    };
    for (const auto& step : steps) {
        SCOPED_TRACE(&step - steps);
        run_for(step.ticks);
        if (step.then)
            step.then();
        EXPECT_EQ(sent_on(eth0), step.sent);
        const std::string table = command("IP0", "ip-arp-tables");
        EXPECT_TRUE(step.state ? str::contains(table, step.state) : !str::contains(table, "<ae"))
            << table;
    }
    EXPECT_HAS(alarms(), "110041 IP/ETH0 MAC address of 192.0.2.9 changed from");
}

TEST_F(ip4_stack, arp_answers_for_itself_and_as_a_proxy) {
    start_router("/proxy-arp");
    for (const auto& [target, sent] : {std::pair("192.0.2.1", "192.0.2.1 is here"),
                                       {"192.0.2.7", ""},
                                       {"203.0.113.5", "203.0.113.5 is here"},
                                       {"198.18.0.1", ""}}) {
        eth0.receive(arp_frame(arp_message::request, "192.0.2.9", target));
        EXPECT_EQ(sent_on(eth0), sent);
    }
    for (const auto& [host, found] : {std::pair("192.0.2.9", true), {"192.0.2.7", false}}) {
        tell("IP0", socket_event_if_probe_addr{str::to_id8("ETH0"), addr_of(host)});
        EXPECT_EQ(admin.last<socket_event_if_probe_addr_result>().found, found);
    }
    EXPECT_EQ(sent_on(eth0), "who has 192.0.2.7 to all");
}

TEST_F(ip4_stack, a_known_host_may_change_its_address) {
    start_router();
    constexpr mac_addr new_mac{2, 0, 0, 0, 6, 6};
    for (const char* host : {"192.0.2.9", "192.0.2.7"}) // sends a gratuitous ARP
        eth0.receive(arp_frame(arp_message::request, host, host, new_mac));
    EXPECT_EQ(sent_on(eth0), "");
    const std::string table = command("IP0", "ip-arp-tables");
    EXPECT_HAS(table, lib_string("ip='192.0.2.9' mac='%m'", new_mac));
    EXPECT_LACKS(table, "192.0.2.7");
}

TEST_F(ip4_stack, many_neighbours_displace_no_pending_entry) {
    start_ip4("/addr 10.0.0.1 /mask 255.0.0.0");
    socket_end own(ip4(), socket_type::datagram);
    own.send(socket_event_sendto{addr_of("10.0.0.9"), 9});
    const auto asks = [&](int number) {
        eth0.receive(arp_frame(arp_message::request,
                               lib_string("10.1.%u.%u", number >> 8, number & 255).c_str(),
                               "10.0.0.1"));
    };
    for (int number = 0; number < 5000; ++number)
        asks(number);
    EXPECT_TRUE(mem_client_count_is("arp_entry", 4096));
    eth0.take();
    eth0.receive(arp_frame(arp_message::reply, "10.0.0.9", "10.0.0.1"));
    EXPECT_EQ(sent_on(eth0), "10.0.0.1>10.0.0.9 udp 0>9");
}

TEST_F(ip4_stack, the_latest_datagrams_wait_for_a_neighbour) {
    start_ip4();
    socket_end own(ip4(), socket_type::datagram);
    for (uint16_t port = 1; port <= 66; ++port)
        own.send(socket_event_sendto{addr_of("192.0.2.9"), port, packet("x")});
    eth0.take();
    eth0.receive(arp_frame(arp_message::reply, "192.0.2.9", "192.0.2.1"));
    const std::string sent = sent_on(eth0);
    EXPECT_EQ(std::ranges::count(sent, ','), 63);
    EXPECT_TRUE(str::contains(sent, ">3,") && sent.ends_with(">66")) << sent;
}

TEST_F(ip4_stack, tags_frames_by_their_priority) {
    start_ip4("/addr 192.0.2.1 /vlan-id 10 /vlan-prio 5 /vlan-prio3 9");
    const auto start_of_frame = [&](uint32_t priority) {
        socket_end own(ip4(), socket_type::datagram, priority);
        own.send(socket_event_sendto{addr_of("239.129.2.3"), 9});
        return hex(eth0.take().at(0).substr(0, 20));
    };
    EXPECT_EQ(start_of_frame(0), "01005e010203020000000001"
                                 "8100000a"
                                 "08004500");
    EXPECT_EQ(start_of_frame(1), "01005e010203020000000001"
                                 "8100a00a"
                                 "080045b8");
    EXPECT_EQ(start_of_frame(3), "01005e010203020000000001"
                                 "8100e00a"
                                 "08004568");
    vars.publish("ETH0", "VLAN-ID", -1, bytes("1400"));
    serial_queue_run();
    EXPECT_EQ(start_of_frame(2).substr(24, 8), "8100a014");
}

TEST_F(ip4_stack, forwards_datagrams_or_reports_the_reason) {
    start_router({}, "/mtu 600");
    line("IP0 rtadd RT0 /net 198.18.0.0 /mask 255.255.0.0 /gateway 192.0.2.254");
    const char* far = "203.0.113.5";
    const struct {
        ip4_header header;
        size_t length;
        const char* back;
        const char* onward;
    } cases[] = {
        {header_to(far), 580, "", "192.0.2.9>203.0.113.5 protocol 99"},
        {header_to(far, {.ttl = 1}), 8, "192.0.2.1>192.0.2.9 icmp 11/0", ""},
        {header_to(far, {.ttl = 0}), 8, "192.0.2.1>192.0.2.9 icmp 11/0", ""},
        {header_to("198.19.0.1"), 8, "198.19.0.1>192.0.2.9 icmp 3/0", ""},
        {header_to("198.18.0.1"), 8, "198.18.0.1>192.0.2.9 icmp 5/1 c00002fe", ""},
        {header_to(far, {.dont_fragment = true, .ttl = 64}), 1000,
         "203.0.113.5>192.0.2.9 icmp 3/4 258",
         "192.0.2.9>203.0.113.5 504@0+, 192.0.2.9>203.0.113.5 496@504"},
        {header_to(far, {.more_fragments = true, .offset = 800, .ttl = 64}), 1200, "",
         "192.0.2.9>203.0.113.5 576@800+, 192.0.2.9>203.0.113.5 576@1376+, 192.0.2.9>203.0.113.5 "
         "48@1952+"},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(&c - cases);
        eth0.receive(ip4_frame(c.header, std::string(c.length, 'x')));
        EXPECT_EQ(sent_on(eth0), c.back);
        EXPECT_EQ(sent_on(eth1), c.onward);
    }
    eth0.receive(ip4_frame(header_to(far), ""));
    EXPECT_EQ(eth1.take().at(0)[14 + 8], 63);
}

TEST_F(ip4_stack, reassembles_fragments_of_the_same_datagram) {
    start_router();
    socket_end raw(ip4(), &socket_provider::create_net_socket);
    raw.send(net_socket_event_bind{.protocol = 99});
    const auto fragment = [&](const char* dst, int offset, bool more, const char* data) {
        eth0.receive(
            ip4_frame(header_to(dst, {.more_fragments = more, .offset = offset, .ttl = 9}), data));
    };
    fragment("192.0.2.1", 16, false, "end");
    fragment("198.51.100.1", 8, true, "to other");
    fragment("192.0.2.1", 0, true, "01234567");
    fragment("192.0.2.1", 0, true, "repeated");
    fragment("192.0.2.1", 65528, false, "too far!");
    EXPECT_EQ(raw.received(), "NET_SOCKET_BIND_RESULT");
    fragment("192.0.2.1", 0, true, "--------89abcdef");
    EXPECT_EQ(raw.last<net_socket_event_packet_addr>().data.str(), "0123456789abcdefend");
    run_for(59 * ticks_per_second);
    EXPECT_TRUE(mem_client_count_is("ip_fq", 1));
    run_for(ticks_per_second);
    EXPECT_TRUE(mem_client_count_is("ip_fq", 0));

    raw.send(net_socket_event_bind{99, addr_of("192.0.2.1"), addr_of("192.0.2.9")});
    raw.send(net_socket_event_packet{packet(std::string(2000, 'x'))});
    EXPECT_EQ(sent_on(eth0),
              "192.0.2.1>192.0.2.9 1000@0+, who has 192.0.2.9, 192.0.2.1>192.0.2.9 1000@1000");
}

TEST_F(ip4_stack, a_flood_of_first_fragments_leaves_room_for_other_senders) {
    start_ip4();
    socket_end raw(ip4(), &socket_provider::create_net_socket);
    raw.send(net_socket_event_bind{.protocol = 99});
    std::ignore = raw.received();
    const auto fragment = [&](const char* src, uint16_t number, bool more) {
        ip4_header header = header_to(
            "192.0.2.1",
            {.identification = number, .more_fragments = more, .offset = more ? 0 : 8, .ttl = 9});
        header.src = ip4_addr::parse(src);
        eth0.receive(ip4_frame(header, "fragment"));
    };
    const auto whole = [&](const char* src, uint16_t number) {
        fragment(src, number, true);
        fragment(src, number, false);
        return raw.received() != "";
    };
    for (uint16_t number = 0; number < 64; ++number)
        fragment("192.0.2.9", number, true);
    EXPECT_FALSE(whole("192.0.2.9", 64));
    EXPECT_TRUE(whole("192.0.2.8", 0));
    fragment("192.0.2.9", 63, false);
    EXPECT_EQ(raw.received(), "NET_SOCKET_PACKET_ADDR");
}

TEST_F(ip4_stack, drops_a_datagram_with_too_many_gaps) {
    start_ip4();
    for (int count = 0; count <= 64; ++count) {
        EXPECT_TRUE(mem_client_count_is("ip_fq", count > 0));
        eth0.receive(ip4_frame(
            header_to("192.0.2.1", {.more_fragments = true, .offset = 16 * count, .ttl = 9}),
            "fragment"));
    }
    EXPECT_TRUE(mem_client_count_is("ip_fq", 0));
}

TEST_F(ip4_stack, drops_received_datagrams_with_our_own_addresses) {
    start_router();
    socket_end own(ip4(), socket_type::datagram, socket_option::auto_recv);
    own.bind(7);
    for (const char* src : {"127.0.0.1", "192.0.2.1", "198.51.100.1"})
        eth0.receive(udp_frame({src, "192.0.2.1"}, 9, 7, "x"));
    eth0.receive(udp_frame({"192.0.2.9", "127.0.0.1"}, 9, 7, "x"));
    EXPECT_EQ(own.received(), "");
    own.send(socket_event_sendto{addr_of("127.0.0.1"), 7});
    EXPECT_EQ(own.last<socket_event_recvfrom_result>().src_addr, addr_of("127.0.0.1"));
}

TEST_F(ip4_stack, broadcasts_and_groups) {
    start_router({}, "/mcast 0");
    socket_end own(ip4(), socket_type::datagram, socket_option::auto_recv);
    own.bind(7);
    own.send(socket_event_sendto{addr_of("255.255.255.255"), 7});
    EXPECT_EQ(own.received() + sent_on(eth1), "192.0.2.1>255.255.255.255 udp 7>7");
    eth0.take();
    own.send(socket_event_sendto{addr_of("192.0.2.255"), 7});
    EXPECT_EQ(own.received() + " " + sent_on(eth0),
              "SOCKET_RECVFROM_RESULT 192.0.2.1>192.0.2.255 udp 7>7");

    const std::string report = "192.0.2.1>224.0.1.75 igmp 16";
    socket_end first(ip4(), socket_type::datagram, socket_option::auto_recv);
    socket_end second(ip4(), socket_type::datagram, socket_option::auto_recv);
    for (socket_end* member : {&first, &second})
        member->bind(5060, addr_of("224.0.1.75"));
    for (const uint32_t seconds : {2, 4, 6, 10, 10}) {
        run_for(seconds * ticks_per_second - 1);
        EXPECT_EQ(sent_on(eth0), report);
        run_for(1);
    }
    eth0.receive(udp_frame({"192.0.2.9", "224.0.1.75"}, 9, 5060, "x"));
    EXPECT_EQ(first.received() + " " + second.received(),
              "SOCKET_RECVFROM_RESULT SOCKET_RECVFROM_RESULT");
    first.release();
    EXPECT_EQ(eth0.groups.size(), 1u);
    second.release();
    EXPECT_EQ(sent_on(eth0), report + ", 192.0.2.1>224.0.0.2 igmp 17");
    EXPECT_TRUE(eth0.groups.empty());
    EXPECT_EQ(sent_on(eth1), "");
}

// Phones find their PBX by multicast, and it may be on the other network.
TEST_F(ip4_stack, a_group_is_received_on_every_interface) {
    start_router();
    socket_end member(ip4(), socket_type::datagram);
    member.bind(1718, addr_of("224.0.1.41"));
    EXPECT_EQ(eth0.groups.size(), 1u);
    EXPECT_EQ(eth1.groups, eth0.groups);
    eth1.tell(ph_event_link_info{.link_up = false});
    member.release();
    EXPECT_TRUE(eth0.groups.empty() && eth1.groups.empty());
}

TEST_F(ip4_stack, a_broadcast_ping_is_answered_from_our_own_address) {
    start_router();
    for (const char* all : {"255.255.255.255", "192.0.2.255"}) {
        eth0.receive(
            icmp_frame({"192.0.2.9", all, 64, mac_broadcast}, icmp_header::echo(8, 0, 1), "x"));
        EXPECT_EQ(sent_on(eth0), "192.0.2.1>192.0.2.9 icmp 0/0 1");
    }
    eth0.receive(icmp_frame({"192.0.2.9", "198.51.100.255"}, icmp_header::echo(8, 0, 1), "x"));
    EXPECT_EQ(sent_on(eth0), "192.0.2.1>192.0.2.9 icmp 0/0 1");
}

TEST_F(ip4_stack, a_ping_reports_where_it_ended) {
    start_router();
    socket_end own(ip4(), &socket_provider::create_icmp_socket);
    own.send(socket_event_connect{addr_of("203.0.113.5")});
    own.send(icmp_socket_event_echo{packet("old"), 1});
    own.send(icmp_socket_event_echo{packet("new"), 1});
    for (const std::string& request : eth1.take())
        eth1.receive(icmp_frame({"198.51.100.9", "198.51.100.1"}, {11}, request.substr(14)));
    EXPECT_EQ(own.received(), "ICMP_SOCKET_TTL_EX");
    EXPECT_EQ(own.last<icmp_socket_ttl_ex>().addr, addr_of("198.51.100.9"));
}

TEST_F(ip4_stack, datagrams_that_cross_the_border_go_to_the_translator) {
    start_router({}, "/nat-on");
    tell("IP0", socket_event_nat_present{true});
    socket_end datagrams(ip4(), socket_type::datagram, socket_option::auto_recv);
    socket_end echoes(ip4(), &socket_provider::create_icmp_socket);
    datagrams.send(socket_event_connect{});
    echoes.send(socket_event_connect{});
    eth0.receive(udp_frame({"192.0.2.9", "203.0.113.5"}, 9, 7, "x"));
    eth0.receive(icmp_frame({"192.0.2.9", "203.0.113.5"}, icmp_header::echo(8, 0, 1), "x"));
    EXPECT_FALSE(datagrams.last<socket_event_recvfromto_result>().local_dst);
    const icmp_socket_event_packet echo = echoes.last<icmp_socket_event_packet>();
    EXPECT_TRUE(echo.routed);
    EXPECT_EQ(sent_on(eth1), "");
    echoes.send(icmp_socket_event_send{{}, echo.dst_addr, 9, echo.data});
    EXPECT_EQ(sent_on(eth1), "198.51.100.1>203.0.113.5 icmp 8/0 1");
}

TEST_F(ip4_stack, a_lease_begins_and_ends) {
    start_ip4("");
    socket_end client(ip4(), socket_type::datagram, socket_option::auto_recv),
        listener(ip4(), socket_type::stream);
    listener.listen(80);
    client.send(socket_event_bind_if{str::to_id8("ETH0")});
    client.bind(68);
    client.send(socket_event_sendto{addr_of("255.255.255.255"), 67});
    EXPECT_EQ(sent_on(eth0), "0.0.0.0>255.255.255.255 udp 68>67");
    lease(socket_event_if_config::server_silent);
    EXPECT_EQ(alarms(), "110002 IP/ETH0 DHCP server not responding \n");
    EXPECT_HAS(command("IP0", "ip-routes"), "state='down (dhcp pending)'");
    eth0.receive(udp_frame({"192.0.2.254", "192.0.2.5"}, 67, 68, "offer"));
    EXPECT_EQ(client.received(), "SOCKET_RECVFROM_RESULT");

    const std::string without_lease = command("IP0", "ip-routes");
    lease(socket_event_if_config::bound, 5);
    EXPECT_EQ(alarms(), "110002 IP/ETH0 cleared\n");
    EXPECT_EQ(sent_on(eth0), "192.0.2.5 is here to all");
    EXPECT_EQ(vars.value("IP0", "ADDR").c_str() + std::string(" ") +
                  vars.value("IP0", "DNS0").c_str(),
              "192.0.2.5 192.0.2.53");
    const std::string with_lease = command("IP0", "ip-routes");
    EXPECT_HAS(with_lease,
               "<rt addr='203.0.113.0' mask='255.255.255.0' gw='192.0.2.7' id='ETH0' state='up'/>");
    EXPECT_HAS(with_lease, "<rt addr='default' mask='out' gw='192.0.2.254' id='ETH0' state='up'/>");

    socket_end connection(ip4(), socket_type::stream);
    connection.send(socket_event_connect{addr_of("198.51.100.9"), 80});
    lease(socket_event_if_config::bound, 5);
    line("IP0 ethif ETH0 /check-arp");
    EXPECT_EQ(command("IP0", "ip-routes") + connection.received(), with_lease);
    lease(socket_event_if_config::lost);
    lease(socket_event_if_config::pending);
    EXPECT_EQ(connection.last<socket_event_shutdown>().error, socket_event_shutdown::lost);
    EXPECT_EQ(listener.received(), "");
    EXPECT_EQ(command("IP0", "ip-routes"), without_lease);
}

TEST_F(ip4_stack, an_offered_address_may_be_routed_elsewhere_until_accepted) {
    start_ip4("");
    attach("IP0", eth1, "/addr 198.51.100.1 /mask 255.255.255.0 /rt 0.0.0.0:0.0.0.0:198.51.100.9");
    socket_end client(ip4(), socket_type::datagram, socket_option::auto_recv);
    client.send(socket_event_bind_if{str::to_id8("ETH0")});
    client.bind(68);
    eth0.receive(udp_frame({"192.0.2.254", "192.0.2.5"}, 67, 68, "offer"));
    EXPECT_EQ(client.received(), "SOCKET_RECVFROM_RESULT");
}

TEST_F(ip4_stack, represents_a_second_host) {
    struct dhcp : event_recorder<dhcp_client> {
        using event_recorder::event_recorder;
        serial* create_client(serial& user, const char*, const dhcp_settings& given) override {
            partner = &user;
            mac = given.mac;
            return this;
        }
        mac_addr mac{};
    };
    static module_of<recording_module<dhcp>> kind("test_dhcp_client");
    dhcp& client = start<recording_module<dhcp>>("test_dhcp_client", "DHCP0");
    start_ip4("/addr 192.0.2.1 /proxy-arp");
    attach("IP0", eth1, "HOST-DHCP First,Second DHCP0,DHCP1");
    run_for(1);
    EXPECT_EQ(client.received(), "DHCP_BIND");
    EXPECT_EQ(client.mac, eth1.mac());
    EXPECT_EQ(client.mac[0] & 3, 2);
    client.send(dhcp_event_result{addr_of("192.0.2.77")});
    eth0.receive(arp_frame(arp_message::request, "192.0.2.9", "192.0.2.77"));
    eth1.receive(arp_frame(arp_message::request, "192.0.2.77", "192.0.2.254"));
    EXPECT_EQ(sent_on(eth0) + ", " + sent_on(eth1), "192.0.2.77 is here, 192.0.2.254 is here");
    line("IP0 ethif ETH1 HOST-DHCP First,Second DHCP0,DHCP1 /proxy-arp");
    eth0.receive(ip4_frame(header_to("192.0.2.77"), ""));
    EXPECT_EQ(sent_on(eth1), "192.0.2.9>192.0.2.77 protocol 99");
    EXPECT_HAS(
        command("IP0", "ETH1 xml-info"),
        R"(<host-if><option value="OFF" text="Disabled" selected="true"/>)"
        R"(<option value="DHCP0" text="First"/><option value="DHCP1" text="Second"/></host-if>)");
}

TEST_F(ip4_stack, finds_the_local_address_for_a_peer) {
    start_router();
    line("IP0 rtadd RT0 /gateway 192.0.2.254");
    const struct {
        socket_event_get_local_addr question;
        const char* answer;
    } cases[] = {
        {{addr_of("203.0.113.5")}, "198.51.100.1 2 ETH1"},
        {{addr_of("198.18.0.1")}, "192.0.2.1 1 ETH0"},
        {{addr_of("198.51.100.1")}, "198.51.100.1 0 "},
        {{addr_of("127.0.0.1")}, "192.0.2.1 1 ETH0"},
        {{addr_of("198.51.100.1"), str::to_id8("*")}, "198.51.100.1 2 ETH1"},
        {{addr_of("203.0.113.5"), str::to_id8("*")}, "198.51.100.1 2 ETH1"},
        {{{}, str::to_id8("eth1")}, "198.51.100.1 2 ETH1"},
        {{}, "192.0.2.1 -1 "},
        {{{}, str::to_id8("*")}, "192.0.2.1 -1 "},
        {{.if_num = 3}, "0.0.0.0 3 unknown"},
    };
    for (const auto& c : cases) {
        const ip_addr in_place = admin.ask(ip4(), c.question).addr;
        serial_queue_run();
        const auto& result = admin.last<socket_event_get_local_addr_result>();
        EXPECT_EQ(lib_string("%a %i %s%s", in_place, result.if_num, interface_name(result.if_name),
                             result.unknown ? "unknown" : ""),
                  c.answer);
    }
    const auto route = admin.ask(ip4(), socket_event_route_query{addr_of("203.0.113.5")});
    EXPECT_EQ(lib_string("%i %i %a %i", route.found, route.direct, route.local_addr, route.mtu),
              "1 0 198.51.100.1 1480");
    EXPECT_TRUE(
        admin.ask(ip4(), socket_event_addr_check_local_host{addr_of("198.51.100.1")}).result);
}

TEST_F(ip4_stack, the_last_lan_with_a_gateway_has_the_default_route) {
    start_router();
    line("IP0 rtadd RT0 /gateway 192.0.2.254");
    line("IP0 rtadd RT1 /gateway 198.51.100.254");
    const auto route = admin.ask(ip4(), socket_event_route_query{addr_of("198.18.0.1")});
    EXPECT_EQ(route.local_addr, addr_of("198.51.100.1"));
}

TEST_F(ip4_stack, a_socket_can_be_bound_to_an_interface) {
    start_router();
    socket_end udp(ip4(), socket_type::datagram), tcp(ip4(), socket_type::stream),
        raw(ip4(), &socket_provider::create_net_socket);
    for (socket_end* each : {&udp, &tcp, &raw}) {
        each->send(socket_event_bind_if{str::to_id8("ETH1")});
        const auto& bound = each->last<socket_event_bind_if_result>();
        EXPECT_EQ(lib_string("%i %a", bound.if_num, bound.addr), "2 198.51.100.1");
    }
    udp.send(socket_event_sendto{addr_of("192.0.2.9"), 9}); // this host is at ETH0
    udp.send(socket_event_sendto{addr_of("198.51.100.9"), 9});
    EXPECT_EQ(sent_on(eth0) + sent_on(eth1), "198.51.100.1>198.51.100.9 udp 0>9");
}

TEST_F(ip4_stack, limits_its_alarms) {
    start_router();
    line("IP0 rtadd RT1 /gateway 198.18.0.1");
    line("IP0 rtadd RT1 /if local /net 198.18.1.1 /mask 255.255.255.255");
    EXPECT_EQ(alarms(),
              "11001d IP No interface to gateway <config gw=\"198.18.0.1\"/>\n11001d IP cleared\n");

    socket_end own(ip4(), socket_type::datagram);
    own.bind(7, addr_of("192.0.2.1"));
    const auto send_to = [&](int first, int count) {
        for (int host = first; host < first + count; ++host)
            own.send(socket_event_sendto{ip_addr::v4(198, 18, 0, host), 9});
        run_for(ticks_per_second);
        return alarms();
    };
    const std::string lost =
        "11005a IP No route to destination <route src-addr=\"192.0.2.1\" src-port=\"7\" "
        "dst-addr=\"198.18.0.1\" dst-port=\"9\" prot=\"UDP\" cause=\"No match in routing "
        "table\"/>\n";
    EXPECT_EQ(send_to(1, 1), lost);
    run_for(58 * ticks_per_second);
    EXPECT_EQ(send_to(1, 1), "");
    EXPECT_EQ(send_to(1, 1), lost);
    EXPECT_EQ(send_to(2, 51), "");
}

TEST_F(ip4_stack, the_mib_can_be_walked) {
    start_router();
    socket_end listener(ip4(), socket_type::stream);
    listener.listen(80);
    eth0.receive(udp_frame({"192.0.2.9", "192.0.2.1"}, 9, 7, "x"));
    eth0.receive(icmp_frame({"192.0.2.9", "192.0.2.1"}, icmp_header::echo(8, 1, 1), "x"));

    std::map<std::string, std::string> values;
    std::string registered;
    for (const event& e : snmp.events) {
        const auto* range = e.as<mib_event_register>();
        if (!range)
            continue;
        registered += lib_string("%x ", range->context);
        for (oid name = range->prefix;;) {
            tell("IP0", mib_event_getnext{.context = range->context, .name = name});
            const mib_event_getnext_result next = admin.last<mib_event_getnext_result>();
            if (next.err != mib_error::none)
                break;
            ASSERT_GT(next.name.decode(), name.decode());
            tell("IP0", mib_event_get{.context = range->context, .name = name = next.name});
            EXPECT_TRUE(admin.last<mib_event_get_result>().value.equal(next.value));
            const mib_value value = mib_var::from_packet(next.value).value;
            std::string key;
            for (const uint32_t arc : name.match_prefix(oid_make(1, 3, 6, 1, 2, 1)))
                key += lib_string(".%u", arc);
            values[key] = value.index() == 1   ? std::to_string(std::get<uint32_t>(value))
                          : value.index() == 2 ? hex(std::get<octets>(value))
                          : value.index() == 4 ? lib_string("%a", std::get<ip_addr>(value))
                                               : "";
        }
    }
    EXPECT_EQ(registered,
              "20001 20002 40001 40014 40015 40016 40017 50000 60001 6000e 6000d 70001 ");
    const size_t scalars = 1 + 19 + 1 + 26 + 14 + 4, routes = 10;
    EXPECT_EQ(values.size(), scalars + 2 * 22 + 2 * 5 + routes * 13 + 2 * 4 + 5);
    const std::pair<const char*, const char*> samples[] = {
        {".2.1.0", "2"},
        {".2.2.1.6.2", "020000000002"},
        {".4.3.0", "2"},
        {".4.20.1.3.2.198.51.100.1", "255.255.255.0"},
        {".4.21.1.7.203.0.113.0", "198.51.100.9"},
        {".4.22.1.2.1.192.0.2.9", "020000000101"},
        {".5.8.0", "1"},  // echo requests received
        {".5.22.0", "1"}, // echo replies sent
        {".6.1.0", "4"},
        {".6.13.1.1.0.0.0.0.0.0.0.0.0.0.80", "2"},
        {".7.2.0", "1"},
    };
    for (const auto& [name, value] : samples)
        EXPECT_EQ(values[name], value) << name;
    EXPECT_EQ(snmp.last<mib_event_trap>().specific, 3u);
    tell("IP0", mib_event_set{.context = 0x40001, .name = oid_make(1, 3, 6, 1, 2, 1, 4, 1, 0)});
    EXPECT_EQ(admin.last<mib_event_set_result>().err, mib_error::read_only);
}

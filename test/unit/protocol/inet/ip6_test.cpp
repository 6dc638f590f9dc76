#include "common/protocol/inet/ip6/ip6_fragments.h"
#include "common/protocol/inet/ip6/ip6_lists.h"
#include "common/protocol/inet/ip_event.h"
#include "test/unit/expect_has.h"
#include "test/unit/hex.h"
#include "test/unit/protocol/inet/frames.h"

#include <gtest/gtest.h>

using namespace tarv_os;

namespace {

class ip6_stack : public testing::Test, protected ip_rig {
protected:
    static constexpr const char* link_local = "fe80::ff:fe00:1";

    static void introduce(wired_port& port, const char* neighbour, const char* to) {
        port.receive(nd_frame(neighbour, to,
                              {.type = icmp6_type::neighbour_solicitation,
                               .target = addr_of(to),
                               .source_mac = neighbour_mac}));
        port.take();
    }
    void advertise(uint16_t lifetime, std::vector<nd_prefix> prefixes = {}, uint8_t hop_limit = 255,
                   uint32_t mtu = 1500) {
        const nd_message advertisement{.type = icmp6_type::router_advertisement,
                                       .router_lifetime = lifetime,
                                       .source_mac = neighbour_mac,
                                       .mtu = mtu,
                                       .prefixes = std::move(prefixes)};
        eth0.receive(icmp_frame({"fe80::9", "ff02::1", hop_limit}, advertisement.header(),
                                advertisement.body().str()));
    }
    // Starts a host that no longer solicits routers, and knows the link-layer address of
    // 2001:db8::9.
    void start_quiet() {
        start_ip6();
        advertise(0);
        introduce(eth0, "2001:db8::9", "2001:db8::1");
    }
    static std::string fragment(const ip6_fragment_header& place, std::string_view data) {
        packet bytes(data);
        put_header(bytes, place);
        return bytes.str();
    }
    bool shows(const char* of_command, const char* text) {
        return str::contains(command("IP6", of_command), text);
    }
};

} // namespace

TEST_F(ip6_stack, an_address_is_used_after_duplicate_detection) {
    start("ip6", "IP6", "0");
    attach("IP6", eth0, "");
    EXPECT_EQ(sent_on(eth0), "::>ff02::1:ff00:1 ns=(target=fe80::ff:fe00:1)");
    socket_end own(ip6(), socket_type::datagram);
    own.bind(7, addr_of(link_local));
    own.send(socket_event_sendto{addr_of("ff02::9"), 9});
    run_for(74);
    EXPECT_EQ(sent_on(eth0), "");
    EXPECT_FALSE(eth0.groups.contains({0x33, 0x33, 0xff, 0, 0, 1}));
    run_for(1);
    EXPECT_EQ(sent_on(eth0), "fe80::ff:fe00:1>ff02::2 rs=(), fe80::ff:fe00:1>ff02::9 udp 7>9");
    EXPECT_TRUE(eth0.groups.contains({0x33, 0x33, 0xff, 0, 0, 1}));

    run_for(80 * ticks_per_second);
    EXPECT_EQ(eth0.take().size(), 11u); // fast solicitations; then one a minute
    run_for(10 * ticks_per_second);
    EXPECT_EQ(eth0.take().size(), 1u);
}

TEST_F(ip6_stack, a_host_with_our_address_defends_it) {
    const nd_message defends{.type = icmp6_type::neighbour_advertisement,
                             .overrides = true,
                             .target = addr_of(link_local),
                             .target_mac = neighbour_mac};
    start("ip6", "IP6", "0");
    attach("IP6", eth0, "");
    for (const char* from : {"fe80::9", link_local}) {
        kernel.debug.clear();
        eth0.receive(nd_frame(from, "ff02::1", defends));
        EXPECT_HAS(kernel.debug, "na received, duplicate tentative addr fe80::");
    }
}

TEST_F(ip6_stack, many_neighbours_displace_no_pending_entry) {
    start_ip6();
    socket_end own(ip6(), socket_type::datagram);
    own.send(socket_event_sendto{addr_of("2001:db8::9"), 9});
    for (int number = 0; number < 5000; ++number)
        introduce(eth0, lib_string("fe80::1:%x", number).c_str(), "2001:db8::1");
    EXPECT_TRUE(mem_client_count_is("ip6_nde", 4096));
    eth0.receive(nd_frame("2001:db8::9", link_local,
                          {.type = icmp6_type::neighbour_advertisement,
                           .target = addr_of("2001:db8::9"),
                           .target_mac = neighbour_mac}));
    EXPECT_EQ(sent_on(eth0), "2001:db8::1>2001:db8::9 udp 0>9");
}

TEST_F(ip6_stack, neighbours_over_time) {
    start_ip6();
    advertise(0);
    command("IP6", "ETH0 icmp nd del all");
    socket_end own(ip6(), socket_type::datagram);
    own.bind(7);
    const auto send = [&] { own.send(socket_event_sendto{addr_of("2001:db8::9"), 9}); };
    const auto answers = [&](nd_message advertisement) {
        advertisement.type = icmp6_type::neighbour_advertisement;
        advertisement.target = addr_of("2001:db8::9");
        return [=, this] { eth0.receive(nd_frame("2001:db8::9", link_local, advertisement)); };
    };
    const mac_addr other_mac{2, 0, 0, 0, 6, 6};
    const std::string datagram = "2001:db8::1>2001:db8::9 udp 7>9",
                      asked = "fe80::ff:fe00:1>ff02::1:ff00:9 ns=(target=2001:db8::9)",
                      probed = "fe80::ff:fe00:1>2001:db8::9 ns=(target=2001:db8::9)";
    const struct {
        uint32_t ticks;
        std::function<void()> then;
        std::string sent;
        const char* state;
    } steps[] = {
        {0, send, asked, "incomplete"},
        {224, {}, asked + ", " + asked, "incomplete"},
        {1, {}, "", nullptr},
        {0, send, asked, "incomplete"},
        {0, answers({.solicited = true, .overrides = true}), "", "incomplete"},
        {0, answers({.solicited = true, .overrides = true, .target_mac = neighbour_mac}), datagram,
         "reachable"},
        {1500, {}, "", "reachable"},
        {25, {}, "", "stale"},
        {0, send, datagram, "delay"},
        {275, {}, probed, "probe"},
        {0, answers({.solicited = true, .target_mac = neighbour_mac}), "", "reachable"},
        {0, answers({.solicited = true, .target_mac = other_mac}), "", "01-01 state=stale"},
        {0, answers({.overrides = true, .target_mac = other_mac}), "", "06-06 state=stale"},
        {0, send, datagram, "delay"},
        {500, {}, probed + ", " + probed + ", " + probed, nullptr},
    };
    for (const auto& step : steps) {
        SCOPED_TRACE(&step - steps);
        run_for(step.ticks);
        if (step.then)
            step.then();
        EXPECT_EQ(sent_on(eth0), step.sent);
        const std::string table = command("IP6", "ETH0 icmp nd dump");
        EXPECT_TRUE(step.state ? str::contains(table, step.state) : table.empty()) << table;
    }
    for (int i = 0; i < 40; ++i)
        send();
    answers({.target_mac = neighbour_mac})();
    EXPECT_EQ(eth0.take().size(), 1u + 33);
}

TEST_F(ip6_stack, advertised_values_last_as_long_as_announced) {
    start_ip6("");
    const std::vector<nd_prefix> prefixes = {{addr_of("2001:db8:1::"), 64, true, true, {20, 40}},
                                             {addr_of("2001:db8:2::"), 64, true, true, {41, 40}},
                                             {addr_of("2001:db8:3::"), 0, true, true},
                                             {addr_of("2001:db8:4::"), 129, true, true}};
    const std::string before = command("IP6", " ip6-routes");
    advertise(30, prefixes, 254);
    advertise(0, prefixes);
    EXPECT_EQ(command("IP6", " ip6-routes"), before);

    advertise(30, prefixes);
    const ip_addr own_soon =
        admin.ask(ip6(), socket_event_get_local_addr{.remote_addr = addr_of("2001:db8:1::9")}).addr;
    EXPECT_EQ(own_soon, addr_of("2001:db8:1::ff:fe00:1"));
    run_for(2 * ticks_per_second);
    EXPECT_EQ(sent_on(eth0), "::>ff02::1:ff00:1 ns=(target=2001:db8:1::ff:fe00:1)");
    EXPECT_TRUE(shows("ETH0 icmp vars dump", "link_mtu=1500\r\n"));
    const auto global = [&] {
        return admin.ask(ip6(), socket_event_get_local_addr{.addr_type = socket_addr_type::global})
            .addr;
    };
    EXPECT_EQ(global(), addr_of("2001:db8:1::ff:fe00:1"));
    socket_end own(ip6(), socket_type::datagram);
    own.send(socket_event_sendto{addr_of("2001:db8:2::9"), 9});
    EXPECT_EQ(sent_on(eth0), "2001:db8:1::ff:fe00:1>2001:db8:2::9 udp 0>9");

    const struct {
        uint32_t seconds;
        const char* address;
        bool default_route, on_link;
    } steps[] = {{19, "valid-preferred", true, true},
                 {2, "valid-deprecated", true, true},
                 {9, "valid-deprecated", false, true},
                 {11, nullptr, false, false}};
    for (const auto& step : steps) {
        SCOPED_TRACE(&step - steps);
        run_for(step.seconds * ticks_per_second);
        EXPECT_EQ(shows("ETH0 icmp la dump",
                        lib_string("index=3 state=%s", step.address ? step.address : "").c_str()),
                  step.address != nullptr);
        EXPECT_EQ(shows(" route dump", " ::/0 > if=1 gw=fe80::9"), step.default_route);
        EXPECT_EQ(shows(" route dump", " 2001:db8:1::/64 > if=1"), step.on_link);
    }
    EXPECT_EQ(command("IP6", " ip6-routes"), before);
    EXPECT_EQ(global(), ip_addr{});
    EXPECT_HAS(sent_on(eth0), "rs=()");
}

TEST_F(ip6_stack, each_advertisement_prolongs_the_address_and_the_default_route) {
    start_ip6("");
    for (int count = 0; count < 5; ++count) {
        advertise(30, {{addr_of("2001:db8:1::"), 64, true, true, {20, 40}}});
        run_for(19 * ticks_per_second);
        EXPECT_TRUE(shows("ETH0 icmp la dump", "index=3 state=valid-preferred")) << count;
        EXPECT_TRUE(shows(" route dump", " ::/0 > if=1 gw=fe80::9")) << count;
    }
    run_for(3 * ticks_per_second);
    EXPECT_TRUE(shows("ETH0 icmp la dump", "index=3 state=valid-deprecated"));
}

TEST_F(ip6_stack, configured_values_survive_advertisements) {
    start_ip6("/mode static /addr 2001:db8::5/64 /gw fe80::9");
    const std::string routes = command("IP6", " ip6-routes");
    advertise(3, {{addr_of("2001:db8::"), 64, true, true, {3, 6}}});
    advertise(0);
    advertise(3, {{addr_of("2001:db8::"), 64, true, true, {0, 0}}});
    run_for(20 * ticks_per_second);
    EXPECT_EQ(command("IP6", " ip6-routes"), routes);
    EXPECT_TRUE(
        shows("ETH0 icmp la dump", "addr=2001:db8::ff:fe00:1 index=2 state=valid-preferred"));
}

TEST_F(ip6_stack, packets_for_a_gateway_are_small) {
    start_ip6("/mode static /addr 2001:db8::1/64 /gw 2001:db8::9");
    advertise(0);
    advertise(1, {});            // the router's MTU is valid
    advertise(1, {}, 255, 9000); // this MTU is too large for Ethernet
    EXPECT_TRUE(shows("ETH0 icmp vars dump", "link_mtu=1500\r\n"));
    introduce(eth0, "2001:db8::9", "2001:db8::1");
    run_for(3 * ticks_per_second);
    eth0.take();
    socket_end own(ip6(), socket_type::datagram);
    const auto send_to = [&](const char* host) {
        own.send(socket_event_sendto{addr_of(host), 9, packet(std::string(1292, 'x'))});
        return sent_on(eth0);
    };
    EXPECT_EQ(send_to("2001:db8::9"), "2001:db8::1>2001:db8::9 udp 0>9");
    EXPECT_EQ(send_to("2001:db8:1::9"),
              "2001:db8::1>2001:db8:1::9 1232@0+, 2001:db8::1>2001:db8:1::9 68@1232");
    eth0.receive(udp_frame({"2001:db8:1::9", "2001:db8::7"}, 9, 7, std::string(1400, 'x')));
    EXPECT_EQ(sent_on(eth0), "2001:db8::1>2001:db8:1::9 icmp 1/0");
    socket_end stream(ip6(), socket_type::stream);
    stream.send(socket_event_connect{addr_of("2001:db8:1::9"), 9});
    const std::string option = eth0.take().at(0).substr(14 + 40 + 20);
    EXPECT_EQ(hex(option), "020404c4"); // 1220 bytes per segment
}

TEST_F(ip6_stack, a_flood_of_advertisements_passes_and_excludes_no_router) {
    start_ip6("");
    for (int number = 0; number < 200; ++number)
        advertise(30,
                  {{addr_of(lib_string("2001:db8:%x::", number).c_str()), 64, true, true, {5, 9}}});
    advertise(30, {{addr_of("2001:db8:ffff::"), 64, true, true}});
    run_for(12 * ticks_per_second);
    EXPECT_TRUE(shows(" route dump", " 2001:db8:ffff::/64 > if=1"));
    EXPECT_FALSE(shows(" route dump", " 2001:db8:1:"));
    EXPECT_TRUE(mem_client_count_is("ip6_laddr", 4 + 1));
}

TEST_F(ip6_stack, routes_between_two_links) {
    start_ip6(
        "/mode static /addr 2001:db8::1/64 /router-if /proxy-nd /rt 2001:db8:7::/48@2001:db8::7");
    attach("IP6", eth1,
           "/mode static /addr 2001:db8:1::1/64 /router-if /rt 2001:db8:2::/48@2001:db8:1::9");
    run_for(2 * ticks_per_second);
    introduce(eth0, "2001:db8::9", "2001:db8::1");
    introduce(eth1, "2001:db8:1::9", "2001:db8:1::1");
    const char* host = "2001:db8::9";
    const auto solicits = [&](const char* target) {
        return nd_frame(host, "ff02::1:ff00:5",
                        {.type = icmp6_type::neighbour_solicitation,
                         .target = addr_of(target),
                         .source_mac = neighbour_mac});
    };
    const struct {
        std::string frame;
        const char* back;
        const char* onward;
    } cases[] = {
        {udp_frame({host, "2001:db8:2::5"}, 9, 7, "x"), "", "2001:db8::9>2001:db8:2::5 udp 9>7"},
        {udp_frame({host, "2001:db8:2::5", 1}, 9, 7, "x"), "2001:db8::1>2001:db8::9 icmp 3/0", ""},
        {udp_frame({host, "2001:db8:2::5"}, 9, 7, std::string(1232, 'x')), "",
         "2001:db8::9>2001:db8:2::5 udp 9>7"},
        {udp_frame({host, "2001:db8:2::5"}, 9, 7, std::string(1233, 'x')),
         "2001:db8::1>2001:db8::9 icmp 2/0 500", ""},
        {udp_frame({host, "2001:db8:3::5"}, 9, 7, "x"), "2001:db8::1>2001:db8::9 icmp 1/0", ""},
        {udp_frame({host, "2001:db8:7::5"}, 9, 7, std::string(1231, 'x')),
         "fe80::ff:fe00:1>2001:db8::9 rd=(target=2001:db8::7 dest=2001:db8:7::5)", ""},
        {udp_frame({"::", "2001:db8:2::5"}, 9, 7, "x"), "", ""},
        {udp_frame({"2001:db8:1::1", "2001:db8:2::5"}, 9, 7, "x"), "", ""}, // from our own address
        {icmp_frame({host, "ff02::1"}, {icmp6_type::echo, 0, 5}, "x"),
         "2001:db8::1>2001:db8::9 icmp 129/0 5", ""},
        {icmp_frame({host, "::1"}, {icmp6_type::echo}, "x"), "", ""},
        {solicits("2001:db8:1::5"),
         "fe80::ff:fe00:1>2001:db8::9 na=(target=2001:db8:1::5) (rso=010)", ""},
        {solicits("2001:db8::5"), "", ""},
        {nd_frame(host, "ff02::2", {.type = icmp6_type::router_solicitation}),
         "fe80::ff:fe00:1>ff02::1 ra=(mo=00 lifetime=9000s reachable=30000ms retrans=1000ms) "
         "2001:db8::/64",
         ""},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(&c - cases);
        eth0.receive(c.frame);
        EXPECT_EQ(sent_on(eth0), c.back);
        EXPECT_EQ(sent_on(eth1), c.onward);
    }
}

TEST_F(ip6_stack, link_local_packets_stay_on_their_link) {
    start_ip6("/mode static /addr 2001:db8::1/64 /gw 2001:db8::9");
    attach("IP6", eth1, "/mode static /addr 2001:db8:1::1/64 /proxy-nd");
    run_for(2 * ticks_per_second);
    introduce(eth0, "2001:db8::9", "2001:db8::1");
    introduce(eth1, "2001:db8:1::9", "2001:db8:1::1");
    eth0.take();
    const nd_message from_afar{.type = icmp6_type::neighbour_solicitation,
                               .target = addr_of("2001:db8::5"),
                               .source_mac = neighbour_mac};
    const std::string frames[] = {
        icmp_frame({"2001:db8:1::9", "ff02::1:ff00:5", 254}, from_afar.header(),
                   from_afar.body().str()),
        udp_frame({"2001:db8:1::9", "ff02::fb"}, 9, 7, "x"),
        udp_frame({"2001:db8:1::9", "ff02::fb", 1}, 9, 7, "x"),
        udp_frame({"fe80::9", "2001:db8:2::5"}, 9, 7, "x"),
        nd_frame("2001:db8:1::9", "ff02::1:ff00:5",
                 {.type = icmp6_type::neighbour_solicitation,
                  .target = addr_of("fe80::5"),
                  .source_mac = neighbour_mac}),
    };
    for (const std::string& frame : frames) {
        SCOPED_TRACE(&frame - frames);
        eth1.receive(frame);
        EXPECT_EQ(sent_on(eth0), "");
        EXPECT_EQ(sent_on(eth1), "");
    }
}

TEST_F(ip6_stack, rejects_malformed_neighbour_discovery) {
    start("ip6", "IP6", "0 /xtrace");
    attach("IP6", eth0, "");
    const std::string target(16, 1), mac = bytes("01 020000000101");
    std::string fourteen;
    for (int i = 0; i < 14; ++i)
        fourteen += "\x63" + mac;
    const struct {
        const char* src;
        icmp_header header;
        std::string body;
        int reason;
    } cases[] = {
        {"fe80::9", {134, 1}, std::string(8, 0), 707},
        {"fe80::9", {135}, "short", 727},
        {"::", {135}, target + "\1" + mac, 730},
        {"fe80::9", {135}, target + bytes("0100 020000000101"), 728},
        {"fe80::9", {136}, target + "\2" + mac + "\2" + mac, 741},
        {"fe80::9", {133}, fourteen, 693},
        {"fe80::9", {200}, "", 767},
    };
    for (const auto& c : cases) {
        kernel.debug.clear();
        eth0.receive(icmp_frame({c.src, "ff02::1", 255}, c.header, c.body));
        EXPECT_HAS(kernel.debug, lib_string("ip6:icmp6 error (%i, %i)", c.header.type, c.reason));
    }
}

TEST_F(ip6_stack, follows_headers_and_reassembles_fragments) {
    start_quiet();
    const frame_ends ends{"2001:db8::9", "2001:db8::1"};
    const std::string echo =
        icmp_frame(ends, {icmp6_type::echo, 0, 5}, "0123456789abcdef").substr(54);
    const auto behind_options = [&](int count) {
        std::string headers;
        while (count--)
            headers += bytes(count ? "3c00 010400000000" : "3a00 010400000000");
        return headers + echo;
    };
    const std::string reply = "2001:db8::1>2001:db8::9 icmp 129/0 5";
    eth0.receive(ip_frame(ends, 60, behind_options(7)));
    EXPECT_EQ(sent_on(eth0), reply);
    eth0.receive(ip_frame(ends, 60, behind_options(8)));
    eth0.receive(ip_frame(ends, 44, fragment({60, 0, false, 1}, behind_options(7))));
    EXPECT_EQ(sent_on(eth0), "");

    for (const int offset : {16, 0, 0, 65528})
        eth0.receive(ip_frame(
            ends, 44, fragment({58, offset, offset != 16, 2}, echo.substr(offset % 65528, 8))));
    eth0.receive(ip_frame(ends, 44, fragment({58, 8, true, 3}, echo.substr(8, 8))));
    EXPECT_EQ(sent_on(eth0), "");
    eth0.receive(ip_frame(ends, 44, fragment({58, 8, true, 2}, echo.substr(8, 8))));
    EXPECT_EQ(sent_on(eth0), reply);
    eth0.receive(
        ip_frame(ends, 44, fragment({44, 0, false, 4}, fragment({58, 0, false, 4}, echo))));
    EXPECT_EQ(sent_on(eth0), reply);
    run_for(374);
    EXPECT_TRUE(mem_client_count_is("ip6_packet_fragment", 1));
    run_for(1);
    EXPECT_TRUE(mem_client_count_is("ip6_packet_fragment", 0));

    introduce(eth0, "2001:db8::8", "2001:db8::1");
    socket_end own(ip6(), socket_type::datagram);
    own.send(socket_event_sendto{addr_of("2001:db8::8"), 9, packet(std::string(2992, 'x'))});
    EXPECT_EQ(sent_on(eth0), "2001:db8::1>2001:db8::8 1232@0+, 2001:db8::1>2001:db8::8 1232@1232+, "
                             "2001:db8::1>2001:db8::8 536@2464");
}

TEST_F(ip6_stack, a_flood_of_first_fragments_leaves_room_for_other_senders) {
    start_quiet();
    const auto answers = [&](const char* src, uint32_t number) {
        const frame_ends ends{src, "2001:db8::1"};
        const std::string echo = icmp_frame(ends, {icmp6_type::echo, 0, 5}, "01234567").substr(54);
        for (const int offset : {0, 8})
            eth0.receive(ip_frame(ends, 44,
                                  fragment({58, offset, !offset, number}, echo.substr(offset, 8))));
        return str::contains(sent_on(eth0), "icmp 129/0");
    };
    const frame_ends endless{"2001:db8::9", "2001:db8::1"};
    for (uint32_t number = 0; number < 128; ++number)
        eth0.receive(ip_frame(endless, 44, fragment({58, 0, true, number}, "fragment")));
    EXPECT_FALSE(answers("2001:db8::9", 128));
    introduce(eth0, "2001:db8::8", "2001:db8::1");
    EXPECT_TRUE(answers("2001:db8::8", 0));
}

TEST_F(ip6_stack, a_ping_accepts_only_the_answer_to_its_last_request) {
    start_quiet();
    socket_end own(ip6(), &socket_provider::create_icmp_socket);
    own.send(socket_event_connect{addr_of("2001:db8::9")});
    own.send(icmp_socket_event_echo{packet("old"), 1});
    own.send(icmp_socket_event_echo{packet("new"), 1});
    for (const std::string& request : eth0.take())
        eth0.receive(icmp_frame({"2001:db8::7", "2001:db8::1"}, {icmp6_type::time_exceeded},
                                request.substr(14)));
    EXPECT_EQ(own.received(), "ICMP_SOCKET_TTL_EX");
    own.send(socket_event_connect{addr_of("::1")});
    own.send(icmp_socket_event_echo{packet("local")});
    EXPECT_EQ(own.last<icmp_socket_echo_resp>().data.str(), "local");
}

TEST_F(ip6_stack, the_form_of_an_interface_has_rows) {
    start_ip6("/mode static /addr 2001:db8::1/48 /rt ::/0@fe80::9");
    EXPECT_TRUE(shows(" route dump 1", " ::/0 > if=1 gw=fe80::9 type=1 flag=C"));
    command(
        "IP6",
        "ETH0 form /mode static /a-a-0 2001%3Adb8%3A%3A2 /a-p-0 129 /a-a-1 2001:db8::1 /a-p-1 48 "
        "/r-a-1 ::%2F0 /r-g-1 fe80::9 /r-a-2 2001:db8:: /r-g-2 fe80::8 /r-a-3 /r-g-3 "
        "/r-a-4 2001:db8:1O:: /r-g-4 fe80::7 /r-a-5 2001:db8:10:20:21a:2bff:fe3c:4d5e%2F128 "
        "/r-g-5 2001:db8:10:30:21a:2bff:fe3c:4d5f");
    EXPECT_EQ(stored, "rem IP6 ETH0 /mode /rt /addr\nadd IP6 ETH0 /mode static /rt "
                      "::/0@fe80::9,2001:db8::/128@fe80::8,"
                      "2001:db8:10:20:21a:2bff:fe3c:4d5e/128@2001:db8:10:30:21a:2bff:fe3c:4d5f "
                      "/addr 2001:db8::1/48,2001:db8::2/64\nwrite\nactivate\n");
    const size_t added = stored.find("/mode static");
    line("IP6 ethif ETH0 " + stored.substr(added, stored.find('\n', added) - added));
    EXPECT_TRUE(shows("ETH0 xml-info", "<route addr=\"2001:db8::/128\" gw=\"fe80::8\"/>") &&
                shows("ETH0 xml-info", "addr=\"2001:db8:10:20:21a:2bff:fe3c:4d5e/128\""));
    line("IP6 ethif ETH0 /router-if");
    EXPECT_TRUE(shows("ETH0 xml-info", "reset=\"true\"") &&
                shows("ETH0 icmp vars dump", "is_router=0"));
    EXPECT_FALSE(shows(" route dump", "2001:db8"));

    std::string eleven = "::1";
    for (int i = 0; i < 10; ++i)
        eleven += ",::2";
    EXPECT_EQ(read_ip6_addr_list(eleven.substr(4)).size(), 10u);
    EXPECT_TRUE(read_ip6_addr_list(eleven).empty() &&
                read_ip6_route_list("::/0@::1,2001:db8::/32").empty());
}

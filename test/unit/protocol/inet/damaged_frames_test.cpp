// Sends a valid frame of each kind, truncated at every byte and with every byte changed. The
// program must not end, and no objects may be left.
#include "common/protocol/inet/core/checksum.h"
#include "common/protocol/inet/dns_event.h"
#include "common/protocol/inet/ip4/ethernet/arp.h"
#include "common/protocol/inet/ip6/ip6_fragments.h"
#include "test/unit/hex.h"
#include "test/unit/protocol/inet/frames.h"

#include <gtest/gtest.h>

using namespace tarv_os;

namespace {

template <class Take>
void for_each_damage(const std::string& good, Take take) {
    for (size_t at = 0; at < good.size(); ++at) {
        take(good.substr(0, at));
        for (const char bits : {0x01, 0x04, -1}) {
            std::string changed = good;
            changed[at] ^= bits;
            take(changed);
        }
    }
}

class damaged_frames : public testing::Test, protected ip_rig {
protected:
    damaged_frames() {
        start_ip4("/addr 192.0.2.1 /dns 192.0.2.9 /proxy-arp /check-arp", "/udp-trace /tcp-trace");
        start("ip6", "IP6", "0 LOG /xtrace");
        attach("IP6", eth0, "/mode static /addr 2001:db8::1/64 /proxy-nd");
        attach("IP0", eth1, "/addr 198.51.100.1 /mtu 576");
        run_for(2 * ticks_per_second);
    }
    ~damaged_frames() override {
        eth0.wire = eth1.wire = [](const std::string&) {};
        run_for(700 * ticks_per_second);
        for (const char* name :
             {"arp_entry", "ip_fq", "ip6_packet_fragment", "ip6_nde", "ip_deferred_log",
              "tcp_socket", "tcp_data", "tcp_fragment", "udp_data", "dns_req"})
            EXPECT_TRUE(mem_client_count_is(name, 0)) << name;
    }

    void damage(const std::string& frame) {
        for_each_damage(frame, [&](const std::string& bad) { eth0.receive(bad); });
    }
    // Makes a frame with a correct checksum.
    static std::string sealed(const std::string& bytes, const frame_ends& ends, uint8_t protocol,
                              int offset) {
        packet message(bytes);
        store_checksum(message, offset, 0);
        return checksummed_frame(ends, protocol, message, offset);
    }
    void damage_behind_checksum(const std::string& frame, const frame_ends& ends, uint8_t protocol,
                                int offset) {
        damage(frame);
        for_each_damage(
            frame.substr(str::contains(ends.src, ":") ? 54 : 34),
            [&](const std::string& bad) { eth0.receive(sealed(bad, ends, protocol, offset)); });
    }
};

} // namespace

TEST_F(damaged_frames, of_tcp_and_udp) {
    for (const auto& [stack, ends] :
         {std::pair(&ip4(), frame_ends{"192.0.2.9", "192.0.2.1"}),
          std::pair(&ip6(), frame_ends{"2001:db8::9", "2001:db8::1"})}) {
        socket_end datagrams(*stack, socket_type::datagram), listener(*stack, socket_type::stream);
        datagrams.bind(7);
        listener.listen(80);
        damage_behind_checksum(udp_frame(ends, 9, 7, "data"), ends, ip_protocol::udp, 6);

        const tcp_header syn{.src_port = 9,
                             .dst_port = 80,
                             .seq = {5000},
                             .syn = true,
                             .window = 9000,
                             .max_segment_size = 500};
        damage_behind_checksum(tcp_frame(ends, syn), ends, ip_protocol::tcp,
                               tcp_header::checksum_offset);
        listener.release();

        // Each frame goes to a new connection with unacknowledged data.
        const tcp_header data{.src_port = 9,
                              .dst_port = 80,
                              .seq = {5001},
                              .ack_seq = {1003},
                              .ack = true,
                              .window = 9000};
        const size_t headers = stack == &ip4() ? 34 : 54;
        for_each_damage(
            tcp_frame(ends, data, "data").substr(headers),
            [&, stack = stack, ends = ends](const std::string& bad) {
                socket_end port(*stack, socket_type::stream), own(*stack, socket_type::stream);
                port.listen(80);
                eth0.receive(tcp_frame(ends, syn));
                port.send(socket_event_accept{&own.its_socket()});
                eth0.receive(tcp_frame(ends, {.src_port = 9,
                                              .dst_port = 80,
                                              .seq = {5001},
                                              .ack_seq = {1001},
                                              .ack = true,
                                              .window = 9000}));
                own.send(socket_event_send{packet("ours")});
                ASSERT_EQ(own.received(), "SOCKET_ACCEPT_COMPLETE SOCKET_SEND_RESULT");
                eth0.receive(sealed(bad, ends, ip_protocol::tcp, tcp_header::checksum_offset));
                run_for(ticks_per_second);
            });
    }
}

TEST_F(damaged_frames, of_ipv4) {
    const frame_ends ends{"192.0.2.9", "192.0.2.1"};
    damage(arp_frame(arp_message::request, "192.0.2.9", "192.0.2.1"));
    const std::string echo = icmp_frame(ends, icmp_header::echo(8, 1, 1), "data");
    damage_behind_checksum(echo, ends, ip_protocol::icmp, 2);
    damage_behind_checksum(icmp_frame(ends, {11}, echo.substr(14)), ends, ip_protocol::icmp, 2);
    for (const char* dst : {"192.0.2.1", "198.51.100.9"}) {
        const ip4_header fragment{.more_fragments = true,
                                  .offset = 8,
                                  .ttl = 2,
                                  .protocol = ip_protocol::udp,
                                  .src = ip4_addr::parse(ends.src),
                                  .dst = ip4_addr::parse(dst),
                                  .options = {1, 1, 1, 0}};
        const std::string frame = ip4_frame(fragment, std::string(600, 'x'));
        for_each_damage(frame.substr(14, fragment.length()), [&](const std::string& bad) {
            packet datagram(bad + frame.substr(14 + fragment.length()));
            store_checksum(datagram, 10, 0);
            store_checksum(datagram, 10,
                           internet_checksum(datagram.copy_head((datagram.str()[0] & 0xf) * 4)));
            eth0.receive(frame.substr(0, 14) + datagram.str());
        });
    }
}

TEST_F(damaged_frames, of_ipv6) {
    const frame_ends ends{"fe80::9", "2001:db8::1", 255};
    const nd_message messages[] = {
        {.type = icmp6_type::router_solicitation, .source_mac = neighbour_mac},
        {.type = icmp6_type::router_advertisement,
         .router_lifetime = 30,
         .source_mac = neighbour_mac,
         .mtu = 1500,
         .prefixes = {{addr_of("2001:db8:1::"), 64, true, true, {20, 40}}}},
        {.type = icmp6_type::neighbour_solicitation,
         .target = addr_of(ends.dst),
         .source_mac = neighbour_mac},
        {.type = icmp6_type::neighbour_advertisement,
         .target = addr_of(ends.src),
         .target_mac = neighbour_mac},
        {.type = icmp6_type::redirect, .redirected = "quoted"},
    };
    for (const nd_message& message : messages)
        damage_behind_checksum(nd_frame(ends.src, ends.dst, message), ends, ip_protocol::icmp6, 2);
    eth0.receive(nd_frame(ends.src, ends.dst,
                          {.type = icmp6_type::router_advertisement,
                           .router_lifetime = 1,
                           .reachable_ms = 1,
                           .retrans_ms = 1}));
    damage_behind_checksum(icmp_frame(ends, {icmp6_type::echo}, "data"), ends, ip_protocol::icmp6,
                           2);
    damage(ip_frame(ends, 0, bytes("2c00 010400000000 1100 0009 00000001") + "fragment"));
}

TEST_F(damaged_frames, of_a_name_server) {
    start("dns", "DNS0", "0 IP0 /trace");
    eth0.receive(arp_frame(arp_message::request, "192.0.2.9", "192.0.2.1"));
    const std::string response =
        bytes("8180 0001 0003 0001 0001 0161 076578616d706c65 00 0021 0001"
              "c00c 0021 0001 0000003c 000a 0001 0002 13c4 0162 c00e"
              "c00c 0023 0001 0000003c 000d 0001 0002 0175 03452b73 0121 00"
              "c00c 000f 0001 0000003c 0004 000a c00c"
              "c00e 0006 0001 0000003c 0018 c00c c00e 0000000700000002000000030000000400000005"
              "c00c 0001 0001 0000003c 0004 c0000209");
    size_t asked = 0;
    for_each_damage(response, [&](const std::string& bad) {
        tell("DNS0", module_event_cmd{.data = packet("query a.example 33")});
        ++asked;
        eth0.receive(udp_frame({"192.0.2.9", "192.0.2.1"}, 53, 2051,
                               eth0.take().back().substr(42, 2) + bad));
    });
    run_for(5 * ticks_per_second);
    EXPECT_EQ(admin.events.size(), asked);
}

// TCP and UDP in unusual situations.
#include "common/os/log_events.h"
#include "common/protocol/inet/ip4/ethernet/arp.h"
#include "test/unit/expect_has.h"
#include "test/unit/protocol/inet/frames.h"

#include <gtest/gtest.h>

using namespace tarv_os;

namespace {

// Our sequence numbers start at 1000, the peer's at 5000.
class ip_transport : public testing::Test, protected ip_rig {
protected:
    static constexpr frame_ends from_peer{"192.0.2.9", "192.0.2.1"};

    explicit ip_transport(const char* options = "") {
        start_ip4("/addr 192.0.2.1", options);
        announce_peer();
    }
    void announce_peer() {
        eth0.receive(arp_frame(arp_message::request, "192.0.2.9", "192.0.2.1"));
        eth0.take();
    }
    void segment(tcp_header header, std::string_view data = {}) {
        header.src_port = header.src_port ? header.src_port : 9;
        header.dst_port = 80;
        eth0.receive(tcp_frame(from_peer, header, data));
    }
    void ack(uint32_t number, uint16_t window = 9000) {
        segment({.seq = {5001}, .ack_seq = {number}, .ack = true, .window = window});
    }
    std::string segments() { // describes the segments that TCP has sent, without addresses
        std::string sent = sent_on(eth0);
        for (const std::string_view ends = "192.0.2.1>192.0.2.9 tcp ";
             sent.find(ends) != sent.npos;)
            sent.erase(sent.find(ends), ends.size());
        return sent;
    }
    void connect(socket_end& own, uint16_t window = 9000) {
        own.bind(80);
        own.send(socket_event_connect{addr_of("192.0.2.9"), 9});
        segment({.seq = {5000}, .ack_seq = {1001}, .syn = true, .ack = true, .window = window});
        EXPECT_EQ(own.received(), "SOCKET_CONNECT_COMPLETE");
        eth0.take();
    }
};

class ip_transport_with_few_ports : public ip_transport {
protected:
    ip_transport_with_few_ports()
        : ip_transport(
              "/rtp-base 2050 /rtp-range 128 /udp-nat-base 2180 /udp-nat-range 63354 /tcp-log") {}
};

} // namespace

TEST_F(ip_transport, data_and_fin_wait_for_the_handshake) {
    socket_end listener(ip4(), socket_type::stream), own(ip4(), socket_type::stream);
    listener.listen(80);
    segment({.seq = {5000}, .syn = true, .window = 9000});
    listener.send(socket_event_listen_assign{&own.its_socket()});
    own.send(socket_event_send{packet("early")});
    EXPECT_EQ(segments(), "");
    EXPECT_EQ(own.its_socket().remote_port, 9);
    own.send(socket_event_accept{});
    own.send(socket_event_send{packet("!")});
    ack(1000); // an ACK from a peer that hasn't seen our SYN
    ack(1002);
    run_for(25);
    EXPECT_EQ(segments(), "S. seq 1000 ack 5001 len 0, R seq 1000 ack 0 len 0, R seq 1002 ack 0 "
                          "len 0, S. seq 1000 ack 5001 len 0");
    ack(1001);
    EXPECT_EQ(segments(), ". seq 1001 ack 5001 len 6");
    EXPECT_EQ(own.received(), "SOCKET_SEND_RESULT SOCKET_SEND_RESULT SOCKET_ACCEPT_COMPLETE");
}

TEST_F(ip_transport, nothing_is_sent_after_the_users_shutdown) {
    socket_end own(ip4(), socket_type::stream);
    connect(own);
    own.send(socket_event_shutdown{});
    ack(1002);
    own.send(socket_event_shutdown{});
    own.send(socket_event_send{packet("late")});
    EXPECT_EQ(segments(), "F. seq 1001 ack 5001 len 0");
    run_for(60 * ticks_per_second);
    EXPECT_EQ(own.received() + segments(), "SOCKET_SHUTDOWN");
    EXPECT_EQ(own.last<socket_event_shutdown>().error, 0u);
}

// Both sides close, and our FIN was lost. While it is retransmitted, nothing else is sent.
TEST_F(ip_transport, the_peers_fin_is_acknowledged_once_ours_has_arrived) {
    socket_end own(ip4(), socket_type::stream);
    connect(own);
    own.send(socket_event_shutdown{});
    run_for(25);
    eth0.take();
    segment({.seq = {5001}, .ack_seq = {1001}, .fin = true, .ack = true, .window = 9000});
    EXPECT_EQ(segments(), "");
    segment({.seq = {5002}, .ack_seq = {1002}, .ack = true, .window = 8999});
    EXPECT_EQ(segments(), ". seq 1002 ack 5002 len 0");
}

TEST_F(ip_transport, a_user_is_notified_of_data_kept_back_by_a_closed_window) {
    for (const bool closes : {false, true}) {
        socket_end own(ip4(), socket_type::stream);
        connect(own, 0);
        own.send(socket_event_send{packet("kept")});
        run_for(25 + 50);
        EXPECT_EQ(
            segments(),
            ". seq 1001 ack 5001 len 0, . seq 1000 ack 5001 len 0, . seq 1000 ack 5001 len 0");
        own.forget();
        // A peer that answers probes may keep its window closed.
        for (int minute = 0; minute < 20; ++minute) {
            run_for(60 * ticks_per_second);
            announce_peer();
            segment({.seq = {5001}, .ack_seq = {1001}, .ack = true});
        }
        EXPECT_EQ(own.received(), "");
        if (closes) {
            segment({.seq = {5001}, .ack_seq = {1001}, .fin = true, .ack = true});
            own.send(socket_event_shutdown{});
        }
        run_for((closes ? 120 : 300) * ticks_per_second);
        EXPECT_EQ(own.last<socket_event_shutdown>().error, socket_event_shutdown::lost);
        announce_peer();
    }
}

// Each acknowledgement arrives after the timeout, so the round trip is never measured.
TEST_F(ip_transport, a_slow_line_gets_each_segment_twice_and_stays_connected) {
    socket_end own(ip4(), socket_type::stream);
    connect(own);
    for (uint32_t seq = 1001; seq <= 1006; ++seq) {
        own.send(socket_event_send{packet("!")});
        run_for(30);
        ack(seq + 1);
        EXPECT_EQ(segments(),
                  lib_string(". seq %u ack 5001 len 1, . seq %u ack 5001 len 1", seq, seq));
    }
}

// The peer acknowledges everything once a round trip, which takes 4 or 24 ticks. In the eighth one,
// the first segment is lost.
TEST_F(ip_transport, a_loss_slows_the_sender_down) {
    constexpr int segment_size = 1460;
    socket_end own(ip4(), socket_type::stream);
    connect(own, 65535);
    own.send(socket_event_send{packet(std::string(80 * segment_size, 'x'))});
    std::vector<size_t> flights; // number of segments sent in each round trip
    uint32_t next = 1001;
    for (int ticks : {4, 24, 4, 24, 4, 24, 4, 24, 4, 4, 4, 4, 4, 4, 4, 4}) {
        run_for(ticks);
        flights.push_back(eth0.take().size());
        if (flights.size() == 8) {
            for (; eth0.take().empty() && ticks < 100; ++ticks)
                run_for(1);
            EXPECT_EQ(ticks, 26); // more than the longest round trip, because they vary
        }
        const uint32_t before = next;
        next += flights.back() * segment_size;
        ack(next, 65535);
        ack(before, 0); // arrives late, so its closed window no longer counts
    }
    EXPECT_EQ(flights, (std::vector<size_t>{2, 3, 4, 5, 6, 7, 8, 9, 1, 2, 3, 4, 5, 6, 6, 6}));
}

TEST_F(ip_transport, a_busy_user_does_not_delay_probes) {
    socket_end own(ip4(), socket_type::stream);
    connect(own, 0);
    size_t probes = 0; // counts segments with an old sequence number, which a peer must answer
    for (int half_second = 0; half_second < 60; ++half_second) {
        own.send(socket_event_send{packet("x")});
        run_for(ticks_per_second / 2);
        probes += str::contains(segments(), "seq 1000 ");
    }
    EXPECT_EQ(probes, 5u); // after 0.5, 1.5, 3.5, 7.5 and 15.5 seconds
}

TEST_F(ip_transport, a_peer_may_reduce_its_window) {
    socket_end own(ip4(), socket_type::stream);
    connect(own);
    own.send(socket_event_send{packet("under way")});
    for (int minute = 0; minute < 10; ++minute) {
        announce_peer();
        ack(1001, 0);
        run_for(60 * ticks_per_second);
    }
    EXPECT_EQ(own.received(), "SOCKET_SEND_RESULT");
    announce_peer();
    ack(1001);
    run_for(25);
    EXPECT_EQ(segments(), ". seq 1001 ack 5001 len 9");
}

TEST_F(ip_transport, data_is_reordered_and_returned_in_the_requested_amounts) {
    socket_end own(ip4(), socket_type::stream);
    connect(own);
    const auto data = [&](uint32_t seq, const char* bytes, bool fin = false) {
        segment({.seq = {seq}, .ack_seq = {1001}, .fin = fin, .ack = true, .window = 9000}, bytes);
    };
    const auto read = [&](int count) {
        own.send(socket_event_recv{count});
        const auto& result = own.last<socket_event_recv_result>();
        return result.data.str() + (result.result == result.closed ? " closed" : "");
    };
    data(5009, "89", true);
    data(5004, "3456");
    data(5001, "01234");
    data(5001, "0");
    data(5007, "678");
    data(5009, "89", true);
    EXPECT_EQ(segments(),
              ". seq 1001 ack 5001 len 0, . seq 1001 ack 5001 len 0, . seq 1001 ack 5008 len 0, "
              ". seq 1001 ack 5008 len 0, . seq 1001 ack 5011 len 0, . seq 1001 ack 5012 len 0");
    EXPECT_EQ(read(4), "0123");
    EXPECT_EQ(read(6), "456789");
    EXPECT_EQ(read(1), " closed");
}

TEST_F(ip_transport, the_peer_is_notified_when_a_slow_user_has_read) {
    socket_end own(ip4(), socket_type::stream);
    connect(own);
    segment({.seq = {5001}, .ack_seq = {1001}, .ack = true, .window = 9000},
            std::string(5000, 'x'));
    EXPECT_EQ(segments(), ". seq 1001 ack 10001 len 0");
    own.send(socket_event_recv{5000});
    EXPECT_EQ(segments(), ". seq 1001 ack 10001 len 0"); // announces the larger window
}

TEST_F(ip_transport, tiny_segments_take_little_memory) {
    for (const uint32_t step : {1, 2}) {
        socket_end own(ip4(), socket_type::stream);
        connect(own);
        for (uint32_t seq = 5002; seq < 5002 + 3000; seq += step)
            segment({.seq = {seq}, .ack_seq = {1001}, .ack = true, .window = 9000}, "x");
        EXPECT_TRUE(mem_client_count_is("tcp_fragment", step == 1 ? 1 : 100));
        EXPECT_LE(mem_init("buffer", 0).live(), 200u);
    }
}

TEST_F(ip_transport, a_listener_resets_connections_from_before_a_restart) {
    socket_end listener(ip4(), socket_type::stream);
    listener.listen(80);
    ack(1001);
    EXPECT_EQ(segments(), "R seq 1001 ack 0 len 0");
    EXPECT_EQ(listener.received(), "");
}

TEST_F(ip_transport, a_full_backlog_keeps_the_offered_request) {
    socket_end listener(ip4(), socket_type::stream), own(ip4(), socket_type::stream),
        udp_socket(ip4(), socket_type::datagram);
    listener.listen(80);
    for (uint16_t port = 1; port <= 101; ++port)
        segment({.src_port = port, .seq = {5000}, .syn = true});
    EXPECT_TRUE(mem_client_count_is("tcp_data", 100));
    listener.send(socket_event_accept{&own.its_socket()});
    EXPECT_EQ(own.its_socket().remote_port, 1);
    EXPECT_EQ(listener.last<socket_event_listen_result>().remote_port, 3);
    eth0.take();
    for (socket_end* unfit : {&own, &udp_socket, &listener}) {
        listener.send(socket_event_accept{&unfit->its_socket()});
        EXPECT_EQ(segments(), "R. seq 0 ack 5001 len 0");
    }
}

TEST_F(ip_transport, a_new_connection_replaces_a_lingering_one) {
    for (int round = 0; round < 2; ++round) {
        socket_end own(ip4(), socket_type::stream);
        connect(own);
        own.send(socket_event_shutdown{});
        segment({.seq = {5001}, .ack_seq = {1002}, .fin = true, .ack = true});
        EXPECT_EQ(own.received(), "SOCKET_SHUTDOWN");
    }
    EXPECT_TRUE(mem_client_count_is("tcp_socket", 1));
}

TEST_F(ip_transport, limits_the_number_of_lingering_connections) {
    socket_end listener(ip4(), socket_type::stream);
    listener.listen(80);
    for (int i = 0; i < 4200; ++i) {
        socket_end client(ip4(), socket_type::stream), own(ip4(), socket_type::stream);
        client.send(socket_event_connect{addr_of("127.0.0.1"), 80});
        listener.send(socket_event_accept{&own.its_socket()});
        listener.forget();
        own.send(socket_event_shutdown{});
        client.send(socket_event_shutdown{});
    }
    EXPECT_TRUE(mem_client_count_is("tcp_socket", 4096 + 1));
    run_for(31 * ticks_per_second);
    EXPECT_TRUE(mem_client_count_is("tcp_socket", 1));
}

TEST_F(ip_transport, a_client_may_reconnect_from_the_same_port) {
    for (const bool resets : {false, true}) {
        socket_end listener(ip4(), socket_type::stream), own(ip4(), socket_type::stream);
        listener.listen(80);
        segment({.seq = {5000}, .syn = true, .window = 9000});
        listener.send(socket_event_accept{&own.its_socket()});
        ack(1001);
        own.send(socket_event_shutdown{});
        segment({.seq = {5001}, .ack_seq = {1002}, .fin = true, .ack = true});
        own.release();
        listener.forget();
        segment({.seq = {5000}, .syn = true}); // a late SYN of the old connection
        EXPECT_EQ(listener.received(), "");
        if (resets)
            segment({.seq = {5002}, .rst = true});
        segment({.seq = {resets ? 4000u : 5003u}, .syn = true});
        EXPECT_EQ(listener.received(), "SOCKET_LISTEN_RESULT");
        listener.send(socket_event_accept{});
    }
}

TEST_F(ip_transport, a_chosen_port_is_not_the_one_to_connect_to) {
    constexpr uint16_t first_chosen_port = 2049;
    socket_end listener(ip4(), socket_type::stream), client(ip4(), socket_type::stream);
    listener.listen(first_chosen_port);
    client.send(socket_event_connect{addr_of("192.0.2.1"), first_chosen_port});
    EXPECT_EQ(listener.received(), "SOCKET_LISTEN_RESULT");
}

TEST_F(ip_transport, a_checksum_of_zero_is_valid) {
    start_ip6();
    socket_end listener(ip6(), socket_type::stream), own(ip4(), socket_type::datagram);
    listener.listen(80);
    const auto syn = [](uint16_t window) {
        return tcp_frame({"2001:db8::9", "2001:db8::1"},
                         {.src_port = 9, .dst_port = 80, .syn = true, .window = window});
    };
    std::string unchecked = syn(0);
    const auto checksum =
        static_cast<uint16_t>(uint8_t(unchecked[70]) << 8 | uint8_t(unchecked[71]));
    eth0.receive(unchecked.replace(70, 2, 2, 0));
    EXPECT_EQ(listener.received(), "");
    eth0.receive(syn(checksum));
    EXPECT_EQ(listener.received(), "SOCKET_LISTEN_RESULT");

    const auto checksum_for = [&](const std::string& data) {
        own.send(socket_event_sendto{addr_of("192.0.2.9"), 9, packet(data)});
        return eth0.take().back().substr(40, 2);
    };
    EXPECT_EQ(checksum_for(checksum_for(std::string(2, 0))), "\xff\xff");
}

TEST_F(ip_transport, datagrams_wait_for_credits) {
    socket_end own(ip4(), socket_type::datagram);
    EXPECT_EQ(own.bind(0), 2051);
    own.send(socket_event_connect{});
    EXPECT_EQ(own.bind(2051, addr_of("192.0.2.1")), 2051);
    for (int number = 0; number < 257; ++number)
        eth0.receive(udp_frame(from_peer, 9, 2051, std::to_string(number)));
    EXPECT_HAS(kernel.debug, "UDP recv queue overflow 192.0.2.9:9->192.0.2.1:2051");
    for (int credits = 0; credits < 257; ++credits)
        own.send(socket_event_recv{});
    EXPECT_EQ(own.last<socket_event_recvfrom_result>().data.str(), "255");
    eth0.receive(udp_frame(from_peer, 9, 2051, "at once"));
    EXPECT_EQ(own.last<socket_event_recvfrom_result>().data.str(), "at once");

    own.send(socket_event_sendto{addr_of("192.0.2.9"), 9, packet(std::string(65535 - 27, 'x'))});
    EXPECT_EQ(sent_on(eth0), "");
}

TEST_F(ip_transport, a_listening_port_assigns_each_peer_to_its_own_socket) {
    socket_end listener(ip4(), socket_type::datagram),
        own(ip4(), socket_type::datagram, socket_option::auto_recv);
    listener.listen(7);
    for (const uint16_t port : {1, 2, 1, 2})
        eth0.receive(udp_frame(from_peer, port, 7, "x"));
    listener.send(socket_event_accept{&own.its_socket()});
    listener.send(socket_event_accept{});
    eth0.receive(udp_frame(from_peer, 1, 7, "x"));
    EXPECT_EQ(own.received(),
              "SOCKET_ACCEPT_COMPLETE SOCKET_RECV_RESULT SOCKET_RECV_RESULT SOCKET_RECV_RESULT");
    EXPECT_EQ(listener.received(), "SOCKET_LISTEN_RESULT SOCKET_LISTEN_RESULT");
    EXPECT_TRUE(mem_client_count_is("udp_data", 0));
}

TEST_F(ip_transport_with_few_ports, running_out_of_ports_raises_an_alarm) {
    run_for(ticks_per_second);
    std::list<socket_end> sockets;
    const auto next_port = [&](socket_type type) {
        return sockets.emplace_back(ip4(), type).bind(0);
    };
    for (int port = 2052; port <= 2178; port += 2)
        EXPECT_EQ(next_port(socket_type::rtp), port);
    EXPECT_EQ(next_port(socket_type::rtp), 2050);
    EXPECT_EQ(next_port(socket_type::datagram), 2179);
    for (int twice = 0; twice < 2; ++twice) {
        EXPECT_EQ(next_port(socket_type::datagram), 0);
        sockets.back().send(socket_event_connect{});
    }
    run_for(ticks_per_second);
    EXPECT_EQ(log.last<log_event_alarm>().details.str(),
              R"(<range low-port="2050" high-port="65534" use="UDP"/>)");

    socket_end own(ip4(), socket_type::stream);
    connect(own);
    EXPECT_EQ(log.last<log_event_packet>().data.str(),
              lib_string("END %u TCP-Up   %-45s [192.0.2.9]:9", mem_stamp(&own.its_socket()),
                         "[192.0.2.1]:80"));
}

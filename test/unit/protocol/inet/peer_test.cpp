// Our stack against an independent one, over an unreliable wire.
#include "common/protocol/inet/ip_event.h"
#include "test/unit/protocol/inet/ip_rig.h"
#include "test/unit/protocol/inet/peer/other_stack.h"

#include <gtest/gtest.h>
#include <random>

using namespace tarv_os;

namespace {

std::string varied_bytes(size_t count, unsigned seed) {
    std::minstd_rand chance(seed);
    std::string bytes(count, 0);
    std::ranges::generate(bytes, [&] { return static_cast<char>(chance() >> 8); });
    return bytes;
}

// Our end of a TCP connection.
class stream_user final : public serial {
public:
    explicit stream_user(socket_provider& provider) : serial("USER"), provider_(provider) {}

    std::string to_send;
    bool closes = false;        // closes after it has sent everything
    bool waits_for_fin = false; // sends only after the other side has closed
    bool reads = true;
    std::string received;
    bool got_fin = false;
    std::optional<uint32_t> ended; // the error, once the connection has ended

    void connect(const ip_addr& to, uint16_t port) {
        send(*(connection_ = new_socket()), socket_event_connect{to, port});
    }
    void listen(uint16_t port) {
        send(*(listener_ = new_socket()), socket_event_bind{.port = port});
        send(*listener_, socket_event_listen{});
    }
    void work() {
        if (!connected_ || ended)
            return;
        if (reads && !got_fin && !std::exchange(asked_, true))
            send(*connection_, socket_event_recv{8000, socket_event_recv::partial});
        if (waits_for_fin && !got_fin)
            return;
        if (!to_send.empty() && std::exchange(has_room_, false)) {
            send(*connection_, socket_event_send{packet(to_send.substr(0, 50000))});
            to_send.erase(0, 50000);
        }
        if (to_send.empty() && std::exchange(closes, false))
            send(*connection_, socket_event_shutdown{});
    }

private:
    socket* new_socket() {
        return provider_.create_socket(socket_type::stream, 0, *this, 0, "USER", false);
    }

    void serial_event(serial*, event& e) override {
        connected_ |= e.is<socket_event_connect_complete, socket_event_accept_complete>();
        has_room_ |= e.is<socket_event_send_result>();
        if (e.is<socket_event_listen_result>()) {
            send(*listener_, socket_event_listen_cancel{});
            send(*listener_, socket_event_accept{connection_ = new_socket()});
            send(provider_, serial_event_close{listener_});
        } else if (const auto* result = e.as<socket_event_recv_result>()) {
            received += result->data.str();
            got_fin = result->result == result->closed;
            asked_ = false;
        } else if (const auto* down = e.as<socket_event_shutdown>()) {
            ended = down->error;
            send(provider_, serial_event_close{connection_});
        }
        work();
    }

    socket_provider& provider_;
    socket* listener_ = nullptr;
    socket* connection_ = nullptr;
    bool connected_ = false, asked_ = false, has_room_ = true;
};

struct family {
    const char* own;
    const char* other;
};

class with_another_stack : public testing::TestWithParam<family> {
protected:
    with_another_stack() {
        rig.kernel.random = 0xfffe0000; // sequence numbers wrap around during the test
        is_ip6() ? rig.start_ip6() : rig.start_ip4();
        rig.eth0.wire = [this](const std::string& frame) { carry(frame, false); };
    }
    ~with_another_stack() override {
        trouble = 0;
        pass_until([] { return false; }, 65);
        for (const char* name : {"tcp_socket", "tcp_data", "tcp_fragment", "udp_socket", "udp_data",
                                 "ip_fq", "ip6_packet_fragment"})
            EXPECT_TRUE(mem_client_count_is(name, 0)) << name;
    }

    static bool is_ip6() { return str::contains(GetParam().own, ":"); }
    static socket_provider& provider() { return is_ip6() ? ip_rig::ip6() : ip_rig::ip4(); }

    template <class Condition>
    bool pass_until(Condition done, uint32_t seconds = 200) {
        for (uint32_t left = seconds * ticks_per_second; left && !done(); --left) {
            ++now_;
            while (!under_way_.empty() && under_way_.begin()->first <= now_) {
                const auto [to_us, frame] = under_way_.extract(under_way_.begin()).mapped();
                to_us ? rig.eth0.receive(frame) : other.receive(frame);
            }
            other.tick();
            run_for(1);
        }
        return done();
    }

    ip_rig rig;
    // Percentage of frames that are lost. The same percentage is duplicated, delayed and damaged.
    unsigned trouble = 0;
    bool drops_theirs = false;

private:
    void carry(std::string frame, bool to_us) {
        const auto happens = [&] { return chance_() % 100 < trouble; };
        if (happens() || (to_us && drops_theirs))
            return;
        if (const size_t behind_ip_header = is_ip6() ? 54 : 34; happens() && frame.size() > 60)
            frame[behind_ip_header + chance_() % (frame.size() - behind_ip_header)] ^= 0x10;
        for (int copies = 1 + happens(); copies--;)
            under_way_.insert({now_ + 1 + (happens() ? chance_() % 5 : 0), {to_us, frame}});
    }

    std::minstd_rand chance_{16};
    uint32_t now_ = 0;
    std::multimap<uint64_t, std::pair<bool, std::string>>
        under_way_; // frames by the tick of their arrival

protected:
    other_stack other{[this](const std::string& frame) { carry(frame, true); }};
};

INSTANTIATE_TEST_SUITE_P(ip, with_another_stack,
                         testing::Values(family{"192.0.2.1", "192.0.2.9"},
                                         family{"2001:db8::1", "2001:db8::9"}),
                         [](const auto& row) { return row.index ? "v6" : "v4"; });

class streams_with_another_stack : public with_another_stack {
protected:
    void open(bool we_connect = true) {
        static uint16_t port = 5000;
        if (we_connect) {
            other.listen(++port);
            own.connect(addr_of(GetParam().other), port);
        } else {
            own.listen(++port);
            serial_queue_run();
            other.connect(GetParam().own, port);
        }
    }
    void send_from_both(size_t ours, size_t theirs) {
        own.to_send = ours_ = varied_bytes(ours, 1);
        other.to_send = theirs_ = varied_bytes(theirs, 2);
    }
    // After we have closed, the other side's FIN discards what we haven't read.
    void expect_all_to_arrive() {
        EXPECT_TRUE(pass_until([&] { return own.received.size() == theirs_.size(); }));
        own.closes = other.closes = true;
        own.work();
        EXPECT_TRUE(pass_until([&] { return own.ended && other.got_fin; }));
        EXPECT_TRUE(own.received == theirs_) << own.received.size();
        EXPECT_TRUE(other.received == ours_) << other.received.size();
        EXPECT_EQ(own.ended, 0u);
        EXPECT_FALSE(other.failed);
    }
    void exchange(bool we_connect, unsigned percent) {
        trouble = percent;
        send_from_both(200000, 200000);
        open(we_connect);
        expect_all_to_arrive();
    }
    void answer_after_its_fin(size_t bytes) {
        send_from_both(bytes, 100);
        own.waits_for_fin = own.closes = other.closes = true;
        open(false);
        expect_all_to_arrive();
    }

    stream_user own{provider()};

private:
    std::string ours_, theirs_;
};

INSTANTIATE_TEST_SUITE_P(ip, streams_with_another_stack,
                         testing::Values(family{"192.0.2.1", "192.0.2.9"},
                                         family{"2001:db8::1", "2001:db8::9"}),
                         [](const auto& row) { return row.index ? "v6" : "v4"; });

} // namespace

TEST_P(streams_with_another_stack, we_connect) {
    exchange(true, 0);
}
TEST_P(streams_with_another_stack, we_accept) {
    exchange(false, 0);
}
TEST_P(streams_with_another_stack, we_connect_over_a_bad_wire) {
    exchange(true, 5);
}
TEST_P(streams_with_another_stack, we_accept_over_a_bad_wire) {
    exchange(false, 5);
}
TEST_P(streams_with_another_stack, a_short_answer_after_its_fin) {
    answer_after_its_fin(2000);
}
TEST_P(streams_with_another_stack, a_long_answer_after_its_fin) {
    answer_after_its_fin(100000);
}

TEST_P(streams_with_another_stack, a_window_update_of_the_peer_is_lost) {
    send_from_both(150000, 0);
    other.reads = false;
    open();
    pass_until([] { return false; }, 10);
    EXPECT_EQ(other.received.size(), 0xffffu);
    drops_theirs = other.reads = true;
    pass_until([] { return false; }, 1);
    drops_theirs = false;
    expect_all_to_arrive();
}

TEST_P(streams_with_another_stack, our_user_stops_reading_for_a_minute) {
    send_from_both(0, 200000);
    own.reads = false;
    open();
    pass_until([] { return false; }, 60);
    EXPECT_FALSE(other.to_send.empty());
    own.reads = true;
    own.work();
    expect_all_to_arrive();
}

TEST_P(with_another_stack, a_large_datagram_in_each_direction) {
    const std::string data = varied_bytes(3000, 3);
    other.echo_datagrams(7);
    socket_end own(provider(), socket_type::datagram, socket_option::auto_recv);
    own.bind(0);
    own.send(socket_event_sendto{addr_of(GetParam().other), 7, packet(data)});
    ASSERT_TRUE(pass_until([&] { return own.events.size() == 2; }, 3));
    EXPECT_TRUE(own.last<socket_event_recvfrom_result>().data.str() == data);
}

TEST_P(with_another_stack, both_stacks_ping_each_other) {
    const std::string data = varied_bytes(57, 4);
    other.ping(GetParam().own, data);
    EXPECT_TRUE(pass_until([&] { return other.echoed == data; }, 3));

    socket_end own(provider(), &socket_provider::create_icmp_socket);
    own.send(socket_event_connect{addr_of(GetParam().other)});
    own.send(icmp_socket_event_echo{packet(data)});
    ASSERT_TRUE(pass_until([&] { return !own.events.empty(); }, 3));
    EXPECT_EQ(own.last<icmp_socket_echo_resp>().data.str(), data);
}

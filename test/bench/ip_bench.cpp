// The cost of sockets and buffers on the IP stack.
#include "test/bench/ratio.h"
#include "test/unit/protocol/inet/ip_rig.h"

using namespace tarv_os;

namespace {

// Uses any number of sockets on the stack's loopback addresses, and reads everything that arrives.
class loopback_user final : public serial {
public:
    loopback_user() : serial("USER") {}
    ~loopback_user() override {
        for (socket* own : sockets_) {
            send(*own, socket_event_shutdown{.abort = true});
            send(ip_rig::ip4(), serial_event_close{own});
        }
        serial_queue_run();
    }

    static ip_addr host(int number) { return ip_addr::v4(127, number >> 16, number >> 8, number); }

    socket& open(socket_type type, const ip_addr& addr, uint16_t port) {
        socket& made = create(type);
        send(made, socket_event_bind{addr, port});
        return made;
    }
    void listen() { send(open(socket_type::stream, {}, 80), socket_event_listen{}); }
    socket& connect(int number) {
        socket& made = open(socket_type::stream, host(number), 9);
        send_on(made, socket_event_connect{host(number), 80});
        return made;
    }
    void send_on(socket& own, event e) {
        send(own, std::move(e));
        serial_queue_run();
    }

    size_t received = 0;

private:
    socket& create(socket_type type) {
        return *sockets_.emplace_back(
            ip_rig::ip4().create_socket(type, socket_option::auto_recv, *this, 0, "BENCH", false));
    }
    void serial_event(serial* from, event& e) override {
        if (e.is<socket_event_listen_result>())
            send(*from, socket_event_accept{&create(socket_type::stream)});
        if (const auto* result = e.as<socket_event_recv_result>())
            received += result->data.length();
        if (e.is<socket_event_accept_complete, socket_event_recv_result>())
            send(*from, socket_event_recv{8000, socket_event_recv::partial});
    }

    std::vector<socket*> sockets_;
};

} // namespace

// Sends one byte and receives its acknowledgement.
static void ip_segment_among_many(benchmark::State& state) {
    ip_rig rig;
    rig.start_ip4();
    std::optional<loopback_user> user;
    socket* used = nullptr;
    const auto populate = [&](int count) {
        user.emplace().listen();
        for (int number = count / 2; number; --number) // each connection has two sockets
            used = &user->connect(number);
    };
    compare_among_many(state, populate,
                       [&] { user->send_on(*used, socket_event_send{packet("x")}); });
}
RATIO_BENCHMARK(ip_segment_among_many);

static void ip_datagram_among_many(benchmark::State& state) {
    ip_rig rig;
    rig.start_ip4();
    std::optional<loopback_user> user;
    socket* used = nullptr;
    const auto populate = [&](int count) {
        user.emplace();
        for (int number = count; number; --number)
            used = &user->open(socket_type::datagram, user->host(number), 7);
    };
    compare_among_many(state, populate, [&] {
        user->send_on(*used, socket_event_sendto{user->host(7), 7, packet("x")});
    });
}
RATIO_BENCHMARK(ip_datagram_among_many);

// Compares a megabyte sent in one call with a megabyte sent in a hundred calls.
static void ip_byte_of_a_long_send(benchmark::State& state) {
    ip_rig rig;
    rig.start_ip4();
    loopback_user user;
    user.listen();
    socket& connection = user.connect(1);
    const auto sending = [&](size_t size) {
        return [&, data = packet(std::string(size, 'x'))] {
            for (user.received = 0; user.received < 1'000'000;)
                user.send_on(connection, socket_event_send{data});
        };
    };
    auto in_one = sending(1'000'000), in_many = sending(10'000);
    compare_in_turns(state, 3, 20, [&](stopwatch& cost, stopwatch& reference) {
        cost.turns(1, in_one);
        reference.turns(1, in_many);
    });
}
RATIO_BENCHMARK(ip_byte_of_a_long_send);

// The cost of connections on a SIP transport.
#include "common/protocol/sip/transport/tsip_conn.h"
#include "test/bench/ratio.h"

using namespace tarv_os;

static void sip_connection_among_many(benchmark::State& state) {
    const auto peer = [](int n) {
        return sip_socket_addr{ip_addr::v4(10, n >> 16, n >> 8, n), sip_default_port()};
    };
    std::unique_ptr<tsip_conn_table> connections;
    const auto populate = [&](int count) {
        connections = std::make_unique<tsip_conn_table>();
        for (int n = 0; n < count; ++n)
            connections->add(tsip_direction::incoming, peer(n));
    };
    compare_among_many(state, populate, [&] {
        const tsip_conn* found = connections->find(tsip_direction::incoming, peer(7)).front();
        connections->move_to_end(*connections->find(found->ref));
    });
}
RATIO_BENCHMARK(sip_connection_among_many);

// A peer that sends byte by byte must not make the framer search its buffer again and again.
static void sip_stream_byte_by_byte(benchmark::State& state) {
    compare_lengths(state, [](int lines) {
        std::string message = "BYE sip:b@h SIP/2.0\r\n";
        while (lines--)
            message += "Subject: a line\r\n";
        return [message = message + "\r\n"] {
            sip_stream stream;
            for (const char& byte : message) {
                stream.put(packet(&byte, 1));
                benchmark::DoNotOptimize(stream.next());
            }
        };
    });
}
RATIO_BENCHMARK(sip_stream_byte_by_byte);

// The connection requests that wait at a listening socket. They are offered to its user one at a
// time.
#pragma once

#include "common/protocol/inet/core/socket_table.h"
#include "common/protocol/inet/tcp/tcp_segment.h"

#include <list>

namespace tarv_os {

class tcp_layer;
class tcp_socket;

struct tcp_data {
    MEM_CLASS(tcp_data, "tcp_data")
    socket_key ends; // addresses and ports of the connection, without the interface
    bool local_dst = false;
    tcp_segment segment;
};

class tcp_listener {
public:
    tcp_listener(tcp_layer& layer, tcp_socket& socket) : layer_(layer), socket_(socket) {}

    void start() { listening_ = true; }
    void cancel(); // drops all requests except the one on offer
    bool is_listening() const { return listening_; }

    void queue(tcp_data request);
    bool has_offer() const { return offered_; }
    enum class reply : uint8_t { now, later };
    // Moves the offered connection to `taker`, which answers the peer now, or later, when it gets
    // its own SOCKET_ACCEPT. If `taker` is null, refuses the connection.
    void answer_offer(tcp_socket* taker, reply when);

private:
    void offer_next();

    tcp_layer& layer_;
    tcp_socket& socket_;
    std::list<std::unique_ptr<tcp_data>> pending_;
    bool offered_ = false; // true while the first request is on offer
    bool listening_ = false;
};

} // namespace tarv_os

// The socket of a web server connection. Output waits in a queue, and is sent one piece at a time.
#pragma once

#include "common/lib/packet.h"
#include "common/os/serial_ptr.h"
#include "common/protocol/inet/socket.h"

namespace tarv_os {

class connection_socket {
public:
    connection_socket(serial& connection, socket_provider& provider)
        : connection_(connection), provider_(&provider) {}

    void accept(serial& listener, const char* name, bool trace);
    bool exists() const { return socket_; }
    bool is_open() const { return socket_ && !shut_down_; } // for both directions
    void keep_out_of_captures();

    void receive();
    void send(packet bytes); // null only continues sending what is queued
    void piece_sent();
    bool is_sending() const { return sending_; }
    size_t unsent() const { return unsent_; } // bytes in the queue

    void peer_closed() { shut_down_ = true; } // shut_down() must still be called
    void shut_down();
    void abort();
    void close(); // the last step

private:
    void send_event(event e);
    void send_next();

    serial& connection_; // receives the socket's events
    const serial_ptr<socket_provider> provider_;
    serial_ptr<socket> socket_;
    queue output_;
    size_t unsent_ = 0;
    bool sending_ = false;   // a SOCKET_SEND waits for its result
    bool shut_down_ = false; // by us or by the peer
};

} // namespace tarv_os

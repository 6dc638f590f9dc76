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
    bool is_open() const { return socket_ && !shut_down_; } // true while it can send and receive
    void keep_out_of_captures();

    void receive();
    void send(packet bytes); // queues bytes; null only continues sending the queue
    void piece_sent();
    bool is_sending() const { return sending_; }
    size_t unsent() const { return unsent_; } // number of bytes in the queue

    // Notes that the peer has closed; shut_down() must still be called.
    void peer_closed() { shut_down_ = true; }
    void shut_down();
    void abort();
    void close(); // returns the socket to its provider

private:
    void send_event(event e);
    void send_next();

    serial& connection_; // receives the socket's events
    const serial_ptr<socket_provider> provider_;
    serial_ptr<socket> socket_;
    queue output_;
    size_t unsent_ = 0;
    bool sending_ = false;   // true while a SOCKET_SEND waits for its result
    bool shut_down_ = false; // true once either side has closed the connection
};

} // namespace tarv_os

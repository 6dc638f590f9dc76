#include "common/protocol/http/connection_socket.h"

#include "common/protocol/inet/socket_event.h"

namespace tarv_os {

constexpr int http_receive_size = 8192;
constexpr int http_send_size = 8192;

void connection_socket::accept(serial& listener, const char* name, bool trace) {
    socket_ = provider_->create_socket(socket_type::stream, socket_option::keepalive, connection_,
                                       0, name, trace);
    connection_.send(listener, socket_event_accept{.socket = socket_});
}

void connection_socket::keep_out_of_captures() {
    if (socket_)
        socket_->options |= socket_option::pcap;
}

void connection_socket::send_event(event e) {
    if (socket_)
        connection_.send(*socket_, std::move(e));
}

void connection_socket::receive() {
    send_event(socket_event_recv{http_receive_size, socket_event_recv::partial});
}

void connection_socket::send(packet bytes) {
    if (bytes && is_open()) {
        unsent_ += bytes.length();
        output_.put_tail(std::move(bytes));
    }
    send_next();
}

void connection_socket::piece_sent() {
    sending_ = false;
    send_next();
}

void connection_socket::send_next() {
    if (sending_ || shut_down_ || output_.empty())
        return;
    packet bytes = output_.get();
    if (bytes.length() >= http_send_size) {
        packet rest = std::exchange(bytes, {});
        bytes = rest.take_head(http_send_size);
        output_.put_head(std::move(rest));
    }
    sending_ = true;
    unsent_ -= bytes.length();
    send_event(socket_event_send{std::move(bytes)});
}

void connection_socket::shut_down() {
    shut_down_ = true;
    send_event(socket_event_shutdown{});
}

void connection_socket::abort() {
    shut_down_ = true;
    send_event(socket_event_shutdown{.abort = true});
}

void connection_socket::close() {
    if (socket_)
        connection_.send(provider_.get(), serial_event_close{socket_.take()});
}

} // namespace tarv_os

#include "test/unit/rig/memory/memory_network.h"

namespace tarv_os {

static const socket_event_recv whatever_comes{INT32_MAX, socket_event_recv::partial};

memory_peer::~memory_peer() {
    serial_queue_run();
    host_.drop(socket_);
    host_.drop(listener_);
    serial_queue_run();
}

void memory_peer::open(serial_ptr<socket>& which, socket_type type) {
    host_.drop(which);
    which = host_.create_socket(type, socket_option::auto_recv, *this, 0, "PEER", false);
}

void memory_peer::send_request(event e) {
    if (socket_)
        send(*socket_, std::move(e));
    serial_queue_run();
}

void memory_peer::bind_datagrams(uint16_t port) {
    open(socket_, socket_type::datagram);
    send_request(socket_event_bind{.port = port});
}

void memory_peer::send_to(const memory_endpoint& to, std::string_view data) {
    send_request(socket_event_sendto{to.addr, to.port, packet(data)});
}

std::vector<memory_datagram> memory_peer::take_datagrams() {
    serial_queue_run();
    return std::exchange(datagrams_, {});
}

bool memory_peer::connect(const memory_endpoint& to) {
    connected_ = false;
    open(socket_, socket_type::stream);
    send_request(socket_event_connect{to.addr, to.port});
    return connected_;
}

void memory_peer::listen(uint16_t port) {
    open(listener_, socket_type::stream);
    send(*listener_, socket_event_bind{.port = port});
    send(*listener_, socket_event_listen{});
    serial_queue_run();
}

void memory_peer::write(std::string_view bytes) {
    send_request(socket_event_send{packet(bytes)});
}

std::string memory_peer::read() {
    serial_queue_run();
    return std::exchange(received_, {});
}

void memory_peer::close() {
    send_request(socket_event_shutdown{});
}
void memory_peer::reset() {
    send_request(socket_event_shutdown{.abort = true});
}

void memory_peer::serial_event(serial* sender, event& e) {
    if (e.is<socket_event_listen_result>()) {
        if (!connected_)
            open(socket_, socket_type::stream);
        send(*listener_, socket_event_accept{.socket = connected_ ? nullptr : socket_.get()});
    } else if (sender != socket_.get()) {
        return; // the event belongs to an earlier connection
    } else if (e.is<socket_event_connect_complete, socket_event_accept_complete>()) {
        connected_ = true;
        send(*socket_, whatever_comes);
    } else if (auto* bytes = e.as<socket_event_recv_result>()) {
        received_ += bytes->data.str();
        connected_ = bytes->result != socket_event_recv_result::closed;
        if (connected_)
            send(*socket_, whatever_comes);
    } else if (auto* came = e.as<socket_event_recvfrom_result>()) {
        datagrams_.push_back({{came->src_addr, came->src_port},
                              {came->dst_addr, came->dst_port},
                              std::move(came->data)});
    } else if (e.is<socket_event_shutdown>()) {
        connected_ = false;
    }
}

} // namespace tarv_os

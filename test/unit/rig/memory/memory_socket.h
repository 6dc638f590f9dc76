// A socket of the network in memory, for internal use by that network.
#pragma once

#include "test/unit/rig/memory/memory_network.h"

#include <optional>

namespace tarv_os {

class memory_socket final : public socket {
public:
    memory_socket(memory_network& network, memory_host& host, socket_type type, const char* name)
        : socket(name), network_(network), host_(host), type_(type) {}
    ~memory_socket() override;

    bool listens() const { return listening_; }
    // Returns true while the user must not return this socket: the real TCP would fail an
    // assertion.
    bool is_in_use() const { return !down_ && (connecting_ || other_end_); }
    bool takes(const memory_datagram& datagram) const;
    void receive(const memory_datagram& datagram);
    void lose_connection_with(const ip_addr& host);

    text module; // module that uses this socket; empty if the test itself does

private:
    void serial_event(serial* sender, event& e) override;
    void on_bind(socket_event_bind& e);
    void on_bind_if(socket_event_bind_if& e);
    void on_connect(socket_event_connect& e);
    void on_listen(socket_event_listen&) { listening_ = true; }
    void on_listen_cancel(socket_event_listen_cancel&);
    void on_accept(socket_event_accept& e);
    void on_send(socket_event_send& e);
    void on_sendto(socket_event_sendto& e);
    void on_sendfromto(socket_event_sendfromto& e);
    void on_recv(socket_event_recv& e);
    void on_tls_upgrade(socket_event_tls_upgrade&) { report_connected(); }
    void on_shutdown(socket_event_shutdown& e);

    bool is_stream() const { return type_ == socket_type::stream; }
    memory_endpoint here() const { return {host_.addr(), local_port}; }
    void take_port(const ip_addr& addr, uint16_t port);
    void leave_port();
    // Does something at a socket, if it still exists, when a message of ours has gone to the other
    // host or, with 2 `ways`, there and back.
    void after_ways(uint32_t ways, memory_socket& at, auto what);
    void reach_listener();
    void offer_next_caller();
    void report_connected(); // the event includes the server's certificate
    void refuse_callers();
    void deliver_datagrams();
    void deliver_bytes();
    void other_end_has_closed();
    void break_connection();
    void end(uint32_t error = 0);

    memory_network& network_;
    memory_host& host_;
    const socket_type type_;
    std::optional<decltype(memory_network::bound_)::iterator> port_;
    bool down_ = false;

    std::deque<memory_datagram> datagrams_; // datagrams that wait until the user asks for more
    int credits_ = 0;

    bool listening_ = false;
    // Connections to be accepted; the user knows only the first.
    std::deque<serial_ptr<memory_socket>> callers_;

    bool connecting_ = false;
    serial_ptr<memory_socket> other_end_;
    packet arrived_;
    std::optional<socket_event_recv> asked_;
    bool closed_here_ = false;
    bool closed_there_ = false;
};

} // namespace tarv_os

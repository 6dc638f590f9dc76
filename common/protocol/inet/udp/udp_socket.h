// A datagram socket. A listening socket passes each peer to a separate socket.
#pragma once

#include "common/protocol/inet/core/ip_socket.h"

#include <list>

namespace tarv_os {

class ip_api;
class udp_layer;

// A received datagram.
struct udp_data {
    MEM_CLASS(udp_data, "udp_data")
    socket_key ends;
    packet data;
    bool local_dst = false;
    bool nat = false;
};

class udp_socket final : public ip_socket {
public:
    MEM_CLASS(udp_socket, "udp_socket")

    udp_socket(udp_layer& layer, socket_type type, uint32_t options, const char* name, bool trace);
    ~udp_socket() override;

    void receive(udp_data datagram);
    bool is_listening() const { return listening_; }

    const bool is_rtp;

private:
    using data_list = std::list<std::unique_ptr<udp_data>>;

    void serial_event(serial* sender, event& e) override;
    void on_bind(socket_event_bind& e);
    void on_bind_if(socket_event_bind_if& e);
    void on_connect(socket_event_connect& e);
    void on_listen(socket_event_listen&) { listening_ = true; }
    void on_accept(socket_event_accept& e);
    void on_shutdown(socket_event_shutdown&);
    void on_send(socket_event_send& e);
    void on_sendto(socket_event_sendto& e);
    void on_sendfromto(socket_event_sendfromto& e);
    void on_recv(socket_event_recv&);

    void enter_table();
    void leave_table();
    void follow_group();
    void leave_group();
    void offer(bool local_dst);
    void adopt_peer(data_list datagrams);
    bool use_credit();
    void deliver(udp_data datagram);

    udp_layer& layer_;
    ip_api& api_; // also needed while the layer is being destroyed
    // Datagrams that wait until the user requests them or, at a listener, accepts their peer.
    data_list queue_;
    uint32_t credits_ = 0;
    ip_addr group_; // the multicast group that the socket has joined
    bool found_no_port_ = false;
    bool listening_ = false;
    bool offered_ = false; // true while the peer of the first datagram is on offer
    bool down_ = false;
};

} // namespace tarv_os

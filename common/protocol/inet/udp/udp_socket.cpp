#include "common/protocol/inet/udp/udp_socket.h"

#include "common/os/debug.h"
#include "common/protocol/inet/udp/udp_layer.h"

namespace tarv_os {

constexpr size_t most_waiting_datagrams = 256;
constexpr uint16_t port_for_sending_only = 1;

udp_socket::udp_socket(udp_layer& layer, socket_type type, uint32_t options, const char* name,
                       bool trace)
    : ip_socket(layer, options, name, trace), is_rtp(type == socket_type::rtp), layer_(layer),
      api_(layer.api) {}

udp_socket::~udp_socket() {
    leave_group();
}

void udp_socket::serial_event(serial*, event& e) {
    using s = udp_socket;
    if (!down_)
        dispatch<&s::on_send, &s::on_sendto, &s::on_sendfromto, &s::on_recv, &s::on_bind,
                 &s::on_bind_if, &s::on_connect, &s::on_listen, &s::on_accept, &s::on_shutdown>(
            *this, e);
}

// ---- Addresses and ports

void udp_socket::enter_table() {
    if (found_no_port_ || local_port == port_for_sending_only)
        return;
    socket_table& table = layer_.table_for(*this);
    if (table.find(key()) && ip_addr_is_any(group_))
        assertion_failed("UDP socket bind error");
    table.enter(*this);
}

void udp_socket::leave_table() {
    in_table.leave();
    layer_.resign_catch_all(*this);
}

void udp_socket::leave_group() {
    if (!ip_addr_is_any(group_))
        api_.join_group(std::exchange(group_, {}), false);
}

void udp_socket::follow_group() {
    if (group_ == local_addr)
        return;
    leave_group();
    if (ip_addr_is_multicast(local_addr))
        api_.join_group(group_ = local_addr, true);
}

void udp_socket::on_bind(socket_event_bind& e) {
    leave_table();
    local_addr = e.addr;
    if (binds_by_route(e))
        use_source_towards(e.peer_addr);
    local_port = e.port ? e.port : layer_.choose_port(*this);
    found_no_port_ = !local_port;
    follow_group();
    enter_table();
    send_bound(socket_event_bind_result{local_addr, local_port});
}

void udp_socket::on_bind_if(socket_event_bind_if& e) {
    const bool was_in_table{in_table};
    in_table.leave();
    const socket_event_bind_if_result result = bind_to_interface(e);
    follow_group();
    if (was_in_table)
        enter_table();
    send_bound(result);
}

void udp_socket::on_connect(socket_event_connect& e) {
    leave_table();
    remote_addr = e.addr;
    remote_port = e.port;
    if (has_option(socket_option::dns)) { // the address only says which of the two DNS servers
        const bool secondary = e.addr.bytes.back() != 0;
        remote_addr = api_.get_dns(secondary);
        local_addr = {};
    }
    if (local_port && ip_addr_is_any(local_addr) && !ip_addr_is_any(remote_addr))
        use_source_towards(remote_addr);
    if (local_port || remote_port || found_no_port_)
        enter_table();
    else if (std::exchange(layer_.catch_all, this))
        assertion_failed("udp already have udp_recv_any");
    send_bound(socket_event_connect_complete{});
}

void udp_socket::on_shutdown(socket_event_shutdown&) {
    queue_.clear();
    leave_table();
    down_ = true;
    send_bound(socket_event_shutdown{});
}

// ---- Sending

void udp_socket::on_send(socket_event_send& e) {
    layer_.send_datagram(*this, key(), std::move(e.data));
}

void udp_socket::on_sendto(socket_event_sendto& e) {
    layer_.send_datagram(*this, {local_port, local_addr, if_num, e.port, e.addr},
                         std::move(e.data));
}

void udp_socket::on_sendfromto(socket_event_sendfromto& e) {
    layer_.send_datagram(*this, {e.src_port, e.src_addr, if_num, e.dst_port, e.dst_addr},
                         std::move(e.data));
}

// ---- Receiving

bool udp_socket::use_credit() {
    if (!credits_)
        return has_option(socket_option::auto_recv);
    --credits_;
    return true;
}

void udp_socket::receive(udp_data datagram) {
    if (!listening_ && use_credit())
        return deliver(std::move(datagram));
    if (queue_.size() >= most_waiting_datagrams) {
        const socket_key& ends = datagram.ends;
        return debug::printf("UDP %s queue overflow %#a:%u->%#a:%u", listening_ ? "accept" : "recv",
                             ends.remote_addr, ends.remote_port, ends.local_addr, ends.local_port);
    }
    queue_.push_back(std::make_unique<udp_data>(std::move(datagram)));
    if (listening_ && !offered_)
        offer(queue_.back()->local_dst);
}

void udp_socket::on_recv(socket_event_recv&) {
    if (listening_ || queue_.empty()) {
        ++credits_;
        return;
    }
    deliver(std::move(*queue_.front()));
    queue_.pop_front();
}

void udp_socket::deliver(udp_data datagram) {
    const auto& [dst_port, dst, interface, src_port, src] = datagram.ends;
    if (remote_port)
        send_bound(socket_event_recv_result{.data = std::move(datagram.data)});
    else if (local_port)
        send_bound(socket_event_recvfrom_result{src, dst, src_port, dst_port,
                                                static_cast<uint32_t>(interface),
                                                std::move(datagram.data), datagram.nat});
    else
        send_bound(socket_event_recvfromto_result{src, dst, src_port, dst_port,
                                                  std::move(datagram.data), datagram.local_dst});
}

// ---- Listening

void udp_socket::offer(bool local_dst) {
    offered_ = true;
    const socket_key& ends = queue_.front()->ends;
    send_bound(socket_event_listen_result{ends.local_addr, ends.local_port, ends.remote_addr,
                                          ends.remote_port, local_dst});
}

void udp_socket::on_accept(socket_event_accept& e) {
    if (!std::exchange(offered_, false))
        return;
    socket_key peer = queue_.front()->ends;
    data_list from_peer;
    for (auto next = queue_.begin(); next != queue_.end();) {
        const auto waiting = next++;
        // Compare only addresses and ports, not the interface.
        peer.if_num = (*waiting)->ends.if_num;
        if ((*waiting)->ends == peer)
            from_peer.splice(from_peer.end(), queue_, waiting);
    }
    auto* taker = static_cast<udp_socket*>(layer_.find_own(e.socket));
    if (taker && !taker->down_ && !taker->listening_ && !taker->remote_port)
        taker->adopt_peer(std::move(from_peer));
    if (!queue_.empty())
        offer(true);
}

void udp_socket::adopt_peer(data_list datagrams) {
    leave_table();
    set_ends(datagrams.front()->ends);
    if (socket_table& table = layer_.table_for(*this); !table.find(key()))
        table.enter(*this);
    send_bound(socket_event_accept_complete{});
    for (const auto& datagram : datagrams)
        receive(std::move(*datagram));
}

} // namespace tarv_os

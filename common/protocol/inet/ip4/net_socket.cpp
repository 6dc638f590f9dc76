#include "common/protocol/inet/ip4/net_socket.h"

namespace tarv_os {

void ip4_net_socket::serial_event(serial*, event& e) {
    using s = ip4_net_socket;
    dispatch<&s::on_packet, &s::on_packet_addr, &s::on_bind_if, &s::on_bind, &s::on_unbind>(*this,
                                                                                            e);
}

void ip4_net_socket::on_bind_if(socket_event_bind_if& e) {
    const ip_if_info found = api_.get_if(interface_name(e.if_name), e.addr);
    if_num_ = found.if_num;
    send_bound(socket_event_bind_if_result{found.if_num, found.addr, found.mask});
}

void ip4_net_socket::on_bind(net_socket_event_bind& e) {
    protocol_ = e.protocol;
    local_addr = e.local_addr;
    remote_addr = e.remote_addr;
    filter_ = std::move(e.filter);
    bound_ = true;
    send_bound(net_socket_event_bind_result{});
}

void ip4_net_socket::on_unbind(net_socket_event_unbind&) {
    bound_ = false;
    send_bound(net_socket_event_unbind_result{});
}

void ip4_net_socket::on_packet(net_socket_event_packet& e) {
    send_datagram(local_addr, remote_addr, std::move(e.data));
}

void ip4_net_socket::on_packet_addr(net_socket_event_packet_addr& e) {
    send_datagram(e.src_addr, e.dst_addr, std::move(e.data));
}

// A tunnel over a slow link gets low priority, so that it doesn't disturb calls on that link.
void ip4_net_socket::send_datagram(const ip_addr& src, const ip_addr& dst, packet data) {
    const netif* interface = interfaces_.at(if_num_);
    const bool tunnel_on_link = protocol_ == ip_protocol::gre && interface && !interface->is_lan();
    api_.send({if_num_, src, dst, protocol_, 0, tunnel_on_link ? uint8_t{0} : ip_priority_top},
              std::move(data));
}

bool ip4_net_socket::wants(const ip_arrival& arrival, uint8_t protocol, const packet& data) const {
    return bound_ && protocol == protocol_ &&
           (!has_addresses() || (remote_addr == arrival.src && local_addr == arrival.dst)) &&
           (!filter_ || filter_(arrival.src, arrival.dst, data));
}

socket& ip4_net_sockets::create_socket(const char* name, module_entity* owner) {
    return *sockets_.emplace_back(std::make_unique<ip4_net_socket>(api_, interfaces_, name, owner));
}

void ip4_net_sockets::close_socket(const serial* closing) {
    sockets_.remove_if([&](const auto& socket) { return socket.get() == closing; });
}

void ip4_net_sockets::data_in(const ip_arrival& arrival, uint8_t protocol, packet data) {
    for (const auto& socket : sockets_)
        if (socket->has_addresses() && socket->wants(arrival, protocol, data))
            return socket->send_bound(net_socket_event_packet{std::move(data)});
    for (const auto& socket : sockets_)
        if (!socket->has_addresses() && socket->wants(arrival, protocol, data))
            return socket->send_bound(net_socket_event_packet_addr{arrival.routed_if, arrival.src,
                                                                   arrival.dst, std::move(data)});
}

} // namespace tarv_os

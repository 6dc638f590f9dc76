// Raw sockets, for protocols that the stack itself doesn't handle.
#pragma once

#include "common/protocol/inet/core/ip_user.h"
#include "common/protocol/inet/ip4/interface_table.h"
#include "common/protocol/inet/ip_event.h"

#include <list>

namespace tarv_os {

class ip4_net_socket final : public socket {
public:
    MEM_CLASS(ip4_net_socket, "ip4_net_socket")

    ip4_net_socket(ip_api& api, const interface_table& interfaces, const char* name,
                   module_entity* owner)
        : socket(name, 0, false, owner), api_(api), interfaces_(interfaces) {}

    bool wants(const ip_arrival& arrival, uint8_t protocol, const packet& data) const;
    bool has_addresses() const { return !ip_addr_is_any(local_addr); }

private:
    void serial_event(serial* sender, event& e) override;
    void on_bind_if(socket_event_bind_if& e);
    void on_bind(net_socket_event_bind& e);
    void on_unbind(net_socket_event_unbind&);
    void on_packet(net_socket_event_packet& e);
    void on_packet_addr(net_socket_event_packet_addr& e);
    void send_datagram(const ip_addr& src, const ip_addr& dst, packet data);

    ip_api& api_;
    const interface_table& interfaces_;
    int if_num_ = 0;
    uint8_t protocol_ = 0;
    bool bound_ = false;
    net_socket_event_bind::filter_function filter_;
};

// The raw sockets of the IPv4 stack.
class ip4_net_sockets {
public:
    ip4_net_sockets(ip_api& api, const interface_table& interfaces)
        : api_(api), interfaces_(interfaces) {}

    socket& create_socket(const char* name, module_entity* owner);
    void close_socket(const serial* closing);
    void data_in(const ip_arrival& arrival, uint8_t protocol, packet data);

private:
    ip_api& api_;
    const interface_table& interfaces_;
    std::list<std::unique_ptr<ip4_net_socket>> sockets_; // their filters are asked in this order
};

} // namespace tarv_os

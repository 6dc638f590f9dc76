// The sockets of the IPv6 stack for pings.
#pragma once

#include "common/protocol/inet/ip6/ip6_api.h"
#include "common/protocol/inet/ip_event.h"
#include "common/protocol/inet/socket.h"

#include <list>

namespace tarv_os {

class icmp_socket final : public socket {
public:
    MEM_CLASS(icmp_socket, "icmp_socket")

    icmp_socket(ip6_api& stack, const char* name, module_entity* owner, bool traced);

    bool asked(const icmp_header& echo) const; // true if `echo` is the socket's last request
    void on_reply(const icmp_header& echo, packet data);
    void on_time_exceeded(const icmp_header& echo, const ip_addr& router);

private:
    void serial_event(serial* sender, event& e) override;
    void on_connect(socket_event_connect& e);
    void on_echo(icmp_socket_event_echo& e);

    ip6_api& stack_;
    const trace_switch trace_;
    const uint16_t identifier_;
    uint16_t sequence_ = 0;
};

// The layer that owns the ICMP sockets.
class icmp_layer {
public:
    MEM_CLASS(icmp_layer, "icmp_layer")

    socket& create_socket(ip6_api& stack, const char* name, module_entity* owner, bool traced);
    void close_socket(const serial* closing);
    // Passes a message to the sockets, before the interface handles it.
    void receive(const ip6_header& header, packet message);

private:
    std::list<std::unique_ptr<icmp_socket>> sockets_;
};

} // namespace tarv_os

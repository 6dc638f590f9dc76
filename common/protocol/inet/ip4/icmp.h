// ICMP (RFC 792): echoes, errors about datagrams, and the sockets that ping.
#pragma once

#include "common/protocol/inet/core/icmp_header.h"
#include "common/protocol/inet/core/ip_user.h"
#include "common/protocol/inet/ip4/output.h"
#include "common/protocol/inet/ip_event.h"

namespace tarv_os {

namespace icmp_type {
enum : uint8_t { echo_reply = 0, unreachable = 3, redirect = 5, echo = 8, time_exceeded = 11 };
}
constexpr uint8_t icmp_fragmentation_needed = 4; // code of the message "destination unreachable"

class ip4_icmp;

class ip4_icmp_socket final : public socket {
public:
    MEM_CLASS(ip4_icmp_socket, "ip4_icmp_socket")

    ip4_icmp_socket(ip4_icmp& icmp, const char* name, module_entity* owner);

private:
    friend class ip4_icmp;
    void serial_event(serial* sender, event& e) override;
    void on_connect(socket_event_connect& e);
    void on_echo(icmp_socket_event_echo& e);
    void on_send(icmp_socket_event_send& e);
    void on_default_answer(icmp_socket_event_default_answer& e);

    ip4_icmp& icmp_;
    const uint16_t identifier_;
    uint16_t sequence_; // sequence number of the last echo request
};

// The ICMP part of the IPv4 stack, with its sockets.
class ip4_icmp {
public:
    ip4_icmp(const interface_table& interfaces, const route_table& routes, ip4_output& output,
             ip4_counters& counters)
        : interfaces_(interfaces), routes_(routes), output_(output), counters_(counters) {}

    void data_in(const ip_arrival& arrival, uint8_t ttl, packet message);
    // Sends an error to the sender of a datagram, and quotes the whole datagram. If `from` is 0,
    // the route determines the source address.
    void send_error(const icmp_header& error, ip4_addr from, ip4_header about, packet data);

    socket& create_socket(const char* name, module_entity* owner);
    void close_socket(const serial* closing);

private:
    friend class ip4_icmp_socket;
    ip4_icmp_socket* asker_of(const icmp_header& header, const ip_addr& src,
                              const packet& message) const;
    ip4_addr specific_destination(const ip_arrival& arrival) const;
    void treat_by_default(ip4_addr src, ip4_addr dst, packet message);
    void send(const icmp_header& header, ip4_addr src, ip4_addr dst, uint8_t ttl, packet data);
    void send_whole(ip4_addr src, ip4_addr dst, uint8_t ttl, packet message);
    bool count_type(uint8_t direction, uint8_t type); // false if the type has no counter

    const interface_table& interfaces_;
    const route_table& routes_;
    ip4_output& output_;
    ip4_counters& counters_;
    // Sockets by the identifier of their echo requests.
    std::multimap<uint16_t, std::unique_ptr<ip4_icmp_socket>> sockets_;
    ip4_icmp_socket* recv_any_ = nullptr; // receives the messages that NAT must translate
};

} // namespace tarv_os

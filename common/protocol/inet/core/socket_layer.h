// Common base of the layers of TCP and UDP.
#pragma once

#include "common/protocol/inet/core/ip_log.h"
#include "common/protocol/inet/core/ip_socket.h"
#include "common/protocol/inet/core/ip_user.h"
#include "common/protocol/inet/core/port_range.h"

#include <unordered_map>

namespace tarv_os {

// A protocol layer, which owns its sockets. The stack outlives the layer.
class socket_layer : public serial, public ip_user {
public:
    void close_socket(const serial* closing) final;
    packet list_sockets() const final;

    // Functions that the sockets of this layer call:
    ip_socket* find_own(const serial* socket) const; // null if it belongs to another layer
    socket_table& table_for(const ip_socket& socket);
    void resign_catch_all(const ip_socket& socket); // resets `catch_all` if it is this socket
    bool traces_packets_of(const ip_socket& socket) const;
    void trace_received(const socket_key& ends, const packet& bytes) const;
    void trace_sent(const socket_key& ends, const packet& bytes) const;

    ip_api& api;
    const bool is_ip6;
    ip_socket* catch_all = nullptr; // receives packets for ports without a socket

protected:
    socket_layer(const char* name, uint8_t protocol, ip_api& api, serial& stack);

    socket* keep(std::unique_ptr<ip_socket> socket);
    void delete_socket(const ip_socket& socket) { owned_.extract(&socket); }

    // Returns the number after the option "/name". If there are several, the last one counts.
    static std::optional<uint32_t> number_option(arguments args, const char* name);
    void report_range(ip_alarm alarm, const char* text, bool invalid, uint32_t base, uint32_t size);
    void publish_nat_range(const port_range& range) const;

    socket_table sockets_;
    socket_table nat_sockets_;
    bool trace_all_packets_ = false;

private:
    const uint8_t protocol_;
    std::unordered_map<const serial*, std::unique_ptr<ip_socket>> owned_;
};

} // namespace tarv_os

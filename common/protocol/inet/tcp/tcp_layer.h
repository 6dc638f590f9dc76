// The TCP layer of an IP stack. It assigns ports, and passes segments to their sockets.
//
// A tcp_socket is either one connection, with a tcp_sender and a tcp_receiver, or listens with a
// tcp_listener. Only tcp_segment handles the bytes of a header.
#pragma once

#include "common/lib/list.h"
#include "common/protocol/inet/core/socket_layer.h"
#include "common/protocol/inet/tcp/tcp_mib.h"
#include "common/protocol/inet/tcp/tcp_segment.h"

namespace tarv_os {

class tcp_socket;
struct tcp_lingering : list_element {};

struct tcp_settings {
    struct keep_alive {
        uint32_t ticks = 20 * ticks_per_second;
        int misses = 6;
    };
    keep_alive signalling_keep_alive;
    uint32_t backlog = 100;
    int nat_buffer = 65535;
    int buffer = 65535;
    bool logs_connections = false;

    keep_alive keep_alive_for(uint8_t priority) const {
        return priority == socket_option::priority1 ? signalling_keep_alive : keep_alive{};
    }
    int buffer_for(uint32_t options) const {
        return options & socket_option::nat ? nat_buffer : buffer;
    }
};

class tcp_layer final : public socket_layer {
public:
    MEM_CLASS(tcp_layer, "tcp_layer")

    tcp_layer(ip_api& api, serial& stack);

    void config(arguments args) override;
    socket* create_socket(socket_type, uint32_t options, const char* name, bool trace) override;
    void data_in(const ip_arrival& arrival, packet data) override;
    void address_removed(const ip_addr& address) override;
    void register_mib(serial& agent, serial& stack) override { mib_.register_mib(agent, stack); }
    std::optional<mib_binding> mib_lookup(const mib_request& request) const override {
        return mib_.lookup(request);
    }

    // Functions that the sockets of this layer call:
    const tcp_settings& settings() const { return settings_; }
    tcp_mib& mib() { return mib_; }
    uint16_t choose_port(const tcp_socket& socket); // returns 0 if no port is free
    void enter(tcp_socket& socket); // does nothing if another socket has the same key
    void transmit(const tcp_socket& socket, tcp_segment segment);
    void refuse(const socket_key& ends, const tcp_segment& segment);
    void add_lingering(tcp_socket& socket); // for a socket that its user has closed
    void log(tcp_socket& socket, const char* what, const socket_key& ends);

private:
    static tcp_settings read_settings(arguments args);
    void configure_nat(uint32_t base, uint32_t size);
    tcp_socket* connection_for(const ip_arrival& arrival, const socket_key& ends) const;
    tcp_socket* listener_for(const ip_arrival& arrival, uint16_t port) const;
    packet encode(const socket_key& ends, tcp_segment segment) const;

    tcp_settings settings_;
    list<tcp_socket, tcp_lingering> lingering_; // lingering connections, the oldest first
    port_range ports_{2048, 65535};
    port_range nat_ports_;
    tcp_mib mib_{sockets_};
};

} // namespace tarv_os

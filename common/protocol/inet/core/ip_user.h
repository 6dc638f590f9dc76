// The interface of a protocol layer for the IP stack below it.
#pragma once

#include "common/lib/command_line.h"
#include "common/os/mib.h"
#include "common/protocol/inet/core/ip_api.h"
#include "common/protocol/inet/socket.h"

namespace tarv_os {

class xml_io;
struct mib_request;

// The way in which a datagram arrived.
struct ip_arrival {
    int if_num = 0;
    int routed_if = 0; // interface to which it must be forwarded; 0: it is addressed to the device
    ip_addr src;
    ip_addr dst;
    bool outside = false; // with NAT: one of the addresses is outside our network
};

class ip_user {
public:
    virtual ~ip_user() = default;

    virtual void data_in(const ip_arrival& arrival, packet data) = 0;

    virtual void config(arguments) {}
    // Creates a socket, which the layer owns until close_socket().
    virtual socket* create_socket(socket_type, uint32_t /*options*/, const char* /*name*/,
                                  bool /*trace*/) {
        return nullptr;
    }
    virtual void close_socket(const serial*) {} // ignores sockets of other layers
    virtual void address_removed(const ip_addr&) {}

    virtual void xml_info(xml_io&, int32_t /*parent*/) const {}
    virtual packet list_sockets() const { return packet::empty_packet(); }
    // Registers the layer's MIB tables with the SNMP agent. The stack itself registers the scalars.
    virtual void register_mib(serial& /*agent*/, serial& /*stack*/) {}
    virtual std::optional<mib_binding> mib_lookup(const mib_request&) const { return {}; }
};

// Creates a protocol layer whose events go to its stack.
using ip_layer_factory = std::unique_ptr<ip_user> (*)(ip_api& api, serial& stack);
std::unique_ptr<ip_user> tcp_layer_create(ip_api& api, serial& stack);
std::unique_ptr<ip_user> udp_layer_create(ip_api& api, serial& stack);

struct ip_layer_factories {
    ip_layer_factory tcp = tcp_layer_create;
    ip_layer_factory udp = udp_layer_create;
};

// The layers of the module "ip". A test program may replace them.
inline constinit ip_layer_factories the_ip4_layers;

// TCP and UDP of one IP stack. The module "ip" has such a pair, and so has "ip6".
struct ip_layers {
    ip_layers(const ip_layer_factories& factories, ip_api& api, serial& stack)
        : tcp(factories.tcp(api, stack)), udp(factories.udp(api, stack)) {}

    socket* create_socket(socket_type type, uint32_t options, serial& user, context_t context,
                          const char* name, bool trace);
    void close_socket(const serial* closing);
    void config(arguments args);

    const std::unique_ptr<ip_user> tcp;
    const std::unique_ptr<ip_user> udp;
};

} // namespace tarv_os

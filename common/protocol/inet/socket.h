// Sockets, which are used by events only, and the providers that create them.
#pragma once

#include "common/protocol/inet/socket_event.h"

namespace tarv_os {

enum class socket_type : uint32_t { datagram, stream, rtp };

// Options that are set when a socket is created, and can't be changed.
namespace socket_option {
enum : uint32_t {
    priority0 = 1, // bits 0 and 1 hold the priority class
    priority1 = 2,
    priority2 = 3,
    dial = 0x10,
    dns = 0x20,
    keepalive = 0x40,
    auto_recv = 0x80, // delivers datagrams without SOCKET_RECV
    no_chksum = 0x100,
    nat = 0x200,
    pcap = 0x400,
    rtcp = 0x800,
    no_nat_datagrams = 0x1000,
    tls_mutual = 0x2000,
    tls_unchecked = 0x4000,
    tls_upgrade = 0x8000,
    tls_no_renegotiation = 0x10000,
    tls_no_client_cert = 0x20000,
    tls_connect_untrusted = 0x40000,
    local_addr_multiplex = 0x80000,
};
}

// A socket keeps its user for its whole life. The user closes it by sending SERIAL_CLOSE to its
// provider.
class socket : public serial {
public:
    using serial::serial;

    uint32_t options = 0;
    uint16_t remote_port = 0;
    uint16_t local_port = 0;
    ip_addr remote_addr;
    ip_addr local_addr;
};

class socket_provider : public serial {
public:
    static constexpr interface_id id = interface_id::socket_provider;
    using serial::serial;

    // Creates a socket for the user. Returns null for a type that the provider doesn't support.
    virtual socket* create_socket(socket_type type, uint32_t options, serial& user,
                                  context_t context, const char* name, bool trace) = 0;
    virtual serial* create_net_socket(serial&, context_t, const char*, bool) { return nullptr; }
    virtual serial* create_icmp_socket(serial&, context_t, const char*, bool) { return nullptr; }
    // A TLS provider returns the provider that it uses.
    virtual socket_provider& get_ip_provider() { return *this; }
    virtual bool is_tls() const { return false; }
    virtual uint16_t http_port() const { return 80; }
    virtual uint16_t https_port() const { return 443; }

    void* get_interface(interface_id wanted) override { return wanted == id ? this : nullptr; }
};

} // namespace tarv_os

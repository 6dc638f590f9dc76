// Sockets, which are used by events only, and the providers that create them.
#pragma once

#include "common/protocol/inet/socket_event.h"

namespace tarv_os {

enum class socket_type : uint32_t { datagram, stream, rtp };

// Options that are given when a socket is created.
namespace socket_option {
enum : uint32_t {
    priority0 = 1, // bits 0 and 1 hold the priority class
    priority1 = 2,
    priority2 = 3,
    dial = 0x10, // has no effect
    dns = 0x20,  // connects to the device's DNS server, the second one if the address isn't 0
    keepalive = 0x40,
    auto_recv = 0x80,          // delivers datagrams without SOCKET_RECV
    no_chksum = 0x100,         // sends no UDP checksum over IPv4
    nat = 0x200,               // uses a port that is reserved for address translation
    pcap = 0x400,              // carries a packet trace, and is left out of it
    rtcp = 0x800,              // has no effect
    no_nat_datagrams = 0x1000, // gets no datagrams from outside the address translation
    tls_mutual = 0x2000,       // a server requests a certificate of the client
    tls_unchecked = 0x4000,    // doesn't check the peer's certificate
    tls_upgrade = 0x8000,      // starts TLS only at SOCKET_TLS_UPGRADE
    tls_no_renegotiation = 0x10000,
    tls_no_client_cert = 0x20000,    // a client sends no certificate
    tls_connect_untrusted = 0x40000, // reports an untrusted certificate instead of refusing it
    local_addr_multiplex = 0x80000,  // has no effect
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

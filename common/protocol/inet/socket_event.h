// Events between a socket and its user, and queries to an IP provider.
#pragma once

#include "common/lib/format.h"
#include "common/lib/ip_addr.h"
#include "common/lib/packet.h"
#include "common/os/event.h"
#include "common/os/kernel.h"

namespace tarv_os {

struct socket_event_connect {
    static constexpr event_type type{0x700, "SOCKET_CONNECT"};
    ip_addr addr;
    uint16_t port = 0;
    text local_cert_name; // name of the certificate that we present
    void trace(trace_text& out) const;
};

struct socket_event_connect_complete {
    static constexpr event_type type{0x701, "SOCKET_CONNECT_COMPLETE"};
    text remote_cert_name;
    packet dns_names; // the names in the peer's certificate
    packet ip_addresses;
    bool trusted = false; // the certificate was verified
    bool secure = false;  // the peer is known by name
};

struct socket_event_bind {
    static constexpr event_type type{0x702, "SOCKET_BIND"};
    ip_addr addr;      // all ones: the source address of the route to peer_addr
    uint16_t port = 0; // 0: any free port
    ip_addr peer_addr;
    void trace(trace_text& out) const;
};

struct socket_event_bind_result {
    static constexpr event_type type{0x703, "SOCKET_BIND_RESULT"};
    ip_addr local_addr;
    uint16_t local_port = 0;
};

struct socket_event_bind_if {
    static constexpr event_type type{0x704, "SOCKET_BIND_IF"};
    id8 if_name{};
    ip_addr addr;
    void trace(trace_text& out) const;
};

struct socket_event_bind_if_result {
    static constexpr event_type type{0x705, "SOCKET_BIND_IF_RESULT"};
    int32_t if_num = 0;
    ip_addr addr;
    ip_addr mask;
    void trace(trace_text& out) const;
};

struct socket_event_listen {
    static constexpr event_type type{0x706, "SOCKET_LISTEN"};
};

// A peer wants to connect. The next request follows only after the answer to this one.
struct socket_event_listen_result {
    static constexpr event_type type{0x707, "SOCKET_LISTEN_RESULT"};
    ip_addr local_addr;
    uint16_t local_port = 0;
    ip_addr remote_addr;
    uint16_t remote_port = 0;
    bool local_dst = false; // addressed to one of the device's own addresses
    void trace(trace_text& out) const;
};

struct socket_event_listen_cancel {
    static constexpr event_type type{0x708, "SOCKET_LISTEN_CANCEL"};
};

struct socket_event_listen_cancel_complete {
    static constexpr event_type type{0x709, "SOCKET_LISTEN_CANCEL_COMPLETE"};
};

// Moves the offered connection to another socket, which answers it later. A null socket refuses it.
struct socket_event_listen_assign {
    static constexpr event_type type{0x70a, "SOCKET_LISTEN_ASSIGN"};
    serial* socket = nullptr;
};

// Accepts the offered connection on a socket. A null socket refuses it.
struct socket_event_accept {
    static constexpr event_type type{0x70b, "SOCKET_ACCEPT"};
    serial* socket = nullptr;
    text local_cert_name;
    void trace(trace_text& out) const;
};

struct socket_event_accept_complete {
    static constexpr event_type type{0x70c, "SOCKET_ACCEPT_COMPLETE"};
    bool secure = false;
    text remote_cert_name;
    packet dns_names;
    packet ip_addresses;
    bool trusted = false;
};

// From the user: closes or aborts the connection. From the socket: the connection has ended, and
// the socket ignores further events.
struct socket_event_shutdown {
    static constexpr event_type type{0x70d, "SOCKET_SHUTDOWN"};
    static constexpr uint32_t lost = 3; // the peer doesn't answer, or the local address was removed
    static constexpr uint32_t no_route = 4; // no route to the remote address
    bool abort = false;
    uint32_t error = 0;
    void trace(trace_text& out) const;
};

struct socket_event_send {
    static constexpr event_type type{0x70f, "SOCKET_SEND"};
    packet data;
};

struct socket_event_sendto {
    static constexpr event_type type{0x710, "SOCKET_SENDTO"};
    ip_addr addr;
    uint16_t port = 0;
    packet data;
};

struct socket_event_sendfromto {
    static constexpr event_type type{0x711, "SOCKET_SENDFROMTO"};
    ip_addr src_addr;
    ip_addr dst_addr;
    uint16_t src_port = 0;
    uint16_t dst_port = 0;
    packet data;
    void trace(trace_text& out) const;
};

struct socket_event_send_result { // tells the user that it may send more
    static constexpr event_type type{0x712, "SOCKET_SEND_RESULT"};
};

struct socket_event_recv {
    static constexpr event_type type{0x713, "SOCKET_RECV"};
    static constexpr uint32_t partial = 1; // fewer bytes than `count` are enough
    int32_t count = 0;
    uint32_t options = 0;
    void trace(trace_text& out) const;
};

struct socket_event_recv_result {
    static constexpr event_type type{0x714, "SOCKET_RECV_RESULT"};
    enum : uint32_t { ok, error, closed, push };
    packet data;
    uint32_t result = ok; // `closed` if the peer has closed the connection: no more data follows
};

struct socket_event_recvfrom_result {
    static constexpr event_type type{0x715, "SOCKET_RECVFROM_RESULT"};
    ip_addr src_addr;
    ip_addr dst_addr;
    uint16_t src_port = 0;
    uint16_t dst_port = 0;
    uint32_t if_num = 0;
    packet data;
    bool nat = false;
    void trace(trace_text& out) const;
};

struct socket_event_recvfromto_result {
    static constexpr event_type type{0x716, "SOCKET_RECVFROMTO_RESULT"};
    ip_addr src_addr;
    ip_addr dst_addr;
    uint16_t src_port = 0;
    uint16_t dst_port = 0;
    packet data;
    bool local_dst = false;
};

// Reports the DHCP lease of an interface to the IP provider. Addresses are in network byte order.
struct socket_event_if_config {
    static constexpr event_type type{0x723, "SOCKET_IF_CONFIG"};
    enum : int32_t { pending, lost, bound, server_silent };
    using ipv4 = std::array<uint8_t, 4>;
    id8 ifname{};
    int32_t action = pending;
    ipv4 addr{};
    ipv4 mask{};
    ipv4 gateway{};
    ipv4 dns1{};
    ipv4 dns2{};
    text routes;
    void trace(trace_text& out) const;
};

struct socket_event_if_probe_addr_result {
    static constexpr event_type type{0x725, "SOCKET_IF_PROBE_ADDR_RESULT"};
    id8 ifname{};
    ip_addr addr;
    mac_addr mac{};
    bool found = false;
    void trace(trace_text& out) const;
};

struct socket_event_addr_check_local { // asks if the address is in a configured local network
    static constexpr query_type type{0x727, "SOCKET_ADDR_CHECK_LOCAL"};
    ip_addr addr;
    bool result = false;
    void trace(trace_text& out) const;
};

struct socket_event_addr_check_private { // asks if the address is in a configured private network
    static constexpr query_type type{0x728, "SOCKET_ADDR_CHECK_PRIVATE"};
    ip_addr addr;
    bool result = false;
    void trace(trace_text& out) const;
};

struct socket_event_addr_check_local_host { // asks if the device has the address
    static constexpr query_type type{0x729, "SOCKET_ADDR_CHECK_LOCAL_HOST"};
    ip_addr addr;
    bool result = false;
    void trace(trace_text& out) const;
};

// Starts TLS on the existing connection of a TLS socket that was created with tls_upgrade. Other
// sockets ignore it.
struct socket_event_tls_upgrade {
    static constexpr event_type type{0x72b, "SOCKET_TLS_UPGRADE"};
};

enum class socket_addr_type : uint32_t { any, local, global };

// Asks for the local address towards a destination. The provider fills in the answer. It also sends
// the result event below, which users ignore.
struct socket_event_get_local_addr {
    static constexpr query_type type{0x3500, "SOCKET_GET_LOCAL_ADDR"};
    ip_addr remote_addr;
    id8 if_name{}; // "*": any interface
    int32_t if_num = -1;
    bool if_unknown = false; // set by the receiver, like the following fields
    ip_addr addr;
    ip_addr mask;
    socket_addr_type addr_type = socket_addr_type::any;
    void trace(trace_text& out) const;
};

struct socket_event_get_local_addr_result {
    static constexpr event_type type{0x3501, "SOCKET_GET_LOCAL_ADDR_RESULT"};
    ip_addr addr;
    ip_addr mask;
    int32_t if_num = 0;
    id8 if_name{};
    bool unknown = false;
    socket_addr_type addr_type = socket_addr_type::any;
    void trace(trace_text& out) const;
};

} // namespace tarv_os

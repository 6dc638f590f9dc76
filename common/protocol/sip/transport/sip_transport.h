// The transports, through which SIP messages enter and leave the system.
#pragma once

#include "common/lib/list.h"
#include "common/os/trace_switch.h"
#include "common/protocol/sip/transport/sip_nat_mapping.h"
#include "common/protocol/sip/transport/sip_stack.h"

namespace tarv_os {

class SIPMessage;
class sip_transaction;
class sip_transaction_table;
class sip_transaction_user;
class tsip_conn;
class tsip_connections;
enum class sip_method : uint8_t;

struct sip_transport_config {
    uint16_t port = 0; // 0: any free port
    sip_protocol protocol = sip_protocol::udp;
    bool mutual_tls = false; // request a certificate from clients
    text tls_name;           // name of our certificate; empty for the default of the stack
    const char* name = "SIP_TRANSPORT";
};

// The path on which a message arrived.
struct sip_arrival {
    tsip_conn_ref connection;
    sip_socket_addr local;
    sip_socket_addr source;
    text cert_name; // name in the certificate of a TLS peer

    bool multicast() const { return local.addr == sip_multicast_addr; }
};

// A received request that matches no transaction. It has Via, From, To, Call-ID and CSeq headers.
struct sip_new_request {
    SIPMessage& message;
    sip_method method; // method in the CSeq header: a known one, but not ACK
    sip_socket_addr source;
    sip_socket_addr sender; // the address in the Via, or `source` if the Via names another host
    sip_socket_addr reply;  // destination of responses
    bool behind_nat = false;
    bool multicast = false;
    text cert_name; // name in the certificate of a TLS peer
};

// The socket for one IP version. Over TCP and TLS it listens for connections.
struct sip_port_socket {
    serial_ptr<socket_provider> provider;
    serial_ptr<socket> port_socket;
    sip_socket_addr local;
};

// Returns the User-Agent text for owners without their own. The first transport sets it for all
// others. May be empty.
std::string_view sip_default_user_agent();

// Handles one protocol on one local port, for IPv4 and IPv6. It owns the sockets, connections and
// transactions, while a derived class knows the endpoints and interfaces. The stack owns the
// transport, and deletes it when try_delete() finds that it is no longer used and its sockets are
// closed.
//
//     sip_transport.cpp  creation, deletion, sockets, datagrams
//     sip_dispatch.cpp   from a received message to its transaction
//     sip_stateless.cpp  messages without a transaction (in transaction/)
class sip_transport : public serial, public list_element {
public:
    sip_transport(sip_stack& stack, const sip_transport_config& config);
    ~sip_transport() override;

    sip_stack& stack() const { return stack_; }
    sip_protocol protocol() const { return config_.protocol; }
    bool reliable() const { return protocol() != sip_protocol::udp; }
    bool mutual_tls() const { return config_.mutual_tls; }
    bool bound() const { return bound_; } // true when it can send and receive

    // Local ports and addresses: first as configured, and after the bind result as assigned.
    uint16_t local_port() const { return ip4_.local.port; }
    const sip_socket_addr& local_ip4() const { return ip4_.local; }
    const sip_socket_addr& local_ip6() const { return ip6_.local; }

    // ---- Transactions

    sip_transaction_table& transactions() const { return *transactions_; }
    void forget_user(sip_transaction_user& owner); // the owner's destructor does the same
    void dump(packet* into) const;                 // writes to the debug output if `into` is null

    // ---- Sending: true when the message has left, or waits for its connection

    // If the connection fails before the message is sent, the transaction is notified, if there is
    // one.
    bool xmit(SIPMessage& message, sip_transaction* transaction, const sip_destination& to);
    // These functions send messages without a transaction.
    bool xmit_ack(const SIPMessage& response, const sip_destination& to);
    bool xmit_response(const SIPMessage& request, unsigned code, const sip_destination& to);
    // Acknowledges a final response for which there is no transaction. If the INVITE was accepted,
    // also ends the call.
    void acknowledge_and_end(const SIPMessage& response, const sip_destination& source);
    void send_datagram(const sip_socket_addr& to, packet data); // over IPv4 and UDP only
    void send_keepalive(const ip_addr& addr, uint16_t port);

    tsip_connections& connections() const { return *connections_; } // exists only for TCP and TLS
    void shutdown_connections(); // closes all connections, and accepts no new ones

    // ---- Life

    void update();     // call this when settings of the stack have changed
    void try_delete(); // call this when a user has left; may delete the transport

    // Handles one complete message. If it comes from a stream, its sort key is the length of its
    // header block.
    void recv_sip_msg(packet data, const sip_arrival& arrival);

    void serial_event(serial* sender, event& e) override;
    void serial_timeout(context_t timer) override;

    trace_switch note; // enabled by "/dbg-trace"

    // ---- For its connections

    const sip_port_socket& socket_for(const ip_addr& peer) const;
    void close_socket(socket& closed, const sip_port_socket& of);
    // Called when a permanent connection has been lost and is being opened again.
    virtual void connection_lost(tsip_conn_ref connection) = 0;
    // Finds the first interface that has a domain and uses this name for its proxy or alternative
    // proxy.
    struct proxy_domain {
        std::string proxy;
        std::string alt_proxy;
        std::string domain;
    };
    virtual std::optional<proxy_domain> domain_of_proxy(std::string_view name) const = 0;

protected:
    // Finds the owner of a new request, or creates an endpoint for it. Returns null if no endpoint
    // can handle the request.
    virtual sip_transaction_user* find_owner(const sip_new_request& request) = 0;
    // True if the request belongs to an existing call, subscription or registration.
    virtual bool is_follow_up(const SIPMessage& request) const = 0;
    // True if `request` is no retransmission, although transaction `number` had the same bytes: a
    // new call now has the same Call-ID, or the peer repeats a transfer that has failed.
    virtual bool is_played_again(const SIPMessage& /*request*/, uint64_t /*number*/) const {
        return false;
    }
    // True if an unregistered sender opens a call or subscription at an interface that registers
    // elsewhere, and isn't the server of that interface.
    virtual bool is_from_unregistered(const sip_new_request&) { return false; }
    // Called after the ACK when a final response arrives for an INVITE transaction that is gone.
    virtual void late_invite_response(const SIPMessage&, const sip_destination& /*source*/) {}
    virtual bool in_use() const = 0; // true while a registrar or an interface uses the transport
    // Called last, before the transport is destroyed. Nothing can be sent any more.
    virtual void drop_endpoints() = 0;
    virtual void update_users() = 0;

private:
    enum timer_context : context_t { tcp_timer = 1, nat_timer };

    // Functions for the port's own sockets
    void open_port(sip_port_socket& of);
    sip_port_socket* own_socket(const serial* candidate); // null if it isn't one of our own sockets
    void on_bind_result(socket_event_bind_result& e, serial* sender);
    void on_listen_result(socket_event_listen_result& offer, serial* sender);
    void on_datagram(socket_event_recvfrom_result& e, serial* sender);
    void on_socket_closed(serial* sender, tsip_conn* connection);

    // Functions for received messages
    void check_overload();
    bool is_dropped_in_overload(const SIPMessage& request) const;
    bool exceeds_memory_limit(const sip_new_request& request);
    void recv_stray_response(const SIPMessage& response, const sip_arrival& arrival);
    void recv_new_request(std::unique_ptr<SIPMessage> message, const sip_arrival& arrival);
    unsigned refusal_code(const sip_new_request& request);
    unsigned code_without_owner(sip_method method) const;
    void answer_without_transaction(const sip_new_request& request, unsigned code,
                                    tsip_conn_ref connection);

    sip_stack& stack_;
    const sip_transport_config config_;
    sip_port_socket ip4_, ip6_;
    std::unique_ptr<tsip_connections> connections_;
    bool bound_ = false;
    bool deleting_ = false;
    bool dropping_endpoints_ = false; // prevents recursion through try_delete()

public:
    sip_nat_mapping nat; // public address of the UDP port

private:
    std::unique_ptr<sip_transaction_table> transactions_;
};

} // namespace tarv_os

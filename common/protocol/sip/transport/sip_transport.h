// Where SIP messages enter and leave the system.
#pragma once

#include "common/lib/list.h"
#include "common/os/debug.h"
#include "common/protocol/sip/transport/sip_nat_mapping.h"
#include "common/protocol/sip/transport/sip_stack.h"

namespace tarv_os {

class SIPMessage;
class sip_transaction;
class sip_transaction_table;
class sip_transaction_user;
class tsip_conn;
class tsip_conn_table;
struct certificate_names;
enum class sip_method : uint8_t;
enum class tsip_direction : uint8_t;

struct sip_transport_config {
    uint16_t port = 0; // 0: any free one
    sip_protocol protocol = sip_protocol::udp;
    bool mutual_tls = false; // accepted connections ask for the peer's certificate
    text tls_name;           // names the own certificate; empty: the stack's default
    const char* name = "SIP_TRANSPORT";
};

// How a message came.
struct sip_arrival {
    tsip_conn_ref connection;
    sip_socket_addr local;
    sip_socket_addr source;
    text cert_name; // of a TLS peer

    bool multicast() const { return local.addr == sip_multicast_addr; }
};

// A request that belongs to no transaction. It has Via, From, To, Call-ID and CSeq.
struct sip_new_request {
    SIPMessage& message;
    sip_method method; // of its CSeq: a known one, never ACK
    sip_socket_addr source;
    sip_socket_addr reply; // where its responses go
    bool behind_nat = false;
    bool multicast = false;
    text cert_name; // of a TLS peer
};

// The User-Agent of owners that have none, as the first of all transports decided; may be empty.
std::string_view sip_default_user_agent();

// One protocol on one local port, for IPv4 and IPv6. Owns the sockets, the connections and the
// transactions on it; a derived class knows who uses it. Its stack owns it, until try_delete() has
// found it unused and closed its sockets.
//
//     sip_transport.cpp              its life, the sockets of its port, datagrams
//     sip_transport_connections.cpp  TCP and TLS
//     sip_certificate.cpp            whether a TLS peer is the expected one
//     sip_dispatch.cpp               from a received message to its transaction
//     sip_stateless.cpp              answers without a transaction (in transaction/)
class sip_transport : public serial,
                      public list_element,
                      public sip_debug,
                      private sip_nat_mapping::port {
public:
    sip_transport(sip_stack& stack, const sip_transport_config& config);
    ~sip_transport() override;

    sip_stack& stack() const { return stack_; }
    sip_protocol protocol() const { return config_.protocol; }
    bool reliable() const { return protocol() != sip_protocol::udp; }
    bool mutual_tls() const { return config_.mutual_tls; }
    bool bound() const { return bound_; } // ready for use

    // As configured, and from the bind result on as bound.
    uint16_t local_port() const { return ip4_.local.port; }
    const sip_socket_addr& local_ip4() const { return ip4_.local; }
    const sip_socket_addr& local_ip6() const { return ip6_.local; }

    // ---- Transactions

    sip_transaction_table& transactions() const { return *transactions_; }
    void forget_user(sip_transaction_user& owner); // before it is destroyed
    void dump(packet* into) const;                 // null: to the debug output

    // ---- Sending: true when the message has left, or waits for its connection

    // The transaction, if any, hears when the connection fails while the message waits.
    bool xmit(SIPMessage& message, sip_transaction* transaction, const sip_destination& to);
    // Answers without a transaction.
    bool xmit_ack(const SIPMessage& response, const sip_destination& to);
    bool xmit_response(const SIPMessage& request, unsigned code, const sip_destination& to);
    void send_keepalive(const ip_addr& addr, uint16_t port);

    // ---- Connections. The first two leave all but outgoing ones alone.

    void close_connection(tsip_conn_ref connection);
    void set_connection_permanent(tsip_conn_ref connection); // opened again whenever it is lost
    void shutdown_connections();                             // and accepts no more

    // Whether the certificate is that of the expected host; any is when none is expected.
    bool check_certificate(std::string_view expected, const certificate_names& names) const;

    // ---- NAT

    void set_stun_servers(const sip_socket_addr& first, const sip_socket_addr& second);
    std::optional<sip_socket_addr> get_stun_server() const { return nat_.server(); }
    void get_nat_mapping() { nat_.start(); }
    const sip_socket_addr& mapped() const { return nat_.mapped(); } // port 0: none is known
    bool stun_failed() const { return nat_.failed(); }

    // ---- Life

    void update();     // the stack's settings have changed
    void try_delete(); // a user has left; the transport may be gone afterwards

    // A whole message: a datagram, or one from a stream with its header length as sort key.
    void recv_sip_msg(packet data, const sip_arrival& arrival);

    void serial_event(serial* sender, event& e) override;
    void serial_timeout(context_t timer) override;

protected:
    // Who gets the request, if anybody; may be an endpoint that is made for it.
    virtual sip_transaction_user* find_owner(const sip_new_request& request) = 0;
    // A final response whose INVITE transaction is gone; it has had its ACK.
    virtual void late_invite_response(const SIPMessage&, const sip_destination& /*source*/) {}
    virtual bool in_use() const = 0; // by a registrar or an interface
    // The last call before the transport is destroyed; nothing can be sent any more.
    virtual void drop_endpoints() = 0;
    virtual void update_users() = 0;
    // A permanent connection had closed and is being opened again.
    virtual void connection_lost(tsip_conn_ref connection) = 0;

    // The first interface that has a domain and that name as its proxy or alternative proxy.
    struct proxy_domain {
        std::string proxy;
        std::string alt_proxy;
        std::string domain;
    };
    virtual std::optional<proxy_domain> domain_of_proxy(std::string_view name) const = 0;

private:
    enum timer_context : context_t { tcp_timer = 1, nat_timer };

    struct family {
        serial_ptr<socket_provider> provider;
        serial_ptr<socket> port_socket; // for datagrams, or the one that listens
        sip_socket_addr local;
    };

    // The port's own sockets
    void open_port(family& of);
    family* family_of_socket(const serial* candidate); // null for any other socket
    const family& family_of_peer(const ip_addr& addr) const;
    void on_bind_result(socket_event_bind_result& e, serial* sender);
    void on_datagram(socket_event_recvfrom_result& e, serial* sender);
    void on_socket_closed(serial* sender, tsip_conn* connection);
    void close_socket(socket& closed, const family& of);
    sip_socket_addr port_to_map() const override;
    void send_datagram(const sip_socket_addr& to, packet data) override;
    const sip_debug& notes() const override { return *this; }

    // Connections
    text tls_name() const;
    socket* create_stream_socket(tsip_conn& connection, const family& of, uint32_t tls_options);
    void on_listen_result(socket_event_listen_result& offer, serial* sender);
    void connect(tsip_conn& connection);
    void on_accept_complete(socket_event_accept_complete& e, tsip_conn& connection);
    void on_connect_complete(socket_event_connect_complete& e, tsip_conn& connection);
    bool certificate_bears(std::string_view host, const certificate_names& names) const;
    void begin_traffic(tsip_conn& connection);
    void ask_for_data(tsip_conn& connection);
    void on_recv_result(socket_event_recv_result& e, tsip_conn& connection);
    void recv_stream(tsip_conn& connection, packet data);
    tsip_conn* find_connection(tsip_direction direction, const sip_destination& to,
                               uint16_t alt_port) const;
    tsip_conn& connection_for(const SIPMessage& message, const sip_destination& to);
    void xmit_on(tsip_conn& connection, packet data, sip_transaction* transaction);
    tsip_conn* find_outgoing(tsip_conn_ref ref) const;
    std::vector<tsip_conn_ref> all_connections() const;
    void give_up(tsip_conn& connection);
    void shut_down(tsip_conn& connection);
    void shut_down_for_deletion();
    void on_connection_closed(tsip_conn& connection);
    void supervise_connections();

    // Received messages
    bool check_overload();
    void recv_stray_response(const SIPMessage& response, const sip_arrival& arrival);
    void recv_new_request(std::unique_ptr<SIPMessage> message, const sip_arrival& arrival);
    void answer_stray_request(const sip_new_request& request, tsip_conn_ref connection);

    sip_stack& stack_;
    const sip_transport_config config_;
    family ip4_;
    family ip6_;
    std::unique_ptr<tsip_conn_table> connections_;
    p_timer tcp_timer_;
    bool bound_ = false;
    bool deleting_ = false;
    bool connections_shut_down_ = false; // for the deletion, and none has been opened since
    bool dropping_endpoints_ = false;    // they may call try_delete
    sip_nat_mapping nat_;
    std::unique_ptr<sip_transaction_table> transactions_;
};

} // namespace tarv_os

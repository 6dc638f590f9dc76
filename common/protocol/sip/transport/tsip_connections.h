// Opens, uses and closes the TCP and TLS connections of a transport.
#pragma once

#include "common/os/timer.h"
#include "common/protocol/sip/transport/sip_transport.h"
#include "common/protocol/sip/transport/tsip_conn.h"

namespace tarv_os {

class tsip_connections {
public:
    // The transport must call supervise() for events of `timer`.
    tsip_connections(sip_transport& transport, const sip_transport_config& config, context_t timer);

    void start(); // starts to check for idle and lost connections
    void stop() { timer_.stop(); }
    void supervise(); // call this when the timer has expired
    void set_trace(bool on);

    // ---- Their sockets

    // Finds the connection to which an event belongs. Returns null for other sockets.
    tsip_conn* find(context_t socket_context, const serial* sender) const;
    void accept(const socket_event_listen_result& offer, const sip_port_socket& offered_by);
    // Returns false if the event isn't meant for a connection.
    bool handle_event(event& e, tsip_conn& connection);
    void on_closed(tsip_conn& connection);

    // ---- Messages

    // If the connection fails before the message is sent, the transaction is notified, if there is
    // one.
    void xmit(const SIPMessage& message, packet data, const sip_destination& to,
              sip_transaction* transaction);
    bool is_up(tsip_conn_ref ref) const;
    // True if the certificate is valid for the expected host, or if no host is expected.
    bool check_certificate(std::string_view expected, const certificate_names& names) const;

    // ---- Closing

    // The peer has proved its identity, so its connection no longer counts as unauthenticated.
    void mark_authenticated(tsip_conn_ref ref);
    void close(tsip_conn_ref outgoing);          // does nothing for incoming connections
    void make_permanent(tsip_conn_ref outgoing); // reopens the connection whenever it is lost
    void give_up_all();
    void end(); // closes all connections; the transport waits until empty()
    bool empty() const { return table_.empty(); }

private:
    void on_accept_complete(socket_event_accept_complete& e, tsip_conn& connection);
    void on_connect_complete(socket_event_connect_complete& e, tsip_conn& connection);
    void on_recv_result(socket_event_recv_result& e, tsip_conn& connection);
    void on_send_result(socket_event_send_result&, tsip_conn& connection);

    text tls_name() const;
    socket* create_socket(tsip_conn& connection, const sip_port_socket& of, uint32_t tls_options);
    void connect(tsip_conn& connection);
    void begin_traffic(tsip_conn& connection);
    void ask_for_data(tsip_conn& connection);
    void write(tsip_conn& connection, packet data);
    void update_held_bytes(tsip_conn& connection);
    void end_unfinished();
    void abort(tsip_conn& connection);
    void recv_stream(tsip_conn& connection, packet data);
    bool certificate_bears(std::string_view host, const certificate_names& names) const;

    tsip_conn* find_to(tsip_direction direction, const sip_destination& to,
                       uint16_t alt_port) const;
    tsip_conn& connection_for(const SIPMessage& message, const sip_destination& to);
    tsip_conn* find_outgoing(tsip_conn_ref ref) const;
    std::vector<tsip_conn_ref> all() const;
    void give_up(tsip_conn& connection);
    void shut_down(tsip_conn& connection);

    sip_transport& transport_;
    sip_stack& stack_;
    const sip_transport_config& config_;
    unauthenticated_peers unauthenticated_;
    tsip_conn_table table_;
    p_timer timer_;
    bool ending_ = false;
    bool all_shut_down_ = false; // set by end(); reset when a new socket is created
};

} // namespace tarv_os

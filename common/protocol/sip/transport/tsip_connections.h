// Opens, uses and closes the TCP and TLS connections of a transport.
#pragma once

#include "common/os/timer.h"
#include "common/protocol/sip/transport/sip_transport.h"
#include "common/protocol/sip/transport/tsip_conn.h"

namespace tarv_os {

class tsip_connections {
public:
    // The transport passes timer events to supervise().
    tsip_connections(sip_transport& transport, const sip_transport_config& config, context_t timer);

    void start(); // supervises idle and permanent connections from now on
    void stop() { timer_.stop(); }
    void supervise(); // the timer has expired
    void set_trace(bool on);

    // ---- Their sockets

    // The connection that an event belongs to; null for any other socket.
    tsip_conn* find(context_t socket_context, const serial* sender) const;
    void accept(const socket_event_listen_result& offer, const sip_port_socket& offered_by);
    bool handle_event(event& e, tsip_conn& connection); // false if the event is for another part
    void on_closed(tsip_conn& connection);

    // ---- Messages

    // If the connection fails before the message is sent, the transaction, if any, is notified.
    void xmit(const SIPMessage& message, packet data, const sip_destination& to,
              sip_transaction* transaction);
    bool is_up(tsip_conn_ref ref) const;
    // Whether the certificate names the expected host. Any certificate will do if that is empty.
    bool check_certificate(std::string_view expected, const certificate_names& names) const;

    // ---- Closing

    void mark_authenticated(tsip_conn_ref ref);  // its peer has proved its identity
    void close(tsip_conn_ref outgoing);          // ignores incoming ones
    void make_permanent(tsip_conn_ref outgoing); // reopens it whenever it is lost
    void give_up_all();
    void end(); // the transport then waits until there are none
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
    bool all_shut_down_ = false; // by end(), and none has been opened since
};

} // namespace tarv_os

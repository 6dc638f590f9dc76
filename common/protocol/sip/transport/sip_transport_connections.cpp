// A transport on TCP and TLS: how its connections begin, carry messages and end.
#include "common/protocol/sip/message/sip_message.h"
#include "common/protocol/sip/transaction/sip_transaction.h"
#include "common/protocol/sip/transport/sip_transport.h"
#include "common/protocol/sip/transport/tsip_conn.h"

namespace tarv_os {

using conn_state = tsip_conn::states;

constexpr int32_t stream_receive_size = 2000;
constexpr uint32_t idle_connection_seconds = 32;

// ---- Beginning

text sip_transport::tls_name() const {
    if (protocol() != sip_protocol::tls)
        return {};
    return config_.tls_name.empty() ? stack_.default_tls_name() : config_.tls_name;
}

socket* sip_transport::create_stream_socket(tsip_conn& connection, const family& of,
                                            uint32_t tls_options) {
    connections_shut_down_ = false;
    if (!of.provider)
        return nullptr;
    const bool tls = protocol() == sip_protocol::tls;
    const char* name = connection.direction == tsip_direction::incoming
                           ? (tls ? "SIPS_IN" : "TSIP_IN")
                           : (tls ? "SIPS_OUT" : "TSIP_OUT");
    const uint32_t options =
        socket_option::keepalive | socket_option::priority1 | (tls ? tls_options : 0);
    connection.stream_socket = of.provider->create_socket(socket_type::stream, options, *this,
                                                          connection.ref.number, name, trace);
    return connection.stream_socket;
}

void sip_transport::on_listen_result(socket_event_listen_result& offer, serial* sender) {
    if (!bound_)
        return;
    note("sip_transport::serial_event(SOCKET_LISTEN_RESULT) ...");
    const serial_ref listener(sender);
    const family* offered_by = family_of_socket(sender);
    if (!offered_by)
        return send(listener, socket_event_accept{});

    tsip_conn& connection =
        connections_->add(tsip_direction::incoming, {offer.remote_addr, offer.remote_port});
    const uint32_t options = mutual_tls() ? uint32_t{socket_option::tls_mutual} : 0;
    socket* taker = create_stream_socket(connection, *offered_by, options);
    send(listener, socket_event_accept{.socket = taker, .local_cert_name = tls_name()});
    connection.state = conn_state::accepted;
    if (!taker)
        connections_->erase(connection);
}

// Without a socket the connection stays closed, and the timer sees to it.
void sip_transport::connect(tsip_conn& connection) {
    const sip_transport_settings& settings = stack_.transport_settings();
    uint32_t options = 0;
    if (settings.tls_unchecked)
        options |= socket_option::tls_unchecked;
    if (settings.microsoft_stuff)
        options |= socket_option::tls_no_client_cert;
    const family& local = family_of_peer(connection.remote.addr);
    socket* opening = create_stream_socket(connection, local, options);
    if (!opening)
        return;
    if (settings.share_local_port)
        send(*opening, socket_event_bind{.port = local.local.port});
    send(*opening, socket_event_connect{.addr = connection.remote.addr,
                                        .port = connection.remote.port,
                                        .local_cert_name = tls_name()});
    connection.peer = {.common_name = connection.host};
    connection.state = conn_state::connecting;
}

void sip_transport::on_accept_complete(socket_event_accept_complete& e, tsip_conn& connection) {
    connection.peer = {e.remote_cert_name, std::move(e.dns_names), std::move(e.ip_addresses)};
    if (protocol() == sip_protocol::tls && mutual_tls())
        note("sip_transport::serial_event(SOCKET_ACCEPT_COMPLETE) remote certificate: %s (%s)",
             e.remote_cert_name, connection.peer.dns_names.str());
    begin_traffic(connection);
}

void sip_transport::on_connect_complete(socket_event_connect_complete& e, tsip_conn& connection) {
    connection.peer = {e.remote_cert_name, std::move(e.dns_names), std::move(e.ip_addresses)};
    if (protocol() == sip_protocol::tls && !stack_.transport_settings().no_certificate_check &&
        !check_certificate(connection.host, connection.peer)) {
        debug::printf("sip_transport::serial_event(SOCKET_CONNECT_COMPLETE) Remote server "
                      "certificate mismatch: %s (%s)",
                      e.remote_cert_name, connection.host);
        connection.error = sip_certificate_mismatch;
        return shut_down(connection);
    }
    begin_traffic(connection);
}

void sip_transport::begin_traffic(tsip_conn& connection) {
    if (connection.state == conn_state::shutting_down)
        return;
    connection.state = conn_state::connected;
    for (auto& waiting : std::exchange(connection.send_queue, {}))
        send(*connection.stream_socket, socket_event_send{std::move(waiting.data)});
    ask_for_data(connection);
}

// ---- Receiving

void sip_transport::ask_for_data(tsip_conn& connection) {
    send(*connection.stream_socket,
         socket_event_recv{.count = stream_receive_size, .options = socket_event_recv::partial});
}

void sip_transport::on_recv_result(socket_event_recv_result& e, tsip_conn& connection) {
    if (e.data) {
        note("sip_transport::serial_event(SOCKET_RECV_RESULT) %u bytes ...", e.data.length());
        recv_stream(connection, std::move(e.data));
        connection.last_activity = kernel::get_uptime();
    }
    if (e.result == socket_event_recv_result::closed)
        shut_down(connection);
    else
        ask_for_data(connection);
}

// Whatever the owners of the messages do, the connection lives until its socket reports the end.
void sip_transport::recv_stream(tsip_conn& connection, packet data) {
    socket& stream = *connection.stream_socket;
    const sip_arrival arrival{.connection = connection.ref,
                              .local = {stream.local_addr, stream.local_port},
                              .source = {stream.remote_addr, stream.remote_port},
                              .cert_name = connection.peer.common_name};
    connection.received.put(std::move(data));
    while (auto piece = connection.received.next(debug_trace)) {
        if (piece->message)
            recv_sip_msg(std::move(piece->message), arrival);
        else if (packet answer = sip_too_large_answer(piece->too_large))
            send(stream, socket_event_send{std::move(answer)});
    }
}

// ---- Sending

tsip_conn* sip_transport::find_connection(tsip_direction direction, const sip_destination& to,
                                          uint16_t alt_port) const {
    for (tsip_conn* candidate : connections_->find(direction, {to.addr, to.port}, alt_port))
        if (protocol() != sip_protocol::tls || check_certificate(to.name, candidate->peer))
            return candidate;
    return nullptr;
}

tsip_conn& sip_transport::connection_for(const SIPMessage& message, const sip_destination& to) {
    using enum tsip_direction;
    if (tsip_conn* given = connections_->find(to.connection)) {
        connections_->move_to_end(*given);
        return *given;
    }
    const bool request = message.is_request();
    tsip_conn* found = find_connection(request ? outgoing : incoming, to, 0);
    // Only a certificate shows that a connection of the other direction leads to the same peer.
    if (!found && protocol() == sip_protocol::tls)
        found = find_connection(request ? incoming : outgoing, to, to.alt_port);
    if (found)
        return *found;

    note("sip_transport::xmit() Open new %s connection to %#a:%u (%s) ...",
         sip_transport_name(protocol()), to.addr, to.port, to.name);
    tsip_conn& added = connections_->add(outgoing, {to.addr, to.port});
    added.host = to.name;
    return added;
}

void sip_transport::xmit_on(tsip_conn& connection, packet data, sip_transaction* transaction) {
    if (connection.state == conn_state::closed && !connection.permanent)
        connect(connection);
    const char* kind = sip_transport_name(protocol());
    const auto& [addr, port] = connection.remote;
    if (connection.state == conn_state::connected && connection.stream_socket) {
        note("sip_transport::xmit() Sending %s message to %#a:%u ...", kind, addr, port);
        send(*connection.stream_socket, socket_event_send{std::move(data)});
    } else {
        note("sip_transport::xmit() Enqueue %s message for %#a:%u ...", kind, addr, port);
        connection.send_queue.push_back({std::move(data), transaction});
    }
    connection.last_activity = kernel::get_uptime();
}

// ---- Ending

tsip_conn* sip_transport::find_outgoing(tsip_conn_ref ref) const {
    tsip_conn* found = connections_->find(ref);
    return found && found->direction == tsip_direction::outgoing ? found : nullptr;
}

void sip_transport::set_connection_permanent(tsip_conn_ref ref) {
    tsip_conn* connection = find_outgoing(ref);
    if (!connection)
        return;
    note("sip_transport::set_connection_permanent(%a:%u) ", connection->remote.addr,
         connection->remote.port);
    connection->permanent = !deleting_;
}

void sip_transport::close_connection(tsip_conn_ref ref) {
    tsip_conn* connection = find_outgoing(ref);
    if (!connection)
        return;
    note("sip_transport::close_connection(%a:%u) ", connection->remote.addr,
         connection->remote.port);
    give_up(*connection);
}

void sip_transport::shutdown_connections() {
    bound_ = false;
    for (const tsip_conn_ref ref : all_connections())
        give_up(*connections_->find(ref));
}

std::vector<tsip_conn_ref> sip_transport::all_connections() const {
    std::vector<tsip_conn_ref> refs = connections_->all(tsip_direction::outgoing);
    std::ranges::copy(connections_->all(tsip_direction::incoming), std::back_inserter(refs));
    return refs;
}

// What is sent until the socket reports the end still goes to the socket.
void sip_transport::give_up(tsip_conn& connection) {
    connection.permanent = false;
    if (connection.stream_socket)
        send(*connection.stream_socket, socket_event_shutdown{});
}

// Nothing more goes to the socket.
void sip_transport::shut_down(tsip_conn& connection) {
    if (std::exchange(connection.state, conn_state::shutting_down) != conn_state::shutting_down)
        send(*connection.stream_socket, socket_event_shutdown{});
}

// Afterwards every connection that is left waits for its socket to end.
void sip_transport::shut_down_for_deletion() {
    if (std::exchange(connections_shut_down_, true))
        return;
    for (const tsip_conn_ref ref : all_connections()) {
        tsip_conn& connection = *connections_->find(ref);
        connection.permanent = false;
        if (connection.stream_socket)
            shut_down(connection);
        else
            connections_->erase(connection);
    }
}

// The transactions hear it last: what their owners send then must not wait for this socket.
void sip_transport::on_connection_closed(tsip_conn& connection) {
    const ip_addr& peer = connection.remote.addr;
    if (socket* closed = connection.stream_socket.take())
        close_socket(*closed, ip_addr_is_unspecified(peer) ? ip4_ : family_of_peer(peer));
    if (connection.state == conn_state::connecting)
        connection.error = sip_connect_failed;
    const sip_transport_error error = std::exchange(connection.error, sip_no_transport_error);
    const auto unsent = std::exchange(connection.send_queue, {});
    connection.state = conn_state::closed;
    connection.received = {};
    if (!connection.permanent)
        connections_->erase(connection);
    for (const auto& message : unsent)
        if (message.transaction)
            message.transaction->transport_error(error);
}

static bool is_idle_connection(const tsip_conn& connection) {
    return connection.last_activity &&
           kernel::get_uptime() > uint64_t{connection.last_activity} + idle_connection_seconds;
}

void sip_transport::supervise_connections() {
    note("sip_transport::serial_timeout(tcp_timer) ...");
    const serial_ref self(this); // who hears of a lost connection may be the last user
    for (const tsip_conn_ref ref : connections_->all(tsip_direction::outgoing)) {
        tsip_conn* connection = self.get() ? connections_->find(ref) : nullptr;
        if (!connection)
            continue;
        if (connection->stream_socket) {
            if (!connection->permanent && is_idle_connection(*connection))
                give_up(*connection);
        } else if (connection->permanent) {
            connect(*connection);
            connection_lost(ref);
        } else {
            on_connection_closed(*connection); // given up while it was closed
        }
    }
}

} // namespace tarv_os

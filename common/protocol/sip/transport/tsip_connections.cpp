#include "common/protocol/sip/transport/tsip_connections.h"

#include "common/protocol/sip/message/sip_message.h"
#include "common/protocol/sip/transaction/sip_transaction_table.h"

#include <set>

namespace tarv_os {

using conn_state = tsip_conn::states;

constexpr int32_t stream_receive_size = 2000;
constexpr uint32_t idle_connection_seconds = 32;
constexpr uint32_t supervision_ticks = 5 * ticks_per_second;

tsip_connections::tsip_connections(sip_transport& transport, const sip_transport_config& config,
                                   context_t timer)
    : transport_(transport), stack_(transport.stack()), config_(config),
      unauthenticated_([this](unauthenticated_peer& one) { abort(static_cast<tsip_conn&>(one)); }),
      timer_(transport, timer) {}

void tsip_connections::start() {
    timer_.start(supervision_ticks);
}

void tsip_connections::set_trace(bool on) {
    for (const tsip_conn_ref ref : all())
        if (socket* stream = table_.find(ref)->stream_socket)
            stream->trace = on;
}

// ---- Events

tsip_conn* tsip_connections::find(context_t socket_context, const serial* sender) const {
    tsip_conn* found = table_.find(tsip_conn_ref{socket_context});
    // Events of a former socket are ignored.
    return found && found->stream_socket == sender ? found : nullptr;
}

bool tsip_connections::handle_event(event& e, tsip_conn& connection) {
    return dispatch<&tsip_connections::on_accept_complete, &tsip_connections::on_connect_complete,
                    &tsip_connections::on_recv_result, &tsip_connections::on_send_result>(
        *this, e, connection);
}

// ---- Opening

text tsip_connections::tls_name() const {
    if (transport_.protocol() != sip_protocol::tls)
        return {};
    return config_.tls_name.empty() ? stack_.default_tls_name() : config_.tls_name;
}

socket* tsip_connections::create_socket(tsip_conn& connection, const sip_port_socket& of,
                                        uint32_t tls_options) {
    all_shut_down_ = false;
    if (!of.provider)
        return nullptr;
    const bool tls = transport_.protocol() == sip_protocol::tls;
    const char* name = connection.direction == tsip_direction::incoming
                           ? (tls ? "SIPS_IN" : "TSIP_IN")
                           : (tls ? "SIPS_OUT" : "TSIP_OUT");
    const uint32_t options =
        socket_option::keepalive | socket_option::priority1 | (tls ? tls_options : 0);
    connection.stream_socket = of.provider->create_socket(
        socket_type::stream, options, transport_, connection.ref.number, name, transport_.trace);
    return connection.stream_socket;
}

void tsip_connections::accept(const socket_event_listen_result& offer,
                              const sip_port_socket& offered_by) {
    tsip_conn& connection =
        table_.add(tsip_direction::incoming, {offer.remote_addr, offer.remote_port});
    const uint32_t options = transport_.mutual_tls() ? uint32_t{socket_option::tls_mutual} : 0;
    socket* accepting = create_socket(connection, offered_by, options);
    transport_.send(*offered_by.port_socket,
                    socket_event_accept{.socket = accepting, .local_cert_name = tls_name()});
    connection.state = conn_state::accepted;
    if (!accepting)
        return table_.erase(connection);
    unauthenticated_.add(connection);
}

// If no socket can be created, the next supervise() tries again.
void tsip_connections::connect(tsip_conn& connection) {
    const sip_transport_settings& settings = stack_.transport_settings();
    uint32_t options = 0;
    if (settings.tls_unchecked)
        options |= socket_option::tls_unchecked;
    if (settings.microsoft_stuff)
        options |= socket_option::tls_no_client_cert;
    const sip_port_socket& local = transport_.socket_for(connection.remote.addr);
    socket* opening = create_socket(connection, local, options);
    if (!opening)
        return;
    if (settings.share_local_port)
        transport_.send(*opening, socket_event_bind{.port = local.local.port});
    transport_.send(*opening, socket_event_connect{.addr = connection.remote.addr,
                                                   .port = connection.remote.port,
                                                   .local_cert_name = tls_name()});
    connection.peer = {.common_name = connection.host};
    connection.state = conn_state::connecting;
}

void tsip_connections::on_accept_complete(socket_event_accept_complete& e, tsip_conn& connection) {
    connection.peer = {e.remote_cert_name, std::move(e.dns_names), std::move(e.ip_addresses)};
    if (transport_.protocol() == sip_protocol::tls && transport_.mutual_tls())
        transport_.note(
            "sip_transport::serial_event(SOCKET_ACCEPT_COMPLETE) remote certificate: %s (%s)",
            e.remote_cert_name, connection.peer.dns_names.str());
    begin_traffic(connection);
}

void tsip_connections::on_connect_complete(socket_event_connect_complete& e,
                                           tsip_conn& connection) {
    connection.peer = {e.remote_cert_name, std::move(e.dns_names), std::move(e.ip_addresses)};
    if (transport_.protocol() == sip_protocol::tls &&
        !stack_.transport_settings().no_certificate_check &&
        !check_certificate(connection.host, connection.peer)) {
        debug::printf("sip_transport::serial_event(SOCKET_CONNECT_COMPLETE) Remote server "
                      "certificate mismatch: %s (%s)",
                      e.remote_cert_name, connection.host);
        connection.error = sip_certificate_mismatch;
        return shut_down(connection);
    }
    begin_traffic(connection);
}

void tsip_connections::begin_traffic(tsip_conn& connection) {
    if (connection.state == conn_state::shutting_down)
        return;
    connection.state = conn_state::connected;
    for (auto& waiting : std::exchange(connection.send_queue, {}))
        write(connection, std::move(waiting.data));
    ask_for_data(connection);
}

// ---- Receiving

void tsip_connections::ask_for_data(tsip_conn& connection) {
    transport_.send(
        *connection.stream_socket,
        socket_event_recv{.count = stream_receive_size, .options = socket_event_recv::partial});
}

void tsip_connections::on_recv_result(socket_event_recv_result& e, tsip_conn& connection) {
    if (connection.aborted)
        return;
    if (e.data) {
        transport_.note("sip_transport::serial_event(SOCKET_RECV_RESULT) %u bytes ...",
                        e.data.length());
        recv_stream(connection, std::move(e.data));
        connection.last_activity = kernel::get_uptime();
        update_held_bytes(connection);
        if (connection.aborted)
            return;
    }
    if (e.result == socket_event_recv_result::closed)
        shut_down(connection);
    else
        ask_for_data(connection);
}

// Handling a message can't delete the connection: that happens when its socket reports the end.
void tsip_connections::recv_stream(tsip_conn& connection, packet data) {
    socket& stream = *connection.stream_socket;
    const sip_arrival arrival{.connection = connection.ref,
                              .local = {stream.local_addr, stream.local_port},
                              .source = {stream.remote_addr, stream.remote_port},
                              .cert_name = connection.peer.common_name};
    connection.received.put(std::move(data));
    while (auto piece = connection.received.next(transport_.note)) {
        connection.unfinished_rounds = 0;
        if (piece->message) {
            connection.has_sent_message = true;
            connection.record_activity();
            transport_.recv_sip_msg(std::move(piece->message), arrival);
        } else if (packet answer = sip_too_large_answer(piece->too_large))
            write(connection, std::move(answer));
    }
}

// ---- Sending

void tsip_connections::write(tsip_conn& connection, packet data) {
    if (connection.aborted)
        return;
    connection.unread.sent(static_cast<size_t>(data.length()));
    transport_.send(*connection.stream_socket, socket_event_send{std::move(data)});
    if (connection.unread.are_too_many(connection.is_unauthenticated() ? 1 : 10))
        abort(connection);
    else
        update_held_bytes(connection);
}

void tsip_connections::on_send_result(socket_event_send_result&, tsip_conn& connection) {
    connection.unread.has_room();
    update_held_bytes(connection);
}

bool tsip_connections::is_up(tsip_conn_ref ref) const {
    const tsip_conn* found = table_.find(ref);
    return found && found->state == conn_state::connected;
}

tsip_conn* tsip_connections::find_to(tsip_direction direction, const sip_destination& to,
                                     uint16_t alt_port) const {
    for (tsip_conn* candidate : table_.find(direction, {to.addr, to.port}, alt_port))
        if (candidate->state != conn_state::shutting_down &&
            (transport_.protocol() != sip_protocol::tls ||
             check_certificate(to.name, candidate->peer)))
            return candidate;
    return nullptr;
}

tsip_conn& tsip_connections::connection_for(const SIPMessage& message, const sip_destination& to) {
    using enum tsip_direction;
    tsip_conn* const given = table_.find(to.connection);
    if (given && given->state != conn_state::shutting_down) {
        table_.move_to_end(*given);
        return *given;
    }
    const bool request = message.is_request(), tls = transport_.protocol() == sip_protocol::tls;
    tsip_conn* found = find_to(request ? outgoing : incoming, to, 0);
    // A connection opened by the other side can only be used if a certificate shows that it leads
    // to the same peer, or if there can be no second one between the same ports.
    if (!found && (tls || stack_.transport_settings().share_local_port))
        found = find_to(request ? incoming : outgoing, to, tls ? to.alt_port : 0);
    if (found)
        return *found;

    transport_.note("sip_transport::xmit() Open new %s connection to %#a:%u (%s) ...",
                    sip_transport_name(transport_.protocol()), to.addr, to.port, to.name);
    tsip_conn& added = table_.add(outgoing, {to.addr, to.port});
    added.host = to.name;
    return added;
}

void tsip_connections::xmit(const SIPMessage& message, packet data, const sip_destination& to,
                            sip_transaction* transaction) {
    tsip_conn& connection = connection_for(message, to);
    if (connection.state == conn_state::closed && !connection.permanent)
        connect(connection);
    const char* kind = sip_transport_name(transport_.protocol());
    const auto& [addr, port] = connection.remote;
    if (connection.state == conn_state::connected && connection.stream_socket) {
        transport_.note("sip_transport::xmit() Sending %s message to %#a:%u ...", kind, addr, port);
        write(connection, std::move(data));
    } else {
        transport_.note("sip_transport::xmit() Enqueue %s message for %#a:%u ...", kind, addr,
                        port);
        connection.send_queue.push_back({std::move(data), transaction});
    }
    connection.last_activity = kernel::get_uptime();
}

// ---- Closing

tsip_conn* tsip_connections::find_outgoing(tsip_conn_ref ref) const {
    tsip_conn* found = table_.find(ref);
    return found && found->direction == tsip_direction::outgoing ? found : nullptr;
}

void tsip_connections::make_permanent(tsip_conn_ref ref) {
    tsip_conn* connection = find_outgoing(ref);
    if (!connection)
        return;
    transport_.note("sip_transport::set_connection_permanent(%a:%u) ", connection->remote.addr,
                    connection->remote.port);
    connection->permanent = !ending_;
}

// If other registrations have used the connection, they can't be reached any more, so they register
// again.
void tsip_connections::close(tsip_conn_ref ref) {
    tsip_conn* connection = find_outgoing(ref);
    if (!connection)
        return;
    transport_.note("sip_transport::close_connection(%a:%u) ", connection->remote.addr,
                    connection->remote.port);
    const bool was_kept = connection->permanent;
    give_up(*connection);
    if (was_kept)
        transport_.connection_lost(ref);
}

void tsip_connections::give_up_all() {
    for (const tsip_conn_ref ref : all())
        give_up(*table_.find(ref));
}

std::vector<tsip_conn_ref> tsip_connections::all() const {
    std::vector<tsip_conn_ref> refs = table_.all(tsip_direction::outgoing);
    std::ranges::copy(table_.all(tsip_direction::incoming), std::back_inserter(refs));
    return refs;
}

// Queued messages may still be sent until the socket reports the end.
void tsip_connections::give_up(tsip_conn& connection) {
    connection.permanent = false;
    if (connection.stream_socket)
        transport_.send(*connection.stream_socket, socket_event_shutdown{});
}

// Sends nothing more on this connection.
void tsip_connections::shut_down(tsip_conn& connection) {
    if (std::exchange(connection.state, conn_state::shutting_down) != conn_state::shutting_down)
        transport_.send(*connection.stream_socket, socket_event_shutdown{});
}

// A peer that doesn't read or send anything may not answer an orderly shutdown.
void tsip_connections::abort(tsip_conn& connection) {
    connection.leave_unauthenticated();
    connection.state = conn_state::shutting_down;
    if (!std::exchange(connection.aborted, true))
        transport_.send(*connection.stream_socket, socket_event_shutdown{.abort = true});
}

void tsip_connections::mark_authenticated(tsip_conn_ref ref) {
    if (tsip_conn* connection = table_.find(ref))
        connection->leave_unauthenticated();
}

void tsip_connections::update_held_bytes(tsip_conn& connection) {
    connection.set_buffered_bytes(connection.received.buffered() + connection.unread.bytes());
}

// When this returns, all remaining connections are waiting for their socket to close.
void tsip_connections::end() {
    ending_ = true;
    if (std::exchange(all_shut_down_, true))
        return;
    for (const tsip_conn_ref ref : all()) {
        tsip_conn& connection = *table_.find(ref);
        connection.permanent = false;
        if (connection.stream_socket)
            shut_down(connection);
        else
            table_.erase(connection);
    }
}

// Notifies the transactions last, because their owners may send new messages, which need another
// socket.
void tsip_connections::on_closed(tsip_conn& connection) {
    const ip_addr& peer = connection.remote.addr;
    if (socket* closed = connection.stream_socket.take())
        transport_.close_socket(
            *closed,
            transport_.socket_for(ip_addr_is_unspecified(peer) ? ip_addr::v4(0, 0, 0, 0) : peer));
    if (connection.state == conn_state::connecting)
        connection.error = sip_connect_failed;
    const sip_transport_error error = std::exchange(connection.error, sip_no_transport_error);
    const auto unsent = std::exchange(connection.send_queue, {});
    connection.state = conn_state::closed;
    connection.received = {};
    connection.unread = {};
    connection.aborted = false; // a permanent connection is opened again
    if (!connection.permanent)
        table_.erase(connection);
    for (const auto& message : unsent)
        if (message.transaction)
            message.transaction->transport_error(error);
}

static bool is_idle_connection(const tsip_conn& connection) {
    return connection.last_activity &&
           kernel::get_uptime() > uint64_t{connection.last_activity} + idle_connection_seconds;
}

// Connections with open requests aren't idle: a phone may ring for a long time. A caller behind NAT
// could not be reached over a new connection, and some peers give up a request with its connection.
static std::set<tsip_conn_ref> awaiting_answers(const sip_transaction_table& transactions) {
    std::set<tsip_conn_ref> connections;
    for (const auto* side : {&transactions.clients(), &transactions.servers()})
        for (const sip_transaction& each : *side)
            if (!each.is_final())
                connections.insert(each.connection());
    return connections;
}

void tsip_connections::supervise() {
    start();
    transport_.note("sip_transport::serial_timeout(tcp_timer) ...");
    const serial_ref self(&transport_); // transactions that are notified may delete the transport
    const std::set<tsip_conn_ref> in_use = awaiting_answers(transport_.transactions());
    for (const tsip_conn_ref ref : table_.all(tsip_direction::outgoing)) {
        tsip_conn* connection = self.get() ? table_.find(ref) : nullptr;
        if (!connection)
            continue;
        if (connection->stream_socket) {
            if (!connection->permanent && is_idle_connection(*connection) && !in_use.contains(ref))
                shut_down(*connection);
        } else if (connection->permanent) {
            connect(*connection);
            transport_.connection_lost(ref);
        } else {
            on_closed(*connection); // the connection was given up while it had no socket
        }
    }
    if (self.get())
        end_unfinished();
}

// Closes connections that have sent nothing, or only part of a message, for half a minute. A peer
// that has sent a complete message may stay silent, because it could not be reached over a new
// connection.
void tsip_connections::end_unfinished() {
    constexpr int patience = 6; // number of checks, together half a minute
    for (const tsip_conn_ref ref : table_.all(tsip_direction::incoming)) {
        tsip_conn& connection = *table_.find(ref);
        const bool waits = !connection.has_sent_message || connection.received.buffered();
        connection.unfinished_rounds = waits ? connection.unfinished_rounds + 1 : 0;
        if (connection.unfinished_rounds > patience && connection.stream_socket)
            abort(connection);
    }
}

} // namespace tarv_os

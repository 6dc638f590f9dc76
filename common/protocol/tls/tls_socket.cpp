#include "common/protocol/tls/tls_socket.h"

#include "common/lib/document/xml.h"
#include "common/os/debug.h"
#include "common/os/log_events.h"
#include "common/protocol/tls/tls_socket_provider.h"

#include <algorithm>

namespace tarv_os {

tls_socket::tls_socket(tls_socket_provider& provider, uint32_t options, const char* name,
                       bool trace)
    : socket("TLS_SOCKET", mem_stamp_of_block(this), trace, &provider), provider_(provider),
      tcp_(provider.tcp().create_socket(socket_type::stream, options, *this, 0, name, trace)),
      context_(std::make_unique<tls_context>(tls_transport::stream)),
      records_(std::make_unique<tls_record_layer>(provider, *this, *context_)) {
    this->options = options;
}

tls_socket::~tls_socket() {
    watch("_TLS_SOCKET");
}

void tls_socket::describe(const void* object, packet& into) {
    const auto& s = *static_cast<const tls_socket*>(object);
    into.put_tail(
        lib_string("%s.%u name=%s state=%i connected=%i app_closed=%i tcp_closed=%i recv_bytes=%i "
                   "wait_recv=%i send_requested=%i up=%x down=%x",
                   s.name(), s.level(), s.tcp_ && !s.tcp_closed_ ? s.tcp_->name() : "", s.state_,
                   s.connected_, s.user_closed_, s.tcp_closed_, s.requested_, s.reading_paused_,
                   s.send_pending_, s.user(), s.tcp_));
}

void tls_socket::serial_event(serial* sender, event& e) {
    const bool plain = state_ == state::plain;
    if (auto* shutdown = e.as<socket_event_shutdown>())
        on_shutdown(*shutdown, sender);
    else if (e.is<socket_event_listen, socket_event_listen_cancel>() ||
             (plain && e.is<socket_event_send, socket_event_recv>()))
        to_tcp(std::move(e));
    else if (e.is<socket_event_listen_result>() ||
             (plain && e.is<socket_event_send_result, socket_event_recv_result>()))
        send_bound(std::move(e));
    else if (e.is<socket_event_sendto, socket_event_sendfromto, socket_event_recvfrom_result>())
        assertion_failed("TLS socket received UDP message");
    else
        dispatch<&tls_socket::on_connect, &tls_socket::on_connect_complete,
                 &tls_socket::on_tls_upgrade, &tls_socket::on_bind, &tls_socket::on_bind_result,
                 &tls_socket::on_listen_cancel_complete, &tls_socket::on_listen_assign,
                 &tls_socket::on_accept, &tls_socket::on_accept_complete, &tls_socket::on_send,
                 &tls_socket::on_send_result, &tls_socket::on_recv, &tls_socket::on_recv_result>(
            *this, e);
}

void tls_socket::to_tcp(event e) {
    if (tcp_)
        send(*tcp_, std::move(e));
}

// ---- Connecting

void tls_socket::copy_local_end() {
    if (!tcp_)
        return;
    local_addr = tcp_->local_addr;
    local_port = tcp_->local_port;
}

void tls_socket::copy_ends() {
    copy_local_end();
    if (!tcp_)
        return;
    remote_addr = tcp_->remote_addr;
    remote_port = tcp_->remote_port;
}

void tls_socket::on_connect(socket_event_connect& e) {
    if (state_ != state::created)
        return;
    state_ = options & socket_option::tls_upgrade ? state::plain : state::connecting;
    records_->use_certificate(e.local_cert_name);
    records_->start(tls_role::client);
    to_tcp(std::move(e));
}

void tls_socket::on_connect_complete(socket_event_connect_complete& e) {
    copy_ends();
    if (state_ == state::plain)
        send_bound(std::move(e));
    else if (state_ == state::connecting)
        start_client();
}

void tls_socket::on_tls_upgrade(socket_event_tls_upgrade&) {
    if (state_ == state::plain)
        start_client();
}

void tls_socket::start_client() {
    state_ = state::reading_header;
    records_->send_client_hello();
    read_header();
}

// ---- Listening

void tls_socket::on_bind(socket_event_bind& e) {
    to_tcp(std::move(e));
    copy_local_end();
}

void tls_socket::on_bind_result(socket_event_bind_result& e) {
    copy_local_end();
    send_bound(std::move(e));
}

void tls_socket::on_listen_cancel_complete(socket_event_listen_cancel_complete& e) {
    state_ = state::closed;
    return_tcp();
    send_bound(std::move(e));
}

// Makes another TLS socket the server of the connection. Returns its TCP socket, or null if it
// isn't a TLS socket.
socket* tls_socket::start_server(serial* taker, const text& local_cert_name) {
    auto* server = alive_as<tls_socket>(taker);
    if (!server)
        return nullptr;
    server->records_->use_certificate(local_cert_name);
    server->records_->start(tls_role::server);
    return server->tcp_;
}

void tls_socket::on_listen_assign(socket_event_listen_assign& e) {
    to_tcp(socket_event_listen_assign{.socket = start_server(e.socket, {})});
}

void tls_socket::on_accept(socket_event_accept& e) {
    if (e.socket)
        return to_tcp(socket_event_accept{.socket = start_server(e.socket, e.local_cert_name)});
    // on_listen_assign() has already made this socket the server of a connection.
    records_->use_certificate(e.local_cert_name);
    to_tcp(std::move(e));
}

void tls_socket::on_accept_complete(socket_event_accept_complete&) {
    if (state_ != state::created)
        return;
    copy_ends();
    read_header();
    provider_.handshaking_peers.add(*this);
}

// ---- The end of a handshake

void tls_socket::handshake_started() {
    in_handshake_ = true;
}

void tls_socket::handshake_done() {
    in_handshake_ = false;
    if (connected_)
        return;
    connected_ = true;
    leave_unauthenticated();
    send_pending_ = false;
    const bool server = context_->role() == tls_role::server;
    const bool known =
        context_->peer.common_name && (!server || options & socket_option::tls_mutual);
    const tls_peer peer = known ? context_->peer : tls_peer();
    if (server)
        send_bound(socket_event_accept_complete{.secure = known,
                                                .remote_cert_name = peer.common_name,
                                                .dns_names = peer.dns_names,
                                                .ip_addresses = peer.ip_addresses,
                                                .trusted = peer.trusted});
    else
        send_bound(socket_event_connect_complete{.remote_cert_name = peer.common_name,
                                                 .dns_names = peer.dns_names,
                                                 .ip_addresses = peer.ip_addresses,
                                                 .trusted = peer.trusted,
                                                 .secure = known});
}

// ---- Sending

void tls_socket::on_send(socket_event_send& e) {
    if (!records_->accepts_application_data())
        return;
    send_pending_ = true;
    if (!is_reading())
        return end_lost_send();
    capture(way::sent, e.data);
    records_->send_application_data(std::move(e.data));
}

void tls_socket::on_send_result(socket_event_send_result& e) {
    tcp_answers_ = true;
    if (std::exchange(send_pending_, false))
        send_bound(std::move(e));
}

void tls_socket::send_tcp(packet records) {
    if (!tcp_closed_)
        to_tcp(socket_event_send{.data = std::move(records)});
}

// ---- Receiving

void tls_socket::read_header() {
    state_ = state::reading_header;
    reading_paused_ = false;
    to_tcp(socket_event_recv{.count = static_cast<int>(header_.size())});
    set_buffered_bytes(static_cast<size_t>(records_->buffered()));
}

void tls_socket::on_recv_result(socket_event_recv_result& e) {
    if (e.result == socket_event_recv_result::error)
        return records_->fail(tls_close_reason::connection);
    if (e.result == socket_event_recv_result::closed)
        tcp_closed_ = true;
    if (!e.data.empty() && state_ == state::reading_header)
        on_header(e.data);
    else if (!e.data.empty() && state_ == state::reading_body)
        on_body(std::move(e.data));
    if (tcp_closed_ && is_reading()) {
        state_ = state::peer_closed;
        to_tcp(socket_event_shutdown{});
    }
}

void tls_socket::on_header(const packet& header) {
    if (header.length() != std::ssize(header_))
        return records_->fail(tls_close_reason::connection);
    header.look_head(header_.data(), header_.size());
    // The ClientHello of SSL 2.0 follows its length directly, so three of its bytes are already
    // here.
    sslv2_hello_ = header_[0] & 0x80 && header_[2] == 1;
    body_length_ =
        sslv2_hello_ ? ((header_[0] & 0x7f) << 8 | header_[1]) - 3 : header_[3] << 8 | header_[4];
    if (body_length_ < 0)
        return records_->fail(tls_close_reason::connection);
    if (tcp_closed_)
        return;
    if (!body_length_)
        return read_header();
    state_ = state::reading_body;
    to_tcp(socket_event_recv{.count = body_length_});
    set_buffered_bytes(static_cast<size_t>(body_length_ + records_->buffered()));
}

void tls_socket::on_body(packet body) {
    if (body.length() != body_length_)
        return records_->fail(tls_close_reason::connection);
    body.put_head(header_);
    if (sslv2_hello_)
        records_->recv_sslv2_hello(body);
    else
        records_->recv_record(std::move(body));
    if (!is_reading() || tcp_closed_)
        return;
    if (in_handshake_ || requested_)
        return read_header();
    state_ = state::reading_header;
    reading_paused_ = true;
}

void tls_socket::recv_application_data(packet data) {
    received_.join(std::move(data));
    deliver();
}

// From here on, the socket behaves as if the TCP connection had ended.
void tls_socket::recv_close_notify() {
    records_->close_notify();
    tcp_closed_ = true;
    if (connected_)
        deliver(delivery::last);
}

void tls_socket::on_recv(socket_event_recv& e) {
    if (user_closed_ || !(state_ == state::connecting || is_reading() || tcp_closed_))
        return;
    requested_ = std::max(e.count, 0);
    partial_ = e.options & socket_event_recv::partial;
    deliver();
    if (requested_ && reading_paused_)
        read_header();
    end_lost_send();
}

// When TCP has closed, the user's next request returns the remaining data, and the one after it
// reports the end. If a request is already waiting, its answer has the last bytes and also reports
// the end.
void tls_socket::deliver(delivery which) {
    const bool enough = received_.length() >= (partial_ ? 1 : requested_);
    if (!requested_ || !(enough || tcp_closed_))
        return;
    packet data = received_.copy_head(std::exchange(requested_, 0));
    received_.drop_head(data.length());
    const bool end = data.empty() || (which == delivery::last && received_.empty());
    if (!data.empty())
        capture(way::received, data);
    send_bound(socket_event_recv_result{.data = std::move(data),
                                        .result = end ? socket_event_recv_result::closed
                                                      : socket_event_recv_result::ok});
}

// ---- Closing

void tls_socket::on_shutdown(socket_event_shutdown& e, serial* sender) {
    if (sender == tcp_)
        on_tcp_shutdown(e.error);
    else if (sender == user())
        on_user_shutdown(e.abort);
}

// An abort must be passed to TCP, which would otherwise wait until the peer has room.
void tls_socket::on_user_shutdown(bool abort) {
    user_closed_ = true;
    switch (state_) {
    case state::reading_header:
    case state::reading_body:
        records_->close_notify();
        [[fallthrough]];
    case state::created:
    case state::connecting:
    case state::plain:
        state_ = state::user_closed;
        return to_tcp(socket_event_shutdown{.abort = abort});
    case state::tcp_returned:
        return end();
    case state::peer_closed:
    case state::user_closed:
        if (abort)
            to_tcp(socket_event_shutdown{.abort = true});
        return;
    case state::closed:
    case state::failed:
        return;
    }
}

void tls_socket::on_tcp_shutdown(uint32_t error) {
    tcp_closed_ = true;
    return_tcp();
    const bool user_reads_on = connected_ && !user_closed_;
    if (state_ == state::failed) {
        end(close_reason_ == tls_close_reason::connection ? error
                                                          : static_cast<uint32_t>(close_reason_));
    } else if (user_reads_on && (is_reading() || state_ == state::peer_closed)) {
        state_ = state::tcp_returned;
        deliver(delivery::last);
        end_lost_send();
    } else {
        end();
    }
}

// Without TCP, a send gets no answer, and a user that waits for the answer may never request the
// remaining data. So the socket ends here.
void tls_socket::end_lost_send() {
    if (state_ == state::tcp_returned && send_pending_ && tcp_answers_ && received_.empty())
        end();
}

void tls_socket::return_tcp() {
    leave_unauthenticated();
    if (tcp_)
        send(provider_.tcp(), serial_event_close{.closing = std::exchange(tcp_, nullptr)});
}

void tls_socket::abandon() {
    user_closed_ = true;
    tcp_ ? to_tcp(socket_event_shutdown{.abort = true}) : end();
}

void tls_socket::end(uint32_t error) {
    state_ = state::closed;
    if (!user())
        send(provider_, serial_event_close{.closing = this});
    send_bound(socket_event_shutdown{.error = error});
    unbind();
}

void tls_socket::fail(tls_close_reason reason) {
    if (!is_reading())
        return;
    close_reason_ = reason;
    state_ = state::failed;
    to_tcp(socket_event_shutdown{.abort = true});
}

// ---- Administration

void tls_socket::report_error(way which, tls_alert alert) {
    serial* log = provider_.error_log();
    if (!log)
        return;
    const bool sent = which == way::sent;
    xml_io details;
    const xml_io::index error = details.add_tag(xml_io::none, "tls_error");
    details.add_attrib_ip(error, "from", sent ? local_addr : remote_addr);
    details.add_attrib_unsigned(error, "from_port", sent ? local_port : remote_port);
    details.add_attrib_ip(error, "to", sent ? remote_addr : local_addr);
    details.add_attrib_unsigned(error, "to_port", sent ? remote_port : local_port);
    send(*log, log_event_error{.code = (sent ? 0xc0100u : 0xc0200u) | static_cast<uint32_t>(alert),
                               .message = tls_alert_text(alert),
                               .source = lib_string("%s.%u", name(), level()),
                               .details = details.encode()});
}

// Captures plaintext, as if it were sent in a TCP segment.
void tls_socket::capture(way which, packet data) {
    constexpr uint16_t own_port = 8;
    const bool sent = which == way::sent;
    if (!provider_.captures() || (!sent && local_addr == remote_addr))
        return;
    const debug::traced_packet segment{.source = sent ? local_addr : remote_addr,
                                       .destination = sent ? remote_addr : local_addr,
                                       .protocol = 6,
                                       .source_port = sent ? own_port : remote_port,
                                       .destination_port = sent ? remote_port : own_port,
                                       .outgoing = sent,
                                       .flags = 0};
    uint32_t& sequence = sent ? captured_out_ : captured_in_;
    std::vector<uint8_t> header;
    byte_writer(header)
        .u16(segment.source_port)
        .u16(segment.destination_port)
        .u32(sequence)
        .u32(0)
        .u16(0x5c00)
        .u16(0xffff)
        .u32(0);
    sequence += data.length();
    data.put_head(header);
    debug::packet_trace(segment, data);
}

} // namespace tarv_os

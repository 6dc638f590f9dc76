#include "common/protocol/h323/provider/h323_socket.h"

#include "common/protocol/h323/call/h323_call.h"
#include "common/protocol/h323/provider/h323.h"
#include "common/protocol/h323/provider/h323_signaling.h"
#include "common/protocol/h323/tpkt.h"

namespace tarv_os {

h323_socket::h323_socket(h323_signaling& owner, socket_provider& provider, direction made,
                         const transport_address& peer)
    : owner_(&owner), provider_(&provider), number_(owner.provider().add_connection(*this)),
      made_(made), peer_(peer) {}

h323_socket::~h323_socket() {
    for (h323_call* call : calls())
        call->connection().leave();
    if (connection_)
        owner_->send(provider_.get(), serial_event_close{.closing = connection_});
    owner_->provider().remove_connection(number_);
}

socket* h323_socket::create(uint32_t options, const char* name) {
    options |= socket_option::priority1 | socket_option::keepalive;
    connection_ = provider_->create_socket(socket_type::stream, options, *owner_, number_, name,
                                           owner_->provider().options().pcap);
    add_if_idle();
    return connection_;
}

void h323_socket::move_to(h323_signaling& owner) {
    h323_signaling& before = *owner_;
    if (&owner == &before)
        return;
    owner_ = &owner;
    owner.connections().adopt(before.connections().release(*this));
    if (connection_) {
        connection_->unbind();
        connection_->bind(owner, number_);
    }
    before.continue_close();
}

transport_address h323_socket::local_end() const {
    return connection_ ? transport_address{connection_->local_addr, connection_->local_port}
                       : transport_address{};
}

transport_address h323_socket::remote_end() const {
    return connection_ ? transport_address{connection_->remote_addr, connection_->remote_port}
                       : transport_address{};
}

void h323_socket::set_trace(bool on) {
    if (connection_)
        connection_->trace = on;
}

// ---- Calls

void h323_socket::add_if_idle() {
    if (!connection_ || made_ != direction::in || kept_ || !calls_.empty())
        return;
    owner_->provider().idle_connections.add(*this);
    update_buffered_bytes();
}

// Counts the message that is being received with its full length, since all but its last byte may
// be in memory.
void h323_socket::update_buffered_bytes() {
    set_buffered_bytes(static_cast<size_t>(body_length_) + unread_.bytes());
}

void h323_socket::keep() {
    kept_ = true;
    leave_unauthenticated();
}

void h323_socket::join(call_key key, h323_call& call) {
    calls_.emplace(key, &call);
    leave_unauthenticated();
}

void h323_socket::leave(call_key key, const h323_call& call) {
    const auto [first, end] = calls_.equal_range(key);
    const auto place = std::find_if(first, end, [&](auto& entry) { return entry.second == &call; });
    if (place != end)
        calls_.erase(place);
    add_if_idle();
}

h323_call* h323_socket::find_call(call_key key) const {
    const auto place = calls_.find(key);
    return place == calls_.end() ? nullptr : place->second;
}

std::vector<serial_ptr<h323_call>> h323_socket::calls() const {
    std::vector<serial_ptr<h323_call>> all;
    for (const auto& [key, call] : calls_)
        all.emplace_back(call);
    return all;
}

// ---- The connection

void h323_socket::on_event(event& e) {
    dispatch<&h323_socket::on_received, &h323_socket::on_sent, &h323_socket::on_accepted,
             &h323_socket::on_connected, &h323_socket::on_ended>(*this, e);
}

void h323_socket::on_accepted(socket_event_accept_complete& e) {
    if (e.trusted)
        certified_name_ = e.remote_cert_name;
    ask_for_header();
    send_waiting();
}

void h323_socket::on_connected(socket_event_connect_complete& e) {
    ask_for_header();
    if (const text& wanted = owner_->settings().peer_name; wanted && e.remote_cert_name != wanted)
        return shut_down();
    send_waiting();
    for (h323_call* call : calls())
        call->handle(sig_event_ll_conn{});
}

void h323_socket::send_waiting() {
    connected_ = true;
    while (!shutdown_sent_ && !waiting_.empty()) {
        packet message = waiting_.get();
        unread_.sent(static_cast<size_t>(message.length()));
        owner_->send(connection_.get(), socket_event_send{std::move(message)});
    }
}

void h323_socket::send_tpkt(packet message) {
    if (!message)
        return;
    waiting_.put_tail(tpkt_framed(std::move(message)));
    if (connected_)
        send_waiting();
}

void h323_socket::ask_for(int body_length) {
    body_length_ = body_length;
    update_buffered_bytes();
    if (!shutdown_sent_)
        owner_->send(connection_.get(),
                     socket_event_recv{.count = body_length ? body_length : tpkt_header_size});
}

void h323_socket::on_received(socket_event_recv_result& e) {
    if (e.result == socket_event_recv_result::closed) {
        // A peer may close right after its RELEASE COMPLETE, whose cause must not be lost.
        const int expected = std::exchange(body_length_, 0);
        if (expected && e.data.length() == expected)
            owner_->calls().receive(*this, e.data);
        return shut_down();
    }
    if (unread_.are_too_many())
        return abort();
    if (!body_length_) {
        const int length = tpkt_body_length(e.data);
        return length > 0 ? ask_for(length) : shut_down();
    }
    ask_for_header();
    owner_->calls().receive(*this, e.data);
}

void h323_socket::on_sent(socket_event_send_result&) {
    unread_.has_room();
    update_buffered_bytes();
}

void h323_socket::shut_down() {
    if (!std::exchange(shutdown_sent_, true))
        owner_->send(connection_.get(), socket_event_shutdown{});
}

void h323_socket::abort() {
    leave_unauthenticated();
    shutdown_sent_ = true;
    owner_->send(connection_.get(), socket_event_shutdown{.abort = true});
}

void h323_socket::on_ended(socket_event_shutdown&) {
    shutdown_sent_ = true;
    socket* ended = connection_.take();
    const std::unique_ptr<h323_socket> self = owner_->connections().release(*this);
    owner_->connection_ended(*this);
    for (h323_call* call : calls()) {
        call->connection().leave();
        call->handle(sig_event_ll_disc{});
    }
    owner_->send(provider_.get(), serial_event_close{.closing = ended});
}

} // namespace tarv_os

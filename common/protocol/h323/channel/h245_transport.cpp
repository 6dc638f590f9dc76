#include "common/protocol/h323/channel/h245_transport.h"

#include "common/protocol/h323/tpkt.h"
#include "common/protocol/inet/socket.h"

namespace tarv_os {

// ---- Tags

h245_tag h245_tag::of(const h245_message& message) {
    if (const auto* m = std::get_if<h245_capability_set>(&message))
        return {capability_set, m->sequence};
    if (const auto* m = std::get_if<h245_open_channel>(&message))
        return {open, m->number};
    if (const auto* m = std::get_if<h245_open_ack>(&message))
        return {open_ack, m->number};
    if (const auto* m = std::get_if<h245_open_reject>(&message))
        return {open_reject, m->number};
    if (const auto* m = std::get_if<h245_close_channel>(&message))
        return {close, m->number};
    if (const auto* m = std::get_if<h245_close_ack>(&message))
        return {close_ack, m->number};
    return {};
}

h245_tag h245_tag::on(const packet& encoded) {
    const auto key = static_cast<uint32_t>(encoded.sort_key());
    return {static_cast<kind_id>(key), static_cast<uint16_t>(key >> 16)};
}

// ---- Sockets

static constexpr uint32_t h245_connection_options =
    socket_option::keepalive | socket_option::priority1;

h245_transport::~h245_transport() {
    return_to_provider(listener_);
    owner_.send(connection_, socket_event_shutdown{.abort = true});
    return_to_provider(connection_);
}

const socket* h245_transport::listener() const {
    return static_cast<const socket*>(listener_.get());
}

const socket* h245_transport::connection() const {
    return static_cast<const socket*>(connection_.get());
}

socket* h245_transport::create_socket(uint32_t options, const char* name) {
    if (!provider_)
        provider_ = call_.h245_sockets();
    return provider_
               ? provider_->create_socket(socket_type::stream, options, owner_, 0, name, pcap_)
               : nullptr;
}

void h245_transport::return_to_provider(serial_ref& socket) {
    if (serial* closing = std::exchange(socket, {}).get(); closing && provider_)
        owner_.send(*provider_, serial_event_close{closing});
}

// Listens also if H.245 will be tunnelled, and accepts any source address: behind a gatekeeper
// H.245 may come from another host than the call.
void h245_transport::listen() {
    if (listener_.get() || listen_cancelled_)
        return;
    listener_ = create_socket(0, "H245_LISTEN");
    owner_.send(listener_, socket_event_bind{});
    owner_.send(listener_, socket_event_listen{});
}

uint16_t h245_transport::announce_port() {
    announced_ = listener() && !listen_cancelled_;
    return announced_ ? listener()->local_port : 0;
}

void h245_transport::cancel_listening() {
    if (listener_.get() && !std::exchange(listen_cancelled_, true))
        owner_.send(listener_, socket_event_listen_cancel{});
}

bool h245_transport::connect(const transport_address& peer) {
    if (connection_.get() || tunneled_ || closing_)
        return false;
    connection_ = create_socket(h245_connection_options, "H245_CHANNEL");
    owner_.send(connection_, socket_event_connect{.addr = peer.ip, .port = peer.port});
    cancel_listening();
    return true;
}

// Also closes any open connection, which may belong to an unauthenticated sender that has found the
// port.
void h245_transport::use_tunnel() {
    if (!std::exchange(tunneled_, true) && !closing_)
        owner_.send(connection_, socket_event_shutdown{.abort = true});
}

void h245_transport::accept() {
    if (listen_cancelled_)
        return;
    if (connection_.get() || tunneled_ || !announced_)
        return owner_.send(listener_, socket_event_accept{});
    connection_ = create_socket(h245_connection_options, "H245_CHANNEL");
    accepted_ = true;
    cancel_listening();
    owner_.send(listener_, socket_event_accept{.socket = connection_.get()});
}

h245_transport::outcome h245_transport::socket_event(serial* sender, event& e) {
    if (sender && sender == listener_.get()) {
        if (e.is<socket_event_listen_result>())
            accept();
        if (!e.is<socket_event_listen_cancel_complete>())
            return {};
        return_to_provider(listener_);
        return {outcome::socket_gone};
    }
    if (!sender || sender != connection_.get())
        return {};
    if (e.is<socket_event_shutdown>()) {
        if (!tunneled_) {
            closing_ |= !is_unverified();
            up_ = connected_ = false;
        }
        return_to_provider(connection_);
        return {outcome::socket_gone};
    }
    if (closing_ || tunneled_)
        return {};
    if (e.is<socket_event_accept_complete, socket_event_connect_complete>())
        return on_connected();
    if (e.is<socket_event_send_result>())
        unread_.has_room();
    auto* received = e.as<socket_event_recv_result>();
    if (!received)
        return {};
    if (unread_.are_too_many()) {
        owner_.send(connection_, socket_event_shutdown{.abort = true});
        return {};
    }
    if (received->result != received->closed)
        return on_data(std::move(received->data));
    drop_connection();
    if (end_sent_)
        call_.h245_ended();
    return {};
}

h245_transport::outcome h245_transport::on_connected() {
    connected_ = true;
    ask_for_header();
    return {outcome::connected};
}

// An unverified connection may not be the peer's. Its end doesn't end H.245, which may still be
// tunnelled.
void h245_transport::drop_connection() {
    if (!is_unverified())
        return shut_down();
    connected_ = false;
    owner_.send(connection_, socket_event_shutdown{});
}

void h245_transport::ask_for_header() {
    expects_header_ = true;
    owner_.send(connection_, socket_event_recv{.count = tpkt_header_size});
}

h245_transport::outcome h245_transport::on_data(packet data) {
    if (!std::exchange(expects_header_, false)) {
        ask_for_header();
        return {outcome::received, std::move(data)};
    }
    if (const int length = tpkt_body_length(data); length > 0)
        owner_.send(connection_, socket_event_recv{.count = length});
    else
        drop_connection();
    return {};
}

// ---- Messages

packet h245_transport::encode(const h245_message& message) const {
    packet encoded = h245_encode(message, trace_);
    if (encoded)
        h245_tag::of(message).put_on(encoded);
    return encoded;
}

std::optional<h245_message> h245_transport::decode(const packet& encoded) const {
    return h245_decode(encoded, trace_);
}

bool h245_transport::send(const h245_message& message) {
    packet encoded = encode(message);
    if (!encoded)
        return false;
    send(std::move(encoded));
    return true;
}

void h245_transport::send(packet encoded) {
    if (up_)
        return transmit(std::vector{std::move(encoded)});
    if (closing_)
        return;
    if (h245_tag::on(encoded).kind == h245_tag::capability_set) {
        waiting_.take();
        ++waiting_sets_;
    }
    waiting_.add(std::move(encoded));
}

void h245_transport::send_ahead_of_queue(const h245_message& message) {
    ahead_of_queue_.add(encode(message));
}

void h245_transport::transmit(packet_list messages) {
    if (messages.empty())
        return;
    if (tunneled_)
        return call_.h245_tunnel_send(std::move(messages));
    for (const packet& message : messages) {
        owner_.send(connection_, socket_event_send{tpkt_framed(message.bytes_only())});
        unread_.sent();
    }
}

int h245_transport::go_up() {
    packet_list messages = std::exchange(ahead_of_queue_, {});
    for (packet& message : waiting_.take())
        messages.add(std::move(message));
    up_ = true;
    transmit(std::move(messages));
    return std::max(std::exchange(waiting_sets_, 0) - 1, 0);
}

// ---- Closing

bool h245_transport::send_end_session() {
    return up_ && !std::exchange(end_sent_, true) && send(h245_end_command{});
}

// An endSessionCommand that arrives before the session is up is answered, too.
void h245_transport::recv_end_session() {
    if (!closing_) {
        tunneled_ |= !connected_;
        up_ = true;
        send_end_session();
        shut_down();
    }
    call_.h245_ended();
}

void h245_transport::shut_down() {
    up_ = false;
    if (!std::exchange(closing_, true))
        owner_.send(connection_, socket_event_shutdown{});
}

void h245_transport::close() {
    cancel_listening();
    if (up_ || connection_.get())
        shut_down();
}

} // namespace tarv_os

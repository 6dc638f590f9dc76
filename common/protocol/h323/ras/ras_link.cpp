#include "common/protocol/h323/ras/ras_link.h"

#include "common/protocol/h323/h225/q931.h"
#include "common/protocol/h323/provider/h323.h"
#include "common/protocol/h323/provider/h323_signaling.h"
#include "common/protocol/h323/ras/ras_discovery.h"

namespace tarv_os {

bool ras_link::over_connection() const {
    return owner_.settings().has(voip_option::ras_over_h225);
}

socket_provider* ras_link::sockets() const {
    const bool tls = over_connection() && owner_.settings().has(voip_option::h225_tls);
    return owner_.provider().sockets(h323_transport_to(gatekeeper_.ip, tls));
}

// ---- The socket

void ras_link::open() {
    if (over_connection() || !sockets())
        return;
    socket_provider_ = sockets();
    socket_ =
        socket_provider_->create_socket(socket_type::datagram, socket_option::priority1, owner_, 0,
                                        "RAS", owner_.provider().options().ras_trace);
}

void ras_link::set_gatekeeper(const ip_addr& configured) {
    const uint16_t port = owner_.settings().peer_port;
    searching_ = ip_addr_is_any(configured);
    redirect(searching_ ? ras_discovery_address
                        : transport_address{configured,
                                            port ? port : owner_.provider().options().ras_port});
}

void ras_link::redirect(const transport_address& to) {
    gatekeeper_ = to;
    has_registered_ = false;
}

void ras_link::ask_local_address() {
    socket_provider* ip = sockets();
    if (ip && (over_connection() || !owner_.settings().public_address))
        local_address_ =
            owner_.ask(*ip, socket_event_get_local_addr{.remote_addr = gatekeeper_.ip}).addr;
}

// Without the bind, the socket would receive all datagrams that no other socket takes.
void ras_link::bind() {
    if (over_connection())
        return owner_.send(owner_, ras_event_link_ready{});
    owner_.send(socket_.get(), socket_event_bind{});
    owner_.send(socket_.get(), socket_event_connect{});
}

void ras_link::receive_next() {
    owner_.send(socket_.get(), socket_event_recv{});
}

bool ras_link::shut_down() {
    if (!std::exchange(shut_, true))
        owner_.send(socket_.get(), socket_event_shutdown{});
    return socket_;
}

void ras_link::release_socket() {
    if (socket* finished = socket_.take())
        owner_.send(socket_provider_.get(), serial_event_close{.closing = finished});
}

void ras_link::set_trace(bool on) {
    if (socket_)
        socket_->trace = on;
}

// ---- Sending

ucs2_text ras_link::gatekeeper_id() const {
    return learned_gatekeeper_id ? learned_gatekeeper_id : owner_.settings().gatekeeper_id;
}

ucs2_text ras_link::own_name() const {
    for (const alias_entry& alias : alias_list_entries(owner_.settings().aliases))
        if (alias.type == alias_type::h323)
            return {alias.name()};
    return ucs2_text::from_utf8(kernel::get_serial_number());
}

// H.235.1 requires the endpoint identifier as soon as the gatekeeper has assigned one. Gatekeepers
// of the same vendor always use the name.
ucs2_text ras_link::sender_id() const {
    return has_registered_ && !owner_.settings().same_vendor ? endpoint_id : own_name();
}

packet ras_link::encode(uint16_t number, const ras_body& body) const {
    h235_credentials credentials;
    if (const auto& key = owner_.key(); !key.empty())
        credentials = {octets(key.view()), sender_id(), gatekeeper_id()};
    return ras_encode(number, body, credentials, owner_.provider().options().ras_trace);
}

h323_socket* ras_link::connection() {
    const h323_settings& settings = owner_.settings();
    const h323_options& options = owner_.provider().options();
    h323_connections& connections = owner_.connections();
    if (h323_socket* open = connections.find(h323_socket::direction::out, [&](auto& candidate) {
            return candidate.is_kept() || candidate.peer().ip == gatekeeper_.ip;
        }))
        return open;
    const uint16_t port = settings.peer_port                    ? settings.peer_port
                          : settings.has(voip_option::h225_tls) ? options.sig_port_tls
                                                                : options.sig_port_tcp;
    h323_socket* made = connections.connect(sockets(), {gatekeeper_.ip, port}, "RAS_OUT");
    if (made)
        made->keep();
    return made;
}

void ras_link::send(packet message) {
    if (!message || !is_usable())
        return;
    if (!over_connection())
        return owner_.send(
            *socket_, socket_event_sendto{gatekeeper_.ip, gatekeeper_.port, std::move(message)});
    if (h323_socket* to = connection())
        to->send_tpkt(q931_with_ras(std::move(message), owner_.provider().options().h225_trace));
}

// ---- Our addresses

ip_addr ras_link::own_address() const {
    return owner_.settings().public_address.value_or(local_address_);
}

transport_address ras_link::ras_address() const {
    return {own_address(), socket_ ? socket_->local_port : uint16_t{0}};
}

transport_address ras_link::call_address() const {
    const uint16_t port = owner_.own_port(own_address());
    return {own_address(), port ? port : owner_.settings().local_port};
}

} // namespace tarv_os

#include "common/protocol/h323/call/call_connection.h"

#include "common/protocol/h323/call/call_route.h"
#include "common/protocol/h323/call/h323_call.h"
#include "common/protocol/h323/gatekeeper/h323_ras.h"
#include "common/protocol/h323/provider/h323.h"
#include "common/protocol/h323/provider/h323_signaling.h"

namespace tarv_os {

static h323_socket::call_key key_of(const h323_call& call) {
    return {call.is_incoming() ? h323_socket::direction::in : h323_socket::direction::out,
            call.reference().length ? call.reference().value : uint16_t{0xffff}};
}

void call_connection::use(h323_socket& connection) {
    socket_ = &connection;
    sockets_ = connection.provider();
    peer_ = connection.peer();
    connection.join(key_of(call_), call_);
}

void call_connection::leave() {
    if (h323_socket* left = std::exchange(socket_, nullptr))
        left->leave(key_of(call_), call_);
}

bool call_connection::outlasts_call() const {
    return socket_ && (socket_->is_kept() || call_.settings().keeps_connections());
}

void call_connection::end() {
    if (socket_ && !call_.is_incoming() && !outlasts_call())
        socket_->shut_down();
    leave();
}

void call_connection::use(const call_route& route) {
    peer_ = route.destination;
    tls_ = route.tls;
    if (route.connection)
        use(*route.connection);
}

void call_connection::redirect(const transport_address& to) {
    if (!socket_)
        peer_ = to;
}

bool call_connection::connect_out() {
    h323_signaling& signaling = call_.signaling();
    if (socket_ || signaling.is_closing())
        return false;
    h323& provider = signaling.provider();
    h323_socket* made = signaling.connections().connect(
        provider.sockets(h323_transport_to(peer_.ip, tls_)), peer_, "H323_OUT");
    if (!made)
        return false;
    use(*made);
    if (const context_t endpoint = call_.data().endpoint;
        endpoint && call_.settings().keeps_connections())
        provider.gatekeeper()->calls().attach(signaling, endpoint, *made);
    return true;
}

ip_addr call_connection::own_address() const {
    if (const auto& configured = call_.settings().public_address)
        return *configured;
    return sockets_
               ? call_.ask(*sockets_, socket_event_get_local_addr{.remote_addr = peer_.ip}).addr
               : ip_addr{};
}

} // namespace tarv_os

#include "common/protocol/h323/provider/h323_listeners.h"

namespace tarv_os {

h323_transport h323_transport_to(const ip_addr& peer, bool tls) {
    if (ip_addr_is_v4_mapped(peer) || ip_addr_is_unspecified(peer))
        return tls ? h323_transport::tls : h323_transport::tcp;
    return tls ? h323_transport::tls6 : h323_transport::tcp6;
}

h323_listeners::~h323_listeners() {
    for (listener& each : listeners_)
        close(each);
}

void h323_listeners::open(h323_transport which, socket_provider* provider, const char* name,
                          const ip_addr& addr, uint16_t port, bool trace) {
    listener& place = listeners_[static_cast<size_t>(which)];
    if (place.listening || !provider)
        return;
    socket* made = provider->create_socket(socket_type::stream, 0, owner_, 0, name, trace);
    if (!made)
        return;
    place = {made, provider};
    owner_.send(*made, socket_event_bind{.addr = addr, .port = port});
    owner_.send(*made, socket_event_listen{});
}

bool h323_listeners::cancel(h323_transport which) {
    listener& place = listeners_[static_cast<size_t>(which)];
    if (place.listening && !std::exchange(place.cancelled, true))
        owner_.send(*place.listening, socket_event_listen_cancel{});
    return place.listening;
}

bool h323_listeners::on_cancelled(const serial* sender) {
    for (listener& each : listeners_) {
        if (each.listening == sender) {
            close(each);
            return true;
        }
    }
    return false;
}

void h323_listeners::close(listener& which) {
    if (socket* finished = which.listening.take())
        owner_.send(which.provider.get(), serial_event_close{.closing = finished});
}

std::optional<h323_transport> h323_listeners::find(const serial* sender) const {
    for (const h323_transport which : h323_transports) {
        const listener& place = listeners_[static_cast<size_t>(which)];
        if (place.listening == sender && !place.cancelled)
            return which;
    }
    return {};
}

uint16_t h323_listeners::port(h323_transport which) const {
    const socket* listening = listeners_[static_cast<size_t>(which)].listening;
    return listening ? listening->local_port : 0;
}

} // namespace tarv_os

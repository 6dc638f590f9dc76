#include "common/protocol/h323/provider/h323_connections.h"

#include "common/protocol/h323/provider/h323_signaling.h"

namespace tarv_os {

h323_socket* h323_connections::connect(socket_provider* provider, const transport_address& to,
                                       const char* name) {
    if (!provider)
        return nullptr;
    auto record = std::make_unique<h323_socket>(owner_, *provider, h323_socket::direction::out, to);
    // The peer's name is only compared with a verified certificate. Without a name to compare,
    // accept any certificate.
    const uint32_t options = owner_.settings().peer_name ? 0 : +socket_option::tls_unchecked;
    socket* connection = record->create(options, name);
    if (!connection)
        return nullptr;
    owner_.send(*connection, socket_event_connect{.addr = to.ip, .port = to.port});
    return &adopt(std::move(record));
}

socket* h323_connections::accept(socket_provider* provider,
                                 const socket_event_listen_result& caller, uint32_t options) {
    if (!provider)
        return nullptr;
    auto record =
        std::make_unique<h323_socket>(owner_, *provider, h323_socket::direction::in,
                                      transport_address{caller.remote_addr, caller.remote_port});
    socket* connection = record->create(options, "H323_ACCEPT");
    if (connection)
        adopt(std::move(record));
    return connection;
}

void h323_connections::shut_down_all() {
    for (auto* each : {&in_, &out_})
        for (h323_socket& connection : *each)
            connection.shut_down();
}

void h323_connections::set_trace(bool on) {
    for (auto* each : {&in_, &out_})
        for (h323_socket& connection : *each)
            connection.set_trace(on);
}

h323_connections::sockets& h323_connections::list_of(const h323_socket& connection) {
    return connection.made() == h323_socket::direction::in ? in_ : out_;
}

h323_socket& h323_connections::adopt(std::unique_ptr<h323_socket> connection) {
    sockets& into = list_of(*connection);
    return into.put_tail(std::move(connection));
}

std::unique_ptr<h323_socket> h323_connections::release(h323_socket& connection) {
    return list_of(connection).remove(connection);
}

} // namespace tarv_os

#include "common/protocol/ldap/net/ldap_transports.h"

#include "common/protocol/ldap/net/ldap_link.h"

namespace tarv_os {

ldap_transports::ldap_transports(const serial& module, socket_provider* tcp, socket_provider* tls)
    : serial(module, "LDAP-SOCKETS", module.level()), tcp(tcp), tls(tls) {}

ldap_transports::~ldap_transports() {
    for (const auto& [key, held] : sockets_) {
        send(held.socket, socket_event_shutdown{.abort = true});
        return_to_provider(held);
    }
}

socket* ldap_transports::open(socket_provider& provider, ldap_link& link, const char* name) {
    socket* made = provider.create_socket(socket_type::stream, socket_option::keepalive, *this, 0,
                                          name, false);
    if (made)
        sockets_[made] = {made, &provider, &link};
    return made;
}

void ldap_transports::shut_down(const serial* key) {
    const auto found = sockets_.find(key);
    if (found == sockets_.end())
        return;
    found->second.link = nullptr;
    send(found->second.socket, socket_event_shutdown{});
}

void ldap_transports::return_to_provider(const held_socket& held) {
    if (serial* closing = held.socket.get())
        send(held.provider, serial_event_close{closing});
}

void ldap_transports::serial_event(serial* sender, event& e) {
    const auto found = sockets_.find(sender);
    if (found == sockets_.end())
        return;
    ldap_link* link = found->second.link;
    if (e.is<socket_event_shutdown>())
        return_to_provider(sockets_.extract(found).mapped());
    if (link)
        link->on_socket_event(e);
}

} // namespace tarv_os

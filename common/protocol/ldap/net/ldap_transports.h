// The socket providers of a directory module, and the sockets of its connections.
#pragma once

#include "common/os/serial_ptr.h"
#include "common/protocol/inet/socket.h"

#include <map>

namespace tarv_os {

class ldap_link;

// Owns the sockets of all links. A socket may be returned to its provider only after it has
// reported SOCKET_SHUTDOWN, for which it needs the peer's answer. By then, its link may have been
// deleted.
class ldap_transports final : public serial {
public:
    ldap_transports(const serial& module, socket_provider* tcp, socket_provider* tls);
    ~ldap_transports() override;

    // A provider is null if the module has none of that kind.
    const serial_ptr<socket_provider> tcp;
    const serial_ptr<socket_provider> tls;

    // The link receives the socket's events until it shuts the socket down. Null if the provider
    // has none.
    socket* open(socket_provider& provider, ldap_link& link, const char* name);
    void shut_down(const serial* key);

private:
    struct held_socket {
        serial_ref socket;
        serial_ref provider;
        ldap_link* link = nullptr;
    };

    void serial_event(serial* sender, event& e) override;
    void return_to_provider(const held_socket& held);

    std::map<const serial*, held_socket> sockets_;
};

} // namespace tarv_os

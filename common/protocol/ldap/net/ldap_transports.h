// The socket providers of a directory module, and the user of its connections' sockets.
#pragma once

#include "common/os/serial_ptr.h"
#include "common/protocol/inet/socket.h"

#include <map>

namespace tarv_os {

class ldap_link;

// Holds the sockets, because a socket may only be returned to its provider after it has reported
// its end. That takes the peer's answer, and the link may be gone long before. Outlives the links.
class ldap_transports final : public serial {
public:
    ldap_transports(const serial& module, socket_provider* tcp, socket_provider* tls);
    ~ldap_transports() override;

    const serial_ptr<socket_provider> tcp; // each may be missing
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

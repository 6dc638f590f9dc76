// A connection that carries LDAP messages, for client and server alike.
#pragma once

#include "common/os/serial_ptr.h"
#include "common/protocol/inet/socket.h"
#include "common/protocol/ldap/net/ldap_message.h"

namespace tarv_os {

// The providers of a directory module; each may be missing.
struct ldap_transports {
    serial_ptr<socket_provider> tcp;
    serial_ptr<socket_provider> tls;
};

// A part of a serial, which is the user of the socket and hands its events on. The socket ends with
// the link.
class ldap_link {
public:
    // Both may close the link, but not destroy it.
    class user {
    public:
        virtual void on_message(ldap_message& message) = 0;
        virtual void on_link_lost(uint32_t reason) = 0; // a result code; it is closed already

    protected:
        ~user() = default;
    };

    // A server reads no request while answers wait, so a peer that doesn't read piles nothing up.
    enum class role : uint8_t { client, server };

    ldap_link(serial& owner, user& told, role as) : owner_(owner), user_(told), role_(as) {}
    ldap_link(const ldap_link&) = delete;
    ~ldap_link() { close(); }

    socket* open(socket_provider& provider); // to be connected or accepted; null when it has none
    void close();
    bool is_open() const { return socket_; }

    void send(const ldap_message& message); // waits until the connection stands
    void on_socket_event(serial* sender, event& e);

private:
    void proceed();
    void flush();
    bool may_read() const { return is_open() && (role_ == role::client || unsent_.empty()); }
    void lose(uint32_t reason);

    serial& owner_;
    user& user_;
    const role role_;
    serial_ref provider_;
    serial_ptr<socket> socket_;
    packet unsent_;
    packet unread_;
    bool may_send_ = false;
    bool asked_for_more_ = false;
    bool peer_closed_ = false;
};

} // namespace tarv_os

// A connection that carries LDAP messages, for client and server alike.
#pragma once

#include "common/protocol/ldap/net/ldap_message.h"
#include "common/protocol/ldap/net/ldap_transports.h"

namespace tarv_os {

// Shuts down its socket when it is deleted.
class ldap_link {
public:
    // The callbacks may close the link, but must not destroy it.
    class user {
    public:
        virtual void on_message(ldap_message& message) = 0;
        virtual void on_link_lost(uint32_t reason) = 0; // a result code; the link is already closed

    protected:
        ~user() = default;
    };

    // A server reads no further requests while it has unsent answers. Otherwise a peer that doesn't
    // read its answers could fill the memory.
    enum class role : uint8_t { client, server };

    ldap_link(ldap_transports& transports, user& owner, role as)
        : transports_(transports), user_(owner), role_(as) {}
    ldap_link(const ldap_link&) = delete;
    ~ldap_link() { close(); }

    // Returns the socket, which the caller connects or accepts. Null if the provider has none.
    socket* open(socket_provider& provider, const char* name);
    void close();
    bool is_open() const { return socket_; }

    void read_up_to(int length) { longest_ = length; } // longer messages end the link
    void send(const ldap_message& message);            // queued until connected
    void send_rest();                                  // sends the queue without waiting
    void on_socket_event(event& e);                    // called by the transports

private:
    void read_messages();
    void flush();
    bool may_read() const { return is_open() && (role_ == role::client || unsent_.empty()); }
    void fail(uint32_t reason);

    ldap_transports& transports_;
    user& user_;
    const role role_;
    const serial* key_ = nullptr; // identifies the socket to the transports, even when it is gone
    serial_ptr<socket> socket_;
    packet unsent_;
    packet unread_;
    int longest_ = ldap_message::max_length;
    bool may_send_ = false;  // connected, and no send is under way
    bool receiving_ = false; // waits for the socket to return what it has received
    bool peer_closed_ = false;
};

} // namespace tarv_os

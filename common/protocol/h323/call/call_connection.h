// The connection that carries the messages of a call.
#pragma once

#include "common/os/serial_ptr.h"
#include "common/protocol/h323/h323_forward.h"
#include "common/protocol/h323/transport_address.h"
#include "common/protocol/inet/socket.h"

namespace tarv_os {

struct call_route;

// A part of its call, which the connection knows from use() or connect_out() to leave().
class call_connection {
public:
    explicit call_connection(h323_call& call) : call_(call) {}
    ~call_connection() { leave(); }

    void use(h323_socket& connection);
    void leave(); // without a word
    void end();   // one that was made for this call only ends with it

    // To the peer of an outgoing call.
    void take(const call_route& route);
    void redirect(const transport_address& to); // nothing when it has a connection
    bool connect_out();                         // false when it has a connection, or can get none

    h323_socket* get() const { return socket_; }          // null without one
    bool outlasts_call() const;                           // false without one
    socket_provider* sockets() const { return sockets_; } // also when the connection is gone
    ip_addr own_address() const;                          // as the peer is to know it

private:
    h323_call& call_;
    h323_socket* socket_ = nullptr;
    serial_ptr<socket_provider> sockets_;
    transport_address peer_; // where the connection leads, or is to lead
    bool tls_ = false;
};

} // namespace tarv_os

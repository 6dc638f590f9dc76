// The connection that carries the messages of a call.
#pragma once

#include "common/os/serial_ptr.h"
#include "common/protocol/h323/h323_forward.h"
#include "common/protocol/h323/transport_address.h"
#include "common/protocol/inet/socket.h"

namespace tarv_os {

struct call_route;

// The call owns this object. The connection has the call in its list from use() or connect_out()
// until leave().
class call_connection {
public:
    explicit call_connection(h323_call& call) : call_(call) {}
    ~call_connection() { leave(); }

    void use(h323_socket& connection);
    void leave(); // detaches the call; the connection stays open
    void end();   // like leave(), but closes a connection that serves only this call

    // Functions for outgoing calls.
    void use(const call_route& route);
    void redirect(const transport_address& to); // ignored once there is a connection
    bool connect_out(); // false if there is a connection already, or none can be made

    h323_socket* get() const { return socket_; }          // null if there is none
    bool outlasts_call() const;                           // false if there is no connection
    socket_provider* sockets() const { return sockets_; } // also after the connection has closed
    ip_addr own_address() const;                          // our address, as signalled to the peer

private:
    h323_call& call_;
    h323_socket* socket_ = nullptr;
    serial_ptr<socket_provider> sockets_;
    transport_address peer_; // far end of the connection, also before it is opened
    bool tls_ = false;
};

} // namespace tarv_os

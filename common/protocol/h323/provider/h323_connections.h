// The connections of one signaling.
#pragma once

#include "common/lib/list.h"
#include "common/protocol/h323/provider/h323_socket.h"

namespace tarv_os {

class h323_connections {
public:
    explicit h323_connections(h323_signaling& owner) : owner_(owner) {}

    // Opens a connection. Null if there is no provider, or it can't create a socket.
    h323_socket* connect(socket_provider* provider, const transport_address& to, const char* name);
    // Returns the new socket for the SOCKET_ACCEPT. Null refuses the caller.
    socket* accept(socket_provider* provider, const socket_event_listen_result& caller,
                   uint32_t options);

    // Returns the oldest connection that fits and isn't shutting down.
    template <class Fits>
    h323_socket* find(h323_socket::direction made, Fits fits) const {
        for (h323_socket& each : made == h323_socket::direction::in ? in_ : out_)
            if (!each.is_shutting_down() && fits(each))
                return &each;
        return nullptr;
    }
    bool empty() const { return in_.empty() && out_.empty(); }
    std::pair<size_t, size_t> count() const { return {in_.count(), out_.count()}; }
    bool has_outgoing() const { return !out_.empty(); }

    void shut_down_all();
    void set_trace(bool on);

    using sockets = owning_list<h323_socket, h323_owned_socket>;
    h323_socket& adopt(std::unique_ptr<h323_socket> connection);
    std::unique_ptr<h323_socket> release(h323_socket& connection);

private:
    sockets& list_of(const h323_socket& connection);

    h323_signaling& owner_;
    sockets in_;
    sockets out_;
};

} // namespace tarv_os

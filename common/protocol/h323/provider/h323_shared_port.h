// The port for incoming calls to all signalings of an H.323 module that have no port of their own.
#pragma once

#include "common/protocol/h323/h323_forward.h"
#include "common/protocol/h323/provider/h323_listeners.h"

namespace tarv_os {

// The port is open while a trunk uses it. Once a gatekeeper's interface has used it, it stays open.
class h323_shared_port {
public:
    explicit h323_shared_port(h323& module);

    void add_user();
    void remove_user();

    // The signaling that takes calls from this address, or null.
    h323_signaling* signaling_for(const ip_addr& caller) const;

    void on_caller(socket_event_listen_result& e, serial* listener);
    void on_listen_cancelled(socket_event_listen_cancel_complete&, serial* listener);

private:
    void open();

    h323& module_;
    h323_listeners listeners_;
    int users_ = 0;
};

} // namespace tarv_os

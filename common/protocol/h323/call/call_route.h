// The destination of an outgoing call.
#pragma once

#include "common/protocol/h323/call/call_data.h"
#include "common/protocol/h323/h323_forward.h"

namespace tarv_os {

struct call_route {
    // Finds the destination without a gatekeeper: the address named by the call layer, else the
    // registered endpoint with that reference, else the configured peer. None if all are missing.
    static std::optional<call_route> direct(h323_signaling& from, const transport_address& named,
                                            context_t endpoint, call_data& call);
    // Routes the call through the gatekeeper, which may name another destination when it admits the
    // call. None while the signaling isn't registered.
    static std::optional<call_route> by_gatekeeper(h323_signaling& from, call_data& call);

    transport_address destination;
    bool tls = false;
    h323_socket* connection = nullptr; // already open; valid only in the current event handler
};

} // namespace tarv_os

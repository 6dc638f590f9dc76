// The destination of an outgoing call.
#pragma once

#include "common/protocol/h323/call/call_data.h"
#include "common/protocol/h323/h323_forward.h"

namespace tarv_os {

struct call_route {
    // Uses the address given by the call layer, else the registered endpoint with that reference,
    // else the configured peer. None if there is none of these.
    static std::optional<call_route> direct(h323_signaling& from, const transport_address& named,
                                            context_t endpoint, call_data& call);
    // None while the signaling isn't registered. The admission may name another destination.
    static std::optional<call_route> by_gatekeeper(h323_signaling& from, call_data& call);

    transport_address destination;
    bool tls = false;
    h323_socket* connection = nullptr; // an open one; valid only in the current event handler
};

} // namespace tarv_os

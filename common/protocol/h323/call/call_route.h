// Where an outgoing call goes.
#pragma once

#include "common/protocol/h323/call/call_data.h"
#include "common/protocol/h323/h323_forward.h"

namespace tarv_os {

struct call_route {
    // To the address that the call logic has named, else to the endpoint with that reference or the
    // configured peer. None when there is no such thing.
    static std::optional<call_route> direct(h323_signaling& from, const transport_address& named,
                                            context_t endpoint, call_data& call);
    // None while the signaling isn't registered. An admission may name another destination.
    static std::optional<call_route> by_gatekeeper(h323_signaling& from, call_data& call);

    transport_address destination;
    bool tls = false;
    h323_socket* connection = nullptr; // one that is there already; valid in this handler only
};

} // namespace tarv_os

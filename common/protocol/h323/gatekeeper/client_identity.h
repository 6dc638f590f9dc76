// Addresses and identifiers by which the gatekeeper finds an endpoint. Only the client table
// changes them.
#pragma once

#include "common/os/serial_ptr.h"
#include "common/protocol/h323/gatekeeper/ras_path.h"
#include "common/protocol/h323/h323_forward.h"
#include "common/voip/element.h"

namespace tarv_os {

struct client_identity {
    // An endpoint in this device sends from the loopback address, but is stored under the address
    // that it claims.
    bool is_at(const ip_addr& source) const {
        return source == path.remote.ip || ip_addr_is_loopback(source);
    }
    // Number of the connection for calls to the endpoint. 0, or the number of a closed connection,
    // if there is none.
    context_t call_connection() const { return path.connection ? path.connection : attached; }

    context_t number = 0; // never reused for another client
    ras_path path;
    context_t attached = 0; // number of a connection that the endpoint has opened for calls
    ucs2_text identifier;

    // Set when a gatekeeper user has confirmed the registration.
    serial_ptr<h323_gk_user> owner;
    serial_ptr<h323_signaling> signaling;
    context_t reference = 0;
};

} // namespace tarv_os

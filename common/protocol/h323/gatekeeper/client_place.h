// By what the gatekeeper finds an endpoint that it knows. Only the client table changes it.
#pragma once

#include "common/os/serial_ptr.h"
#include "common/protocol/h323/gatekeeper/ras_path.h"
#include "common/protocol/h323/h323_forward.h"
#include "common/voip/element.h"

namespace tarv_os {

struct client_place {
    // An endpoint in this device writes from the loopback address, but is known by the one that it
    // claims.
    bool is_at(const ip_addr& source) const {
        return source == path.remote.ip || ip_addr_is_loopback(source);
    }
    // Of the connection through which it is called; 0 or one that is gone: none.
    context_t call_connection() const { return path.connection ? path.connection : attached; }

    context_t number = 0; // no other client ever has it
    ras_path path;
    context_t attached = 0; // a connection that it has made for calls
    ucs2_text identifier;

    // Once a user has confirmed its registration.
    serial_ptr<h323_gk_user> owner;
    serial_ptr<h323_signaling> signaling;
    context_t reference = 0;
};

} // namespace tarv_os

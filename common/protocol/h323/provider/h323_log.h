// The lines about registrations that an H.323 module writes to the system's log.
#pragma once

#include "common/lib/packet.h"
#include "common/protocol/h323/transport_address.h"

namespace tarv_os {

// An entry is valid only for one call of log(), since it refers to its caller's values.
struct h323_log_entry {
    // Returns a text such as "REGISTER-IN(192.0.2.7:1719),GK-ID=gk,H323=anna,E164=12,Reason=...".
    std::string line() const;

    const char* source; // "EP" or "GK"
    std::string_view what;
    const transport_address& peer;
    const packet& aliases;
    std::u16string_view gatekeeper_id;
    std::string_view reason;
};

} // namespace tarv_os

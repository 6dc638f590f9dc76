// Decides which requests an interface accepts. These functions may ask the IP stack.
#pragma once

#include "common/protocol/sip/message/sip_tables.h"
#include "common/protocol/sip/sip_forward.h"
#include "common/protocol/sip/transport/sip_protocol.h"

namespace tarv_os {

// True if `peer` is the server or proxy of the interface. For a gateway, all peers within its mask
// count. If the mask allows every address, only the configured peer counts.
bool sip_is_server(const sip_signaling& sig_app, const ip_addr& peer);

// True if `peer` calls us directly, although the interface has a server. Some phones accept such
// calls. The peer may call, but we sign nothing for it and carry out no other requests.
bool sip_bypasses_server(const sip_signaling& sig_app, const ip_addr& peer);

// True if the interface accepts requests from `sender`. Usually only its server may send them.
bool sip_accepts_sender(const sip_signaling& sig_app, const ip_addr& sender);

// True if the interface accepts a request that belongs to no dialog.
bool sip_accepts_request(sip_signaling& sig_app, const ip_addr& sender,
                         std::string_view request_uri, sip_method method);

} // namespace tarv_os

// Decides which requests an interface accepts. Each function may query the IP stack.
#pragma once

#include "common/protocol/sip/message/sip_tables.h"
#include "common/protocol/sip/sip_forward.h"
#include "common/protocol/sip/transport/sip_protocol.h"

namespace tarv_os {

// Whether `peer` is the configured server or proxy of the interface, or a peer of a gateway. For a
// gateway that is open to all, only the peer that it calls counts.
bool sip_is_server(const sip_signaling& sig_app, const ip_addr& peer);

// A phone may accept calls that bypass its server, from anybody. Such a peer only gets the call: we
// sign nothing for it, and carry out none of its other requests.
bool sip_bypasses_server(const sip_signaling& sig_app, const ip_addr& peer);

// Whether the interface accepts requests from `sender`: its server, or in some cases anybody.
bool sip_accepts_sender(const sip_signaling& sig_app, const ip_addr& sender);

// Whether the interface accepts a request outside of any dialog.
bool sip_accepts_request(sip_signaling& sig_app, const ip_addr& sender,
                         std::string_view request_uri, sip_method method);

} // namespace tarv_os

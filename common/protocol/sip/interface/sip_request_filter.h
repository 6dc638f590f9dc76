// Which requests an interface takes. Each question may ask the IP stack.
#pragma once

#include "common/protocol/sip/message/sip_tables.h"
#include "common/protocol/sip/sip_forward.h"
#include "common/protocol/sip/transport/sip_protocol.h"

namespace tarv_os {

// Whether that is an address of the server or proxy for which the interface is configured, or one
// of the peers of a gateway. A gateway that is open to all has only the one that it calls.
bool sip_is_server(const sip_signaling& sig_app, const ip_addr& peer);

// A phone may take calls that come past its server, from anybody. He gets nothing but the call: no
// signature of the password, and no other obedience.
bool sip_is_past_server(const sip_signaling& sig_app, const ip_addr& peer);

// Whether the interface takes requests from there: from its server, and some from anybody.
bool sip_accepts_sender(const sip_signaling& sig_app, const ip_addr& sender);

// Whether a request that opens something new is for that interface.
bool sip_takes_request(sip_signaling& sig_app, const ip_addr& sender, std::string_view request_uri,
                       sip_method method);

} // namespace tarv_os

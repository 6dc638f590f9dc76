// Which requests an interface takes. Each question may ask the IP stack.
#pragma once

#include "common/protocol/sip/message/sip_tables.h"
#include "common/protocol/sip/sip_forward.h"
#include "common/protocol/sip/transport/sip_protocol.h"

namespace tarv_os {

bool sip_is_at_server(const sip_signaling& sig_app, const ip_addr& peer);

// Whether a request from there may come from the interface's server.
bool sip_accepts_sender(const sip_signaling& sig_app, const ip_addr& sender);

// Whether a request that opens something new is for that interface.
bool sip_takes_request(sip_signaling& sig_app, const ip_addr& sender, std::string_view request_uri,
                       sip_method method);

} // namespace tarv_os

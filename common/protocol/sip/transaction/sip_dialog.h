// The addresses and the route of a request.
#pragma once

#include "common/os/memory.h"

#include <string>
#include <vector>

namespace tarv_os {

class SIPMessage;
struct sip_destination;

// Values of the Route headers, in the order in which they are sent.
using sip_route_set = std::vector<std::string>;

// Builds the route set from the Record-Route headers of the message that establishes a dialog (RFC
// 3261, section 12.1). It has at most 20 entries, in reverse order for a response. If the first
// proxy is a strict router, the Contact is added at the end.
sip_route_set sip_build_route_set(const SIPMessage& message);

// Request-URI and first hop for a request without a dialog object. Both come from the preceding
// response.
std::string sip_remote_target_of(const SIPMessage& response);
sip_destination sip_first_hop_of(const sip_route_set& routes, sip_destination source);

// The dialog data for all request builders. Each builder uses only what its method needs.
struct sip_dialog {
    text request_uri;
    text from, to; // values of the From and To headers, with their tags
    text contact;  // address, with or without angle brackets
    text call_id;
    sip_route_set route_set;
};

} // namespace tarv_os

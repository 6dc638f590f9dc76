// The addresses and the route of a request.
#pragma once

#include "common/os/memory.h"

#include <string>
#include <vector>

namespace tarv_os {

class SIPMessage;
struct sip_destination;

// The values of the Route headers, in their order.
using sip_route_set = std::vector<std::string>;

// From the Record-Route headers of the message that sets a dialog up (RFC 3261, section 12.1): at
// most 20, reversed for a response, and followed by the Contact when the first is a strict router.
sip_route_set sip_build_route_set(const SIPMessage& message);

// For a request without a dialog object: its target and first hop come from the response before it.
std::string sip_remote_target_of(const SIPMessage& response);
sip_destination sip_first_hop_of(const sip_route_set& routes, sip_destination source);

// The dialog data that every request builder takes. Each uses only what its method needs.
struct sip_dialog {
    text request_uri;
    text from, to; // whole header values, with their tags
    text contact;  // an address, with or without angle brackets
    text call_id;
    sip_route_set route_set;
};

} // namespace tarv_os

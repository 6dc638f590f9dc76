// What is believed of the facilities that endpoints send.
#pragma once

#include "common/os/event.h"

#include <vector>

namespace tarv_os {

class pbx_connector_api;

// Another PBX is believed in everything, and believes this one. Nobody else says who watches, hides
// a subscription behind other facilities, or tells the phone at the other end what to do: that is
// for applications. Gateways speak for others; a phone is who it has registered as, whatever it
// says, and so is whoever has diverted or transferred a call that it places.
void correct_claims(const pbx_connector_api& from, const event_type& carrier,
                    std::vector<event>& facilities);

} // namespace tarv_os

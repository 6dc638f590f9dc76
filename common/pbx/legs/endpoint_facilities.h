// Checks what endpoints claim and request in their facilities.
#pragma once

#include "common/os/event.h"

#include <vector>

namespace tarv_os {

class pbx_connector_api;
class pbx_user;
struct endpoint_addr;
struct fty_event_im_message;

// Corrects the facilities that an endpoint sends. Those of another PBX are trusted. Other endpoints
// may not monitor a group, hide a subscription behind other facilities, or control the phone at the
// other end: only applications may do that. Gateways may name other parties. A phone always appears
// as its registered user, also as the party that diverted or transferred a call.
void correct_facilities(const pbx_connector_api& from, const event_type& carrier,
                        std::vector<event>& facilities);

// Whether the sender in a message is the user part of the phone's address, as SIP phones write it.
bool is_signed_by_address(const fty_event_im_message& message, const endpoint_addr& sender);

// Announcement and intercom keys ask the called phone to answer automatically. The phone is
// notified of each announcement, and decides by its own settings. An intercom call is passed on as
// an announcement if the caller may also pick up the called user's calls.
void store_announcement(pbx_connector_api& caller, const std::vector<event>& setup_facilities);
void announce(const pbx_connector_api& caller, const pbx_user& called,
              std::vector<event>& setup_facilities);

} // namespace tarv_os

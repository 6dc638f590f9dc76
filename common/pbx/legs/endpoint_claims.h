// What is believed of the facilities that endpoints send.
#pragma once

#include "common/os/event.h"

#include <vector>

namespace tarv_os {

class pbx_connector_api;
class pbx_user;
struct endpoint_addr;
struct fty_event_im_message;

// Another PBX is believed in everything, and believes this one. Nobody else says who watches, hides
// a subscription behind other facilities, or tells the phone at the other end what to do: that is
// for applications. Gateways speak for others; a phone is who it has registered as, whatever it
// says, and so is whoever has diverted or transferred a call that it places.
void correct_claims(const pbx_connector_api& from, const event_type& carrier,
                    std::vector<event>& facilities);

// Whether a message is signed with the user part of its sender's address, as SIP phones do.
bool is_signed_by_address(const fty_event_im_message& message, const endpoint_addr& sender);

// Keys for announcements and intercoms ask the called phone to answer by itself. It hears of each
// announcement, and decides by its own settings. An intercom's order to answer becomes one where
// the caller may also pick up its user's calls.
void note_announcement(pbx_connector_api& caller, const std::vector<event>& setup_facilities);
void announce(const pbx_connector_api& caller, const pbx_user& called,
              std::vector<event>& setup_facilities);

} // namespace tarv_os

// Sends the SIP messages of a call. The call must be bound to an endpoint.
#pragma once

#include "common/protocol/sip/endpoint/sip_client_calls.h"
#include "common/voip/sig_event.h"

namespace tarv_os {

// Translates an event of the call layer into SIP messages, the event's facilities first. Returns
// false if the event doesn't fit the call.
bool sip_send_event(sip_call& call, const event& e, const std::vector<event>& facilities);

// ---- The steps for single events. The comments name the files that define them.

// session/sip_outgoing.cpp
void sip_send_setup(sip_call& call, bool sending_complete);
// session/sip_facility.cpp
// A program of the peer's user holds the call. Call this only if no INVITE and no offer is open.
void sip_hold_by_pause(sip_call& call);
void sip_send_facilities(sip_call& call, const std::vector<event>& facilities);
// session/sip_operations.cpp
void sip_send_media(sip_call& call); // sends the due offer or answer
void sip_send_keypad(sip_call& call, const octets& digits);
void sip_send_digit(sip_call& call, char digit); // sends the digit in an INFO
// session/sip_release.cpp
void sip_send_disconnect(sip_call& call, const sig_event_disc& disc);
void sip_send_release(sip_call& call, const sip_release& why = {});

// ---- Control calls: service/sip_control.cpp

void sip_send_to_service(sip_call& call, const event& e, const std::vector<event>& facilities);
void sip_end_service(sip_call& call, const cause_ie& why);

} // namespace tarv_os

// Sends the SIP messages of a call. The call must be bound to an endpoint.
#pragma once

#include "common/protocol/sip/endpoint/sip_client_calls.h"
#include "common/voip/sig_event.h"

namespace tarv_os {

// Translates an event of the call layer into SIP messages, the event's facilities first. Returns
// false if the event doesn't fit the call.
bool sip_send_event(sip_call& call, const event& e, const std::vector<event>& facilities);

// The steps for single events. Each is defined in the file of the folder "session" that is named
// beside it.
void sip_send_setup(sip_call& call, bool sending_complete); // in sip_outgoing.cpp
// In sip_facility.cpp.
void sip_send_facilities(sip_call& call, const std::vector<event>& facilities);
void sip_send_media(sip_call& call); // in sip_operations.cpp; sends the due offer or answer
void sip_send_keypad(sip_call& call, const octets& digits); // in sip_operations.cpp
// In sip_operations.cpp; sends the digit in an INFO.
void sip_send_digit(sip_call& call, char digit);
void sip_send_disconnect(sip_call& call, const sig_event_disc& disc); // in sip_release.cpp
void sip_send_release(sip_call& call, const sip_release& why = {});   // in sip_release.cpp

// Functions for control calls, defined in service/sip_control.cpp.
void sip_send_to_service(sip_call& call, const event& e, const std::vector<event>& facilities);
void sip_end_service(sip_call& call, const cause_ie& why);

} // namespace tarv_os

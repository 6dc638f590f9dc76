// Data that a call reads from its peer's messages, whether requests or responses.
#pragma once

#include "common/protocol/sip/sip_forward.h"
#include "common/voip/cause.h"

namespace tarv_os {

const char* sip_sdp_of(const SIPMessage& message); // returns null if the message has no SDP
octets sip_user_user_of(const SIPMessage& message);
// Empty if the message has no Reason header with a Q.850 cause.
cause_ie sip_cause_of(const SIPMessage& message);

// The event packages that the peer has announced, in its INVITE or while it was ringing.
struct sip_allowed_events {
    bool talk = false, conference = false, completion = false;

    void read(const SIPMessage& message);
};

// Text that the peer wants to be displayed: the reason for a diversion or an absence.
constexpr size_t sip_max_display_text = 100;
octets sip_display_text(const SIPMessage& response);

} // namespace tarv_os

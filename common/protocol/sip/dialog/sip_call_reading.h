// What a call reads in the requests and the responses of its peer alike.
#pragma once

#include "common/protocol/sip/sip_forward.h"
#include "common/voip/cause.h"

namespace tarv_os {

const char* sip_sdp_of(const SIPMessage& message); // null for none
octets sip_user_user_of(const SIPMessage& message);
cause_ie sip_cause_of(const SIPMessage& message); // of a Q.850 Reason; empty without one

// The event packages that the called peer has named while it rang.
struct sip_allowed_events {
    bool talk = false, conference = false, completion = false;

    void read(const SIPMessage& response);
};

// What the peer wants shown: why the call was diverted, or why nobody is there.
constexpr size_t sip_max_display_text = 100;
octets sip_display_text(const SIPMessage& response);

} // namespace tarv_os

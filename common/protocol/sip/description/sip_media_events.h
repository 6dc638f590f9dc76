// Access to the media in events of the call layer.
#pragma once

#include "common/voip/sig_event.h"

namespace tarv_os {

constexpr int32_t sdp_packet_key = 7; // the sort key of a packet that holds an SDP text

// Channels of the call layer that a call has postponed and now sends to itself.
struct private_event_media {
    static constexpr event_type type{0x2100, "PRIVATE_MEDIA"};
    packet channels;
    channels_command command = channels_command::none;
    packet sdp;
    media_refusal refusal = media_refusal::none;
    void trace(trace_text& out) const;
};

call_media* sip_media_of(event& e); // returns null for an event whose media SIP doesn't read
// Returns the media of an event in the same form as in PRIVATE_MEDIA. Empty for events without
// media.
private_event_media sip_read_media(event& e);
void sip_replace_media(event& e, private_event_media by);

// Returns media without a description, for an event to the call layer. If the call layer still
// waits for the peer's answer, the call adds that answer.
call_media sip_selected_media();

} // namespace tarv_os

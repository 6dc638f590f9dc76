// Plain RTP channels for users without a signalling protocol.
#pragma once

#include "common/os/event.h"

namespace tarv_os {

// The serial of an instance of the module "rtpch". Find it with dynamic_cast.
//
// A channel answers CHANNEL_RTPCH_START with CHANNEL_RTPCH_STARTED, and offers its media with
// CHANNEL_MEDIA_INITIALIZED. After CHANNEL_RTPCH_STOP has been answered with CHANNEL_RTPCH_STOPPED,
// the user ends the channel by sending SERIAL_CLOSE to this serial.
class rtpch_if : public serial {
public:
    using serial::serial;

    virtual serial* create_rtp(serial& user, context_t context, const char* name, bool trace) = 0;
};

} // namespace tarv_os

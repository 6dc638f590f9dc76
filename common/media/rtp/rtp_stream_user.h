// Services that a channel provides to the senders and receivers of its RTP and RTCP.
#pragma once

#include "common/lib/packet.h"
#include "common/media/media_flow.h"

namespace tarv_os {

enum class media_alarm : uint32_t {
    no_media = 0x50001,
    loss = 0x50002,
    wrong_payload_type = 0x50003,
    srtp = 0x50005,
    srtcp = 0x50006,
    stun_name = 0x50007,
};

class rtp_stream_user {
public:
    virtual void send_protected(media_flow flow, packet plain) = 0;
    virtual void send_audio(packet data, uint32_t timestamp, uint32_t payload_type) = 0;
    virtual void play(packet data, uint32_t timestamp, uint32_t payload_type) = 0;
    virtual void notify_user(event e) = 0;

    // Raises an alarm, but only the first one of a channel.
    virtual void alarm_once(media_alarm code, const char* text) = 0;
    virtual bool has_alarmed() const = 0;

protected:
    ~rtp_stream_user() = default;
};

} // namespace tarv_os

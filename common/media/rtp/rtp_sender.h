// Generates the headers of a channel's RTP packets.
#pragma once

#include "common/media/rtp/rtp_packet.h"
#include "common/media/rtp/rtp_receiver.h"

namespace tarv_os {

class rtp_sender {
public:
    rtp_sender(serial& channel, rtp_stream_user& user, const rtp_receiver& receiver);

    void new_source();

    // These functions add the RTP header to a payload.
    void wrap_audio(packet& payload, uint8_t marked_type, uint32_t timestamp);
    void wrap_event(packet& payload, uint8_t marked_type, uint32_t timestamp);

    // Returns the time stamp that audio would have now. Audio has the clock of its source, which
    // may drift from the kernel's.
    uint32_t audio_now() const;
    void reset_audio_clock() { clock_known_ = false; }

    // Sends comfort noise until media is sent, to open NATs for the peer's media.
    void keep_alive();
    void stop_timer() { keep_alive_timer_.stop(); }

    uint32_t ssrc() const { return ssrc_; }
    uint16_t sequence() const { return sequence_; }
    uint32_t packets() const { return packets_; }
    uint32_t octets() const { return octets_; }

private:
    void on_keep_alive();

    rtp_stream_user& user_;
    const rtp_receiver& receiver_;
    callback_timer keep_alive_timer_;
    uint32_t ssrc_ = 0;
    uint16_t sequence_ = 0; // number of the last packet
    uint32_t packets_ = 0;  // audio packets only
    uint32_t octets_ = 0;
    uint32_t clock_offset_ = 0; // kernel time stamp minus audio time stamp
    bool clock_known_ = false;
};

} // namespace tarv_os

// Forwards media through the device, between networks that can't reach each other.
#pragma once

#include "common/relay/call/relay_context.h"

namespace tarv_os {

// Numbers of the channel drivers for forwarding channels. A slave sends what its
// master receives.
constexpr int forwarding_master = 7, forwarding_slave = 8;
void attach_forwarding(serial& from, serial& slave, const serial& master);

// Two forwarding channels between the legs of a call. For video there are two more, with their own
// RTP ports. The call table owns this object until all channels have closed.
class relay_media_relay final : public serial {
public:
    MEM_CLASS(relay_media_relay, "relay_media_relay")

    explicit relay_media_relay(relay_entity& call);
    bool open(); // false if a channel is unavailable
    void detach();

    bool relays_video() const { return video_; }
    bool setup_may_go(); // if false, calls send_held_setup() when the ports are known
    serial* channel_for(const relay_connector& leg) const {
        return sides_[!leg.is_incoming()].audio;
    }
    void adjust(const relay_connector& from, call_media& media);

private:
    struct side {
        serial_ptr<serial> audio, video, rtp; // `rtp` is the port for video
        std::optional<uint16_t> rtp_port;
        ip_addr remote_addr;
        uint16_t remote_port = 0;
        uint8_t remote_type = 0, local_type = 0; // payload types
    };

    void serial_event(serial* sender, event& e) override;
    void on_video_rtp_event(side& own, event& e);
    bool open_pair(serial_ptr<serial> side::*channel, const char* master, const char* slave);
    void configure_rtp(const side& of);
    void close_if_done();

    relay_context& relay_;
    call_link<relay_entity> call_;
    std::array<side, 2> sides_; // for the incoming and for the outgoing leg
    bool video_ = false;
    bool setup_waits_ = false;
};

bool start_media_relay(relay_entity& call,
                       packet& offer); // false if no channels are available
// Does nothing without a media relay.
void adjust_media(const relay_connector& from, call_media& media);

} // namespace tarv_os

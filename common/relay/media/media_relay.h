// Media that pass through the device, between networks that can't reach each other.
#pragma once

#include "common/relay/call/relay_context.h"

namespace tarv_os {

// Of the module manager's channel drivers: what a master is given, its slaves send.
constexpr int forwarding_master = 7, forwarding_slave = 8;
void attach_forwarding(serial& from, serial& slave, const serial& master);

// Two forwarding channels between the legs of a call, and with video two more behind RTP ports of
// their own. The call table owns it; it closes when its last channel has.
class relay_media_relay final : public serial {
public:
    MEM_CLASS(relay_media_relay, "relay_media_relay")

    explicit relay_media_relay(relay_entity& call);
    bool open(); // false when a channel is missing
    void detach();

    bool relays_video() const { return video_; }
    bool setup_may_go(); // if not, it sends the held setup when it may
    serial* channel_for(const relay_connector& leg) const {
        return sides_[!leg.is_incoming()].audio;
    }
    void adjust(const relay_connector& from, call_media& media);

private:
    struct side {
        serial_ptr<serial> audio, video, rtp;
        std::optional<uint16_t> rtp_port;
        ip_addr remote_addr;
        uint16_t remote_port = 0;
        uint8_t remote_type = 0, local_type = 0; // of the payload
    };

    void serial_event(serial* sender, event& e) override;
    void on_rtp_event(side& of, event& e);
    bool open_pair(serial_ptr<serial> side::*channel, const char* master, const char* slave);
    void configure_rtp(const side& of);
    void close_if_done();

    relay_context& relay_;
    call_link<relay_entity> call_;
    std::array<side, 2> sides_; // of the incoming leg, and of the outgoing
    bool video_ = false;
    bool setup_waits_ = false;
};

bool start_media_relay(relay_entity& call,
                       packet& offer); // false when there are no channels for it
void adjust_media(const relay_connector& from, call_media& media); // if its call has one

} // namespace tarv_os

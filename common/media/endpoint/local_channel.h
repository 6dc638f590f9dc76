// The media channel between two endpoints in one device.
#pragma once

#include "common/media/media_channel.h"

namespace tarv_os {

// Sends the media as events to the peer of its owner. This channel can't be lent to other objects.
// close() deletes it.
class local_channel final : public media_channel {
public:
    MEM_CLASS_DESCRIBED(local_channel, "local_channel", describe)

    local_channel(media_endpoint& owner, uint32_t peer_id, uint16_t coder)
        : owner_(owner), peer_id_(peer_id), coder_(coder) {}

    bool bind(serial& binder) override;
    void close() override { delete this; }
    void ph_send(packet data, uint32_t timestamp, uint32_t payload_type) override;
    void rtp_dtmf(char digit) override;

    void local_config(const srtp_key&, const candidate_section&,
                      const candidate_section&) override {}
    void media_config(const struct media_config&) override {}
    void sendrecv() override {}
    void recvonly() override {}
    void sendonly() override {}
    void inactive() override {}
    void t38_pass_through(bool) override {}
    void media_unbind(serial&) override {}
    void activate() override {}
    void ph_fax_send(uint16_t, packet) override {}
    void recording(bool) override {}

private:
    static void describe(const void* object, packet& into);
    void send_to_peer(event e);

    media_endpoint& owner_;
    const uint32_t peer_id_; // id of the other side's descriptor
    const uint16_t coder_;
};

// Returns the codec that both endpoints choose from their two descriptors, or 0 if they have none
// in common.
uint16_t local_channel_coder(const packet& own, const packet& peer, uint16_t preferred);

} // namespace tarv_os

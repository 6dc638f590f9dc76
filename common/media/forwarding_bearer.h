// Sends media to another object of the device instead of a channel.
#pragma once

#include "common/media/media_channel.h"

namespace tarv_os {

// Forwards each media operation as an event to another object of this device, the "peer". Only a
// peer that has borrowed our channel receives the negotiated settings.
class forwarding_bearer final : public media_bearer {
public:
    explicit forwarding_bearer(serial& owner) : owner_(owner) {} // sender of the events

    void set(serial* peer);
    void lend_to(serial& borrower);
    serial* get() const { return peer_.get(); }
    void send_to_peer(event e) { owner_.send(peer_, std::move(e)); }

    void local_config(const srtp_key& key, const candidate_section& audio,
                      const candidate_section& t38) override;
    void media_config(const struct media_config& remote) override;
    void media_connected() override;
    void media_disconnected() override;
    void sendrecv() override { send_to_peer(channel_event_media_sendrecv{}); }
    void recvonly() override { send_to_peer(channel_event_media_recvonly{}); }
    void sendonly() override { send_to_peer(channel_event_media_sendonly{}); }
    void inactive() override { send_to_peer(channel_event_media_inactive{}); }
    void recording(bool on) override { send_to_peer(channel_event_recording{.on = on}); }

    // Without a peer, the media is dropped, and the owner's user immediately gets the result event
    // that it waits for.
    void ph_send(packet data, uint32_t timestamp, uint32_t payload_type) override;
    void ph_fax_send(uint16_t control, packet data) override;
    void rtp_dtmf(char digit) override;

private:
    serial& owner_;
    serial_ref peer_;
    bool peer_has_our_channel_ = false;
};

} // namespace tarv_os

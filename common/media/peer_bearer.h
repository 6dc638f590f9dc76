// The other side of a loan of media.
#pragma once

#include "common/media/media_channel.h"

namespace tarv_os {

// Gets each operation on the media as an event. How they were agreed on concerns only a peer who
// has borrowed the own channel.
class peer_bearer final : public media_bearer {
public:
    explicit peer_bearer(serial& owner) : owner_(owner) {} // from which the events come

    void set(serial* peer);
    void lend_to(serial& borrower);
    serial* get() const { return peer_.get(); }
    void tell(event e) { owner_.send(peer_, std::move(e)); }

    void local_config(const srtp_key& key, const candidate_section& audio,
                      const candidate_section& t38) override;
    void media_config(const struct media_config& remote) override;
    void media_connected() override;
    void media_disconnected() override;
    void sendrecv() override { tell(channel_event_media_sendrecv{}); }
    void recvonly() override { tell(channel_event_media_recvonly{}); }
    void sendonly() override { tell(channel_event_media_sendonly{}); }
    void inactive() override { tell(channel_event_media_inactive{}); }
    void recording(bool on) override { tell(channel_event_recording{.on = on}); }

    // Without a peer the owner's user hears at once that the data is gone.
    void ph_send(packet data, uint32_t timestamp, uint32_t payload_type) override;
    void ph_fax_send(uint16_t control, packet data) override;
    void rtp_dtmf(char digit) override;

private:
    serial& owner_;
    serial_ref peer_;
    bool borrows_ = false; // the own channel
};

} // namespace tarv_os

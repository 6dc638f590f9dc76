#include "common/media/peer_bearer.h"

#include "common/voip/ph_event.h"

namespace tarv_os {

void peer_bearer::set(serial* peer) {
    peer_ = peer;
    borrows_ = false;
}

void peer_bearer::lend_to(serial& borrower) {
    peer_ = &borrower;
    borrows_ = true;
}

void peer_bearer::local_config(const srtp_key& key, const candidate_section& audio,
                               const candidate_section& t38) {
    if (borrows_)
        tell(channel_event_media_local_config{.key = key, .audio = audio, .t38 = t38});
}

void peer_bearer::media_config(const struct media_config& remote) {
    if (borrows_)
        tell(channel_event_media_config{.config = remote});
}

void peer_bearer::media_connected() {
    if (borrows_)
        tell(channel_event_media_connected{});
}

void peer_bearer::media_disconnected() {
    if (borrows_)
        tell(channel_event_media_disconnected{});
}

void peer_bearer::ph_send(packet data, uint32_t timestamp, uint32_t payload_type) {
    if (peer_.get())
        tell(ph_event_send{std::move(data), timestamp, payload_type});
    else
        owner_.send_bound(ph_event_recv_result{});
}

void peer_bearer::ph_fax_send(uint16_t control, packet data) {
    if (peer_.get())
        tell(ph_event_fax_send{control, std::move(data)});
    else
        owner_.send_bound(ph_event_fax_recv_result{});
}

void peer_bearer::rtp_dtmf(char digit) {
    tell(ph_event_rtp_dtmf{dtmf_digit(digit)});
}

} // namespace tarv_os

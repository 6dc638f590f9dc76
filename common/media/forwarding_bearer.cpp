#include "common/media/forwarding_bearer.h"

#include "common/voip/ph_event.h"

namespace tarv_os {

void forwarding_bearer::set(serial* peer) {
    peer_ = peer;
    peer_has_our_channel_ = false;
}

void forwarding_bearer::lend_to(serial& borrower) {
    peer_ = &borrower;
    peer_has_our_channel_ = true;
}

void forwarding_bearer::local_config(const srtp_key& key, const candidate_section& audio,
                                     const candidate_section& t38) {
    if (peer_has_our_channel_)
        send_to_peer(channel_event_media_local_config{.key = key, .audio = audio, .t38 = t38});
}

void forwarding_bearer::media_config(const struct media_config& remote) {
    if (peer_has_our_channel_)
        send_to_peer(channel_event_media_config{.config = remote});
}

void forwarding_bearer::media_connected() {
    if (peer_has_our_channel_)
        send_to_peer(channel_event_media_connected{});
}

void forwarding_bearer::media_disconnected() {
    if (peer_has_our_channel_)
        send_to_peer(channel_event_media_disconnected{});
}

void forwarding_bearer::ph_send(packet data, uint32_t timestamp, uint32_t payload_type) {
    if (peer_.get())
        send_to_peer(ph_event_send{std::move(data), timestamp, payload_type});
    else
        owner_.send_bound(ph_event_recv_result{});
}

void forwarding_bearer::ph_fax_send(uint16_t control, packet data) {
    if (peer_.get())
        send_to_peer(ph_event_fax_send{control, std::move(data)});
    else
        owner_.send_bound(ph_event_fax_recv_result{});
}

void forwarding_bearer::rtp_dtmf(char digit) {
    send_to_peer(ph_event_rtp_dtmf{dtmf_digit(digit)});
}

} // namespace tarv_os

#include "common/protocol/h323/channel/media_selection.h"

namespace tarv_os {

media_stream& media_selection::stream_for(uint16_t number) {
    if (coder_bit(number) & video_coders)
        return video;
    return coder_bit(number) & collaboration_coders ? collab : audio;
}

channels media_selection::descriptor(channels_type type, const channels* peer) const {
    channels made{.type = type, .key = peer_key};
    for (const media_stream* stream : {&audio, &video, &collab})
        if (stream->coder)
            made.add_coder({.coder = stream->coder,
                            .xmit = stream->xmit,
                            .recv = stream->recv,
                            .addr = stream->remote.ip,
                            .port = stream->remote.port,
                            .pt = stream->xmit_type});
    if (peer_dtmf_type)
        made.add_coder({.coder = coder::dtmf, .pt = peer_dtmf_type});
    if (peer) {
        made.audio = peer->audio;
        made.video = peer->video;
        made.collab = peer->collab;
        made.t38 = peer->t38;
    }
    return made;
}

bool entries_match(const channels& own, const coder_entry& own_entry, const channels& peer,
                   const coder_entry& peer_entry) {
    return coder_compatible(own_entry.coder, peer_entry.coder, coder_match::exclusive) &&
           (own_entry.coder != coder::switch_pcm || own.device == peer.device);
}

h245_media media_of(const channels& own, const coder_entry& entry, uint16_t packet_time,
                    bool h235_media) {
    h245_media media{.coder = entry.coder,
                     .packet_time = packet_time,
                     .silence = (entry.flags & coder_entry::silence_compression) != 0,
                     .payload_type =
                         static_cast<uint8_t>(entry.pt == no_payload_type ? 0 : entry.pt),
                     .switch_id = own.id,
                     .switch_device = own.device};
    if (h235_media) // H.235 has names for two suites only
        media.h235_suite =
            own.key.suite == srtp_suite::aes128_80 ? srtp_suite::aes128_80 : srtp_suite::aes128_32;
    return media;
}

} // namespace tarv_os

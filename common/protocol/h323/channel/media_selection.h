// The media that the two sides of a call have agreed on.
#pragma once

#include "common/protocol/h323/h245/h245_message.h"
#include "common/voip/media/channels.h"

namespace tarv_os {

// The codecs that H.323 can name. Others are removed from descriptors.
constexpr uint64_t h323_coders = coder_bits(coder::g711a, coder::t38udp) | coder_bit(coder::dtmf) |
                                 coder_bit(coder::g722) | coder_bit(coder::switch_pcm) |
                                 coder_bit(coder::xparent) | coder_bit(coder::h264) |
                                 collaboration_coders;

struct media_stream {
    uint16_t coder = 0;
    // Packet times for sending and receiving.
    uint16_t xmit = 0;
    uint16_t recv = 0;
    transport_address remote;
    bool silence = false;
    // Payload types for sending and receiving; 0 unless they are dynamic.
    uint8_t xmit_type = 0;
    uint8_t recv_type = 0;
};

struct media_selection {
    media_stream audio; // audio or fax
    media_stream video;
    media_stream collab;
    transport_address multicast;
    uint32_t peer_id = 0;
    uint8_t own_dtmf_type = 0; // 0: no digits in RTP
    uint8_t peer_dtmf_type = 0;
    srtp_key own_key;
    srtp_key peer_key;
    // The selection is in use, and is final: if it has no audio codec, none is added later.
    bool applied = false;

    media_stream& stream_for(uint16_t coder);
    bool has_keys() const { return own_key.suite && peer_key.suite; }
    // The descriptor for the call layer, with the ICE data of the peer's descriptor.
    channels descriptor(channels_type type, const channels* peer) const;
};

// Whether the entries of two descriptors can carry one stream.
bool entries_match(const channels& own, const coder_entry& own_entry, const channels& peer,
                   const coder_entry& peer_entry);

constexpr uint8_t dynamic_payload_type(uint16_t type) { // 0 for a static type
    return is_dynamic_payload_type(type) ? static_cast<uint8_t>(type) : 0;
}

constexpr bool is_fax(uint16_t coder) {
    return coder_bit(coder) & t38_coders;
}

// Converts an entry of our descriptor to an H.245 data type.
h245_media media_of(const channels& own, const coder_entry& entry, uint16_t packet_time,
                    bool h235_media);

} // namespace tarv_os

// The packets of RTP (RFC 3550, section 5.1).
#pragma once

#include "common/lib/packet.h"

namespace tarv_os {

constexpr uint8_t rtp_marker = 0x80; // bit next to the payload type
constexpr uint8_t rtp_comfort_noise = 13;

struct rtp_header {
    static constexpr int size = 12;

    uint8_t marked_type = 0;
    uint16_t sequence = 0;
    uint32_t timestamp = 0;
    uint32_t ssrc = 0;

    uint8_t type() const { return marked_type & ~rtp_marker; }

    // Reads the header and removes it from the packet. Returns false if the packet is truncated.
    bool take_from(packet& whole);
    void put_before(packet& payload) const;
};

// The payload types of a call.
struct rtp_payload_types {
    // Other modules see this static type of the codec, whatever type the packets have.
    uint8_t coder = 0;
    uint8_t sent = 0;
    uint8_t received = 0;
    uint8_t digits_sent = 0;
    uint8_t digits_received = 0; // type of received digits; digits_sent is accepted, too
    uint8_t ignored = 0;         // packets of this type are ignored; 0: none
};

} // namespace tarv_os

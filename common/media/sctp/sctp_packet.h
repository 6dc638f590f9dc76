// The packets of SCTP (RFC 4960, section 3).
#pragma once

#include "common/lib/packet.h"

namespace tarv_os {

enum class sctp_chunk_type : uint8_t {
    data = 0,
    init = 1,
    init_ack = 2,
    sack = 3,
    heartbeat = 4,
    heartbeat_ack = 5,
    abort = 6,
    shutdown = 7,
    shutdown_ack = 8,
    cookie_echo = 10,
    cookie_ack = 11,
    shutdown_complete = 14,
};

// A chunk. Parameters and error causes have the same format.
struct sctp_chunk {
    static constexpr uint8_t first_fragment = 2; // flag of a DATA chunk
    static constexpr uint8_t last_fragment = 1;

    sctp_chunk_type type = sctp_chunk_type::data;
    uint8_t flags = 0;
    byte_view value;

    bool read(byte_reader& in); // also reads the padding; returns false if the chunk is incomplete
    uint16_t code() const { return static_cast<uint16_t>(static_cast<uint8_t>(type) << 8 | flags); }
};

struct sctp_header {
    static constexpr size_t size = 12;

    uint32_t verification_tag = 0;
    uint32_t checksum = 0;

    bool read(byte_reader& in);
};

uint32_t crc32c(byte_view bytes);
uint32_t sctp_checksum(std::string whole_packet); // ignores the existing checksum

packet sctp_packet_of(uint32_t verification_tag, const sctp_chunk& chunk);

// TSNs wrap around in packets. Returns the TSN as the 64-bit number that is nearest to `known`.
constexpr int64_t sctp_tsn_near(int64_t known, uint32_t tsn) {
    return known + static_cast<int32_t>(tsn - static_cast<uint32_t>(known));
}

} // namespace tarv_os

// The header of a datagram (RFC 791, section 3.1). Inside the stack, it is separate from the data.
#pragma once

#include "common/lib/packet.h"
#include "common/protocol/inet/ip4/ip4_addr.h"

namespace tarv_os {

constexpr uint8_t ip4_default_ttl = 128;

struct ip4_header {
    static constexpr int size = 60; // maximum length of a header, with all options
    static constexpr int plain_size = 20;

    uint8_t tos = 0;
    uint16_t total_length = 0;
    uint16_t identification = 0;
    bool dont_fragment = false;
    bool more_fragments = false;
    int offset = 0; // offset of a fragment in bytes
    uint8_t ttl = 0;
    uint8_t protocol = 0;
    ip4_addr src;
    ip4_addr dst;
    std::vector<uint8_t> options;

    int length() const { return plain_size + static_cast<int>(options.size()); }
    bool is_fragment() const { return more_fragments || offset; }

    bool read(byte_reader& in);
    void write(byte_writer& out) const;

    // Puts the header before the data, with its length and checksum.
    packet before(packet data) const;
};
// Returns 0 if the header includes its correct checksum.
uint16_t ip4_header_checksum(const packet& datagram, int header_length);

// The ports, with which the headers of TCP and UDP begin.
struct transport_ports {
    static constexpr int size = 4;
    uint16_t src = 0;
    uint16_t dst = 0;

    bool read(byte_reader& in) { return in.u16(src) && in.u16(dst); }
};
std::optional<transport_ports> ports_of(const ip4_header& header, const packet& data);
// True for a UDP datagram to that port. Always false for a fragment.
bool is_udp_to_port(uint16_t port, const ip4_header& header, const packet& data);

} // namespace tarv_os

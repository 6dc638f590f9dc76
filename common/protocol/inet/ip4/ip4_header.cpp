#include "common/protocol/inet/ip4/ip4_header.h"

#include "common/protocol/inet/core/checksum.h"
#include "common/protocol/inet/core/ip_api.h"
#include "common/protocol/inet/core/packet_head.h"

namespace tarv_os {

constexpr uint16_t dont_fragment_bit = 0x4000;
constexpr uint16_t more_fragments_bit = 0x2000;
constexpr uint16_t fragment_offset_bits = 0x1fff;
constexpr int header_checksum_offset = 10;

bool ip4_header::read(byte_reader& in) {
    uint8_t first;
    uint16_t fragment;
    if (!(in.u8(first) && in.u8(tos) && in.u16(total_length) && in.u16(identification) &&
          in.u16(fragment) && in.u8(ttl) && in.u8(protocol) && in.skip(2) && in.u32(src.value) &&
          in.u32(dst.value)))
        return false;
    const int header_length = (first & 0xf) * 4;
    byte_view rest;
    if (first >> 4 != 4 || header_length < plain_size ||
        !in.bytes(header_length - plain_size, rest))
        return false;
    options.assign(rest.begin(), rest.end());
    dont_fragment = fragment & dont_fragment_bit;
    more_fragments = fragment & more_fragments_bit;
    offset = (fragment & fragment_offset_bits) * 8;
    return true;
}

void ip4_header::write(byte_writer& out) const {
    out.u8(0x40 | length() / 4).u8(tos).u16(total_length).u16(identification);
    out.u16(dont_fragment * dont_fragment_bit | more_fragments * more_fragments_bit |
            (offset / 8 & fragment_offset_bits));
    out.u8(ttl).u8(protocol).u16(0).u32(src.value).u32(dst.value).bytes(options);
}

uint16_t ip4_header_checksum(const packet& datagram, int header_length) {
    std::array<uint8_t, ip4_header::size> bytes;
    const size_t there = datagram.look_head(bytes.data(), header_length);
    return internet_checksum(byte_view(bytes.data(), there));
}

packet ip4_header::before(packet data) const {
    ip4_header whole = *this;
    whole.total_length = static_cast<uint16_t>(length() + data.length());
    put_header(data, whole);
    store_checksum(data, header_checksum_offset, ip4_header_checksum(data, length()));
    return data;
}

std::optional<transport_ports> ports_of(const ip4_header& header, const packet& data) {
    const bool has_ports =
        header.protocol == ip_protocol::tcp || header.protocol == ip_protocol::udp;
    transport_ports ports;
    return has_ports && look_header(data, ports) ? std::optional(ports) : std::nullopt;
}

bool is_udp_to_port(uint16_t port, const ip4_header& header, const packet& data) {
    const std::optional<transport_ports> ports = ports_of(header, data);
    return header.protocol == ip_protocol::udp && !header.is_fragment() && ports &&
           ports->dst == port;
}

} // namespace tarv_os

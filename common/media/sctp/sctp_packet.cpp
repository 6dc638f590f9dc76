#include "common/media/sctp/sctp_packet.h"

namespace tarv_os {

constexpr uint16_t own_sctp_port = 6000;
constexpr uint16_t peer_sctp_port = 5000;
constexpr size_t checksum_position = 8;
constexpr size_t chunk_header_size = 4;

bool sctp_chunk::read(byte_reader& in) {
    uint8_t number = 0;
    uint16_t length = 0;
    if (!in.u8(number) || !in.u8(flags) || !in.u16(length) || length < chunk_header_size ||
        !in.bytes(length - chunk_header_size, value))
        return false;
    type = static_cast<sctp_chunk_type>(number);
    // Skip the padding, which the last chunk may lack.
    in.skip(std::min(rounded_up(length, 4) - length, in.left().size()));
    return true;
}

bool sctp_header::read(byte_reader& in) {
    byte_view sum;
    return in.skip(4) && in.u32(verification_tag) && in.bytes(4, sum) &&
           little_endian_reader(sum).u32(checksum);
}

uint32_t crc32c(byte_view bytes) {
    static constexpr auto table = [] {
        std::array<uint32_t, 256> made{};
        for (uint32_t i = 0; i < made.size(); ++i) {
            made[i] = i;
            for (int bit = 0; bit < 8; ++bit)
                made[i] = made[i] >> 1 ^ (made[i] & 1 ? 0x82f63b78 : 0);
        }
        return made;
    }();
    uint32_t crc = 0xffffffff;
    for (const uint8_t byte : bytes)
        crc = crc >> 8 ^ table[(crc ^ byte) & 0xff];
    return ~crc;
}

uint32_t sctp_checksum(std::string whole_packet) {
    return crc32c(whole_packet.replace(checksum_position, 4, 4, '\0'));
}

packet sctp_packet_of(uint32_t verification_tag, const sctp_chunk& chunk) {
    std::vector<uint8_t> bytes;
    byte_writer out(bytes);
    out.u16(own_sctp_port).u16(peer_sctp_port).u32(verification_tag).u32(0);
    out.u16(chunk.code()).u16(static_cast<uint16_t>(chunk_header_size + chunk.value.size()));
    out.bytes(chunk.value);
    bytes.resize(rounded_up(bytes.size(), 4));
    std::ranges::reverse_copy(network_order(crc32c(bytes)), &bytes[checksum_position]);
    return packet(bytes);
}

} // namespace tarv_os

#include "common/protocol/http/websocket/ws_frame.h"

namespace tarv_os {

// Bits of a frame's first byte.
constexpr uint8_t ws_fin = 0x80, ws_reserved = 0x70, ws_opcode_bits = 0x0f;
constexpr uint8_t ws_masked = 0x80, ws_length_bits = 0x7f; // bits of a frame's second byte
constexpr uint8_t ws_length16 = 126, ws_length64 = 127;

ws_frame::result ws_frame::read(packet& input) {
    uint8_t header[8];
    const size_t there = input.look_head(header, sizeof header);
    byte_reader in({header, there});
    uint8_t first = 0, second = 0;
    if (in.u8(first) && first & ws_reserved)
        return result::broken;
    if (!in.u8(second))
        return result::incomplete;
    uint16_t length = second & ws_length_bits;
    if (!(second & ws_masked) || length == ws_length64)
        return result::broken;
    std::array<uint8_t, 4> mask;
    if ((length == ws_length16 && !in.u16(length)) || !in.copy(mask))
        return result::incomplete;
    const auto header_size = static_cast<int>(there - in.left().size());
    if (input.length() < header_size + length)
        return result::incomplete;

    input.drop_head(header_size);
    std::string bytes = input.take_head(length).str();
    for (size_t i = 0; i < bytes.size(); ++i)
        bytes[i] = static_cast<char>(bytes[i] ^ mask[i % mask.size()]);
    *this = {static_cast<ws_opcode>(first & ws_opcode_bits), packet(bytes), (first & ws_fin) != 0};
    return result::complete;
}

packet ws_frame::write() const {
    const int length = payload.length();
    if (length > (opcode == ws_opcode::text ? max_payload : max_control_payload))
        return {};
    std::vector<uint8_t> header;
    byte_writer out(header);
    out.u8(static_cast<uint8_t>(opcode) | (fin ? ws_fin : 0));
    if (length < ws_length16)
        out.u8(static_cast<uint8_t>(length));
    else
        out.u8(ws_length16).u16(static_cast<uint16_t>(length));
    packet frame = payload.bytes_only();
    frame.put_head(header);
    return frame;
}

} // namespace tarv_os

#include "common/protocol/tls/dtls/dtls_header.h"

namespace tarv_os {

bool dtls_record_header::look(const packet& datagram) {
    std::array<uint8_t, size> bytes{};
    byte_reader in(byte_view(bytes).first(datagram.look_head(bytes.data(), size)));
    return in.u8(type) && in.u16(version) && in.u16(epoch) && in.u48(sequence) && in.u16(length) &&
           length <= datagram.length() - size;
}

void dtls_record_header::put_head(packet& body) const {
    std::vector<uint8_t> bytes;
    byte_writer(bytes).u8(type).u16(version).u16(epoch).u48(sequence).u16(length);
    body.put_head(bytes.data(), size);
}

bool dtls_fragment_header::get_head(packet& record) {
    std::array<uint8_t, size> bytes{};
    byte_reader in(byte_view(bytes).first(record.get_head(bytes.data(), size)));
    uint8_t type_number = 0;
    if (!in.u8(type_number))
        return false;
    type = tls_message{type_number};
    return in.u24(message_length) && in.u16(sequence) && in.u24(offset) && in.u24(length);
}

void dtls_fragment_header::put_head(packet& fragment) const {
    std::vector<uint8_t> bytes;
    byte_writer(bytes)
        .u8(static_cast<uint8_t>(type))
        .u24(message_length)
        .u16(sequence)
        .u24(offset)
        .u24(length);
    fragment.put_head(bytes.data(), size);
}

} // namespace tarv_os

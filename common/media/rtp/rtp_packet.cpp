#include "common/media/rtp/rtp_packet.h"

namespace tarv_os {

bool rtp_header::take_from(packet& whole) {
    constexpr uint8_t has_padding = 0x20, has_extension = 0x10, source_count = 0x0f;
    const auto skip = [&](int count) {
        const bool there = count <= whole.length();
        whole.drop_head(count);
        return there;
    };

    std::array<uint8_t, size> bytes{};
    byte_reader in(byte_view(bytes.data(), whole.get_head(bytes.data(), size)));
    uint8_t flags = 0;
    if (!in.u8(flags) || !in.u8(marked_type) || !in.u16(sequence) || !in.u32(timestamp) ||
        !in.u32(ssrc))
        return false;
    if (flags & has_padding) {
        uint8_t padding = 0;
        if (!whole.look_tail(&padding, 1) || padding > whole.length())
            return false;
        whole.drop_tail(padding);
    }
    if (!skip(4 * (flags & source_count)))
        return false;
    if (!(flags & has_extension))
        return true;
    uint16_t words = 0;
    in = byte_reader(byte_view(bytes.data(), whole.get_head(bytes.data(), 4)));
    return in.skip(2) && in.u16(words) && skip(4 * words);
}

void rtp_header::put_before(packet& payload) const {
    constexpr uint8_t version = 0x80;
    std::array<uint8_t, size> bytes{version, marked_type};
    std::ranges::copy(network_order(sequence), &bytes[2]);
    std::ranges::copy(network_order(timestamp), &bytes[4]);
    std::ranges::copy(network_order(ssrc), &bytes[8]);
    payload.put_head(bytes);
}

} // namespace tarv_os

// Reads headers from packets, and prepends them.
#pragma once

#include "common/lib/packet.h"

namespace tarv_os {

// Reads a header without removing it. A Header has a maximum `size`, `bool read(byte_reader&)` and
// `void write(byte_writer&)`.
template <class Header>
bool look_header(const packet& from, Header& header) {
    std::array<uint8_t, Header::size> bytes;
    const size_t there = from.look_head(bytes.data(), Header::size);
    byte_reader in({bytes.data(), there});
    return header.read(in);
}

// Reads and removes a header, which must have a fixed size. On failure, the packet stays unchanged.
template <class Header>
bool take_header(packet& from, Header& header) {
    if (!look_header(from, header))
        return false;
    from.drop_head(Header::size);
    return true;
}

// Room for the headers of Ethernet and IP. If a message reserves it, these headers need no separate
// buffer.
constexpr int room_for_lower_headers = 58;

template <class Header>
void put_header(packet& before, const Header& header, int room_in_front = 0) {
    static std::vector<uint8_t> bytes; // static, to reuse its storage
    bytes.assign(room_in_front, 0);
    byte_writer out(bytes);
    header.write(out);
    before.put_head(bytes);
    before.drop_head(room_in_front);
}

} // namespace tarv_os

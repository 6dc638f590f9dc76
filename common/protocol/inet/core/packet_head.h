// Headers in front of packets.
#pragma once

#include "common/lib/packet.h"

namespace tarv_os {

// A header has `size` bytes at most, `bool read(byte_reader&)` and `void write(byte_writer&)`.
template <class Header>
bool look_header(const packet& from, Header& header) {
    std::array<uint8_t, Header::size> bytes;
    const size_t there = from.look_head(bytes.data(), Header::size);
    byte_reader in({bytes.data(), there});
    return header.read(in);
}

// For one that has always that size. The packet stays as it is when that fails.
template <class Header>
bool take_header(packet& from, Header& header) {
    if (!look_header(from, header))
        return false;
    from.drop_head(Header::size);
    return true;
}

template <class Header>
void put_header(packet& before, const Header& header) {
    std::vector<uint8_t> bytes;
    bytes.reserve(Header::size);
    byte_writer out(bytes);
    header.write(out);
    before.put_head(bytes);
}

// Takes the first n bytes off.
inline packet cut_head(packet& from, int n) {
    packet head = from.copy_head(n);
    from.drop_head(n);
    return head;
}

} // namespace tarv_os

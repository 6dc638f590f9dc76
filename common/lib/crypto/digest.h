// The digest of a whole message: digest_of<md5>(text), digest_of<sha256>(certificate).
#pragma once

#include "common/lib/bytes.h"
#include "common/lib/packet.h"

#include <array>

namespace tarv_os {

template <class Digest>
std::array<uint8_t, Digest::size> digest_of(byte_view message) {
    Digest digest;
    digest.update(message);
    return digest.finish();
}

template <class Digest>
std::array<uint8_t, Digest::size> digest_of(const packet& message) {
    Digest digest;
    packet_cursor at;
    for (std::string_view piece; (piece = message.next_buffer(at)).data();)
        digest.update(piece);
    return digest.finish();
}

} // namespace tarv_os

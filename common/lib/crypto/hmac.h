// Keyed digests (RFC 2104) and the keys made with them (RFC 2898).
#pragma once

#include "common/lib/crypto/digest.h"
#include "common/lib/crypto/md5.h"
#include "common/lib/crypto/sha.h"

#include <vector>

namespace tarv_os {

// A key for HMACs, prepared once for any number of messages.
template <class Digest>
class hmac_key {
public:
    explicit hmac_key(byte_view key);

    // The HMAC of a message, which may be given in several parts.
    template <class... Parts>
    std::array<uint8_t, Digest::size> mac(const Parts&... parts) const {
        Digest inner = inner_;
        (inner.update(parts), ...);
        Digest outer = outer_;
        outer.update(inner.finish());
        return outer.finish();
    }

private:
    // Digests that have processed the padded key. Each message continues a copy of them.
    Digest inner_;
    Digest outer_;
};

template <class Digest>
hmac_key<Digest>::hmac_key(byte_view key) {
    std::array<uint8_t, Digest::block_size> pad{};
    if (key.size() > pad.size()) {
        const auto digest = digest_of<Digest>(key);
        std::copy(digest.begin(), digest.end(), pad.begin());
    } else {
        std::copy(key.begin(), key.end(), pad.begin());
    }
    for (uint8_t& byte : pad)
        byte ^= 0x36;
    inner_.update(pad);
    for (uint8_t& byte : pad)
        byte ^= 0x36 ^ 0x5c;
    outer_.update(pad);
}

inline std::array<uint8_t, 16> hmac_md5(byte_view message, byte_view key) {
    return hmac_key<md5>(key).mac(message);
}

inline std::array<uint8_t, 20> hmac_sha1(byte_view message, byte_view key) {
    return hmac_key<sha1>(key).mac(message);
}

// Compares two secrets. Takes the same time wherever they differ, so that a sender can't guess a
// secret byte by byte.
bool same_secret(byte_view a, byte_view b);

std::vector<uint8_t> pbkdf2_hmac_sha1(std::string_view password, std::string_view salt,
                                      uint32_t iterations, size_t length);

} // namespace tarv_os

// Proof of a password by a hash over the whole message (H.235.1, HMAC-SHA1-96).
#pragma once

#include "common/lib/packet.h"
#include "common/voip/element.h"

namespace tarv_os {

using h235_hash = std::array<uint8_t, 12>;

// Credentials for signing. Without a key, messages have no token.
struct h235_credentials {
    octets key;
    ucs2_text sender;   // sendersID
    ucs2_text receiver; // generalID
};

// Writes the hash into its place in the message, which still holds zeros.
void h235_sign(std::span<uint8_t> message, size_t hash_position, byte_view key);

// The tokens of a received message.
struct h235_tokens {
    // True if one of the tokens was made with this key. A message without tokens proves only an
    // empty key.
    bool prove(const packet& message, byte_view key) const;
    // The hash made with this key, which is unique to the message; empty if there is none.
    std::string proof(const packet& message, byte_view key) const;

    int count = 0;                   // number of tokens of all kinds
    std::vector<int> hash_positions; // where each hash is in the message
    ucs2_text sender;                // sender named in the first hashed token
    uint32_t time = 0; // time of the first hashed token, in seconds by the sender's clock
};

} // namespace tarv_os

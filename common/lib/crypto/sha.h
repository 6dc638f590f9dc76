// The digests SHA-1 and SHA-2 (RFC 6234).
#pragma once

#include "common/lib/bytes.h"
#include "common/lib/crypto/openssl.h"

#include <array>

namespace tarv_os {

// Computes the digest of a message that arrives in pieces. For an intermediate digest, call
// finish() on a copy.
template <size_t digest_size, size_t message_block, class State, int (*start)(State*),
          int (*add)(State*, const void*, size_t), int (*end)(unsigned char*, State*)>
class sha_digest {
public:
    static constexpr size_t size = digest_size;
    static constexpr size_t block_size = message_block;

    sha_digest() { start(&state_); }

    void update(byte_view bytes) { add(&state_, bytes.data(), bytes.size()); }
    std::array<uint8_t, size> finish() { // also resets the digest for the next message
        std::array<uint8_t, size> digest;
        end(digest.data(), &state_);
        start(&state_);
        return digest;
    }

private:
    State state_;
};

using sha1 = sha_digest<20, 64, SHA_CTX, SHA1_Init, SHA1_Update, SHA1_Final>;
using sha224 = sha_digest<28, 64, SHA256_CTX, SHA224_Init, SHA224_Update, SHA224_Final>;
using sha256 = sha_digest<32, 64, SHA256_CTX, SHA256_Init, SHA256_Update, SHA256_Final>;
using sha384 = sha_digest<48, 128, SHA512_CTX, SHA384_Init, SHA384_Update, SHA384_Final>;
using sha512 = sha_digest<64, 128, SHA512_CTX, SHA512_Init, SHA512_Update, SHA512_Final>;

} // namespace tarv_os

// The digests MD4 (RFC 1320) and MD5 (RFC 1321).
#pragma once

#include "common/lib/bytes.h"

#include <array>

namespace tarv_os {

namespace detail {
using md_chain = std::array<uint32_t, 4>;
using md_words = std::array<uint32_t, 16>;
void md4_transform(md_chain& chain, const md_words& block);
void md5_transform(md_chain& chain, const md_words& block);
} // namespace detail

// Computes the digest of a message that arrives in pieces. For an intermediate digest, call
// finish() on a copy.
template <void (*transform)(detail::md_chain&, const detail::md_words&)>
class md_digest {
public:
    static constexpr size_t size = 16;
    static constexpr size_t block_size = 64;

    void update(byte_view bytes);
    std::array<uint8_t, size> finish(); // also resets the digest for the next message

private:
    void process_block(const uint8_t* bytes);

    detail::md_chain chain_{0x67452301, 0xefcdab89, 0x98badcfe, 0x10325476};
    uint64_t length_ = 0;
    std::array<uint8_t, block_size> rest_{}; // bytes of the last block, which isn't full yet
};

using md4 = md_digest<detail::md4_transform>;
using md5 = md_digest<detail::md5_transform>;

extern template class md_digest<detail::md4_transform>;
extern template class md_digest<detail::md5_transform>;

} // namespace tarv_os

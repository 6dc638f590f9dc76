#include "common/lib/crypto/md5.h"

#include <algorithm>
#include <bit>

namespace tarv_os {

namespace {

constexpr uint8_t md4_rotations[3][4] = {{3, 7, 11, 19}, {3, 5, 9, 13}, {3, 9, 11, 15}};
constexpr uint8_t md4_order[2][16] = {
    {0, 4, 8, 12, 1, 5, 9, 13, 2, 6, 10, 14, 3, 7, 11, 15},
    {0, 8, 4, 12, 2, 10, 6, 14, 1, 9, 5, 13, 3, 11, 7, 15},
};

constexpr uint8_t md5_rotations[4][4] = {
    {7, 12, 17, 22}, {5, 9, 14, 20}, {4, 11, 16, 23}, {6, 10, 15, 21}};

constexpr uint32_t md5_sines[64] = {
    // The constants of the steps: 2^32 times |sin(i + 1)|.
    0xd76aa478, 0xe8c7b756, 0x242070db, 0xc1bdceee, 0xf57c0faf, 0x4787c62a, 0xa8304613, 0xfd469501,
    0x698098d8, 0x8b44f7af, 0xffff5bb1, 0x895cd7be, 0x6b901122, 0xfd987193, 0xa679438e, 0x49b40821,
    0xf61e2562, 0xc040b340, 0x265e5a51, 0xe9b6c7aa, 0xd62f105d, 0x02441453, 0xd8a1e681, 0xe7d3fbc8,
    0x21e1cde6, 0xc33707d6, 0xf4d50d87, 0x455a14ed, 0xa9e3e905, 0xfcefa3f8, 0x676f02d9, 0x8d2a4c8a,
    0xfffa3942, 0x8771f681, 0x6d9d6122, 0xfde5380c, 0xa4beea44, 0x4bdecfa9, 0xf6bb4b60, 0xbebfbc70,
    0x289b7ec6, 0xeaa127fa, 0xd4ef3085, 0x04881d05, 0xd9d4d039, 0xe6db99e5, 0x1fa27cf8, 0xc4ac5665,
    0xf4292244, 0x432aff97, 0xab9423a7, 0xfc93a039, 0x655b59c3, 0x8f0ccc92, 0xffeff47d, 0x85845dd1,
    0x6fa87e4f, 0xfe2ce6e0, 0xa3014314, 0x4e0811a1, 0xf7537e82, 0xbd3af235, 0x2ad7d2bb, 0xeb86d391,
};

uint32_t choose(uint32_t x, uint32_t y, uint32_t z) {
    return (x & y) | (~x & z);
}

void store_little_endian(uint64_t value, std::span<uint8_t> to) {
    for (uint8_t& byte : to) {
        byte = static_cast<uint8_t>(value);
        value >>= 8;
    }
}

} // namespace

void detail::md4_transform(md_chain& chain, const md_words& block) {
    auto [a, b, c, d] = chain;
    auto step = [&, i = 0](uint32_t mixed, uint32_t addend) mutable {
        const int rotation = md4_rotations[i / 16][i % 4];
        const uint32_t turned = std::rotl(a + mixed + addend, rotation);
        a = d, d = c, c = b, b = turned;
        ++i;
    };
    for (int i = 0; i < 16; ++i)
        step(choose(b, c, d), block[i]);
    for (const int word : md4_order[0])
        step((b & c) | (b & d) | (c & d), block[word] + 0x5a827999);
    for (const int word : md4_order[1])
        step(b ^ c ^ d, block[word] + 0x6ed9eba1);
    chain = {chain[0] + a, chain[1] + b, chain[2] + c, chain[3] + d};
}

void detail::md5_transform(md_chain& chain, const md_words& block) {
    auto [a, b, c, d] = chain;
    auto step = [&, i = 0](uint32_t mixed, int word) mutable {
        const int rotation = md5_rotations[i / 16][i % 4];
        const uint32_t turned =
            b + std::rotl(a + mixed + block[word % 16] + md5_sines[i], rotation);
        a = d, d = c, c = b, b = turned;
        ++i;
    };
    for (int i = 0; i < 16; ++i)
        step(choose(b, c, d), i);
    for (int i = 0; i < 16; ++i)
        step(choose(d, b, c), 5 * i + 1);
    for (int i = 0; i < 16; ++i)
        step(b ^ c ^ d, 3 * i + 5);
    for (int i = 0; i < 16; ++i)
        step(c ^ (b | ~d), 7 * i);
    chain = {chain[0] + a, chain[1] + b, chain[2] + c, chain[3] + d};
}

template <void (*transform)(detail::md_chain&, const detail::md_words&)>
void md_digest<transform>::update(byte_view bytes) {
    const size_t held = length_ % block_size;
    length_ += bytes.size();
    std::span<const uint8_t> left = bytes;
    if (held) {
        const size_t n = std::min(left.size(), block_size - held);
        std::copy_n(left.begin(), n, rest_.begin() + held);
        left = left.subspan(n);
        if (held + n < block_size)
            return;
        process_block(rest_.data());
    }
    for (; left.size() >= block_size; left = left.subspan(block_size))
        process_block(left.data());
    std::copy(left.begin(), left.end(), rest_.begin());
}

template <void (*transform)(detail::md_chain&, const detail::md_words&)>
std::array<uint8_t, 16> md_digest<transform>::finish() {
    // After the message come a byte 0x80, zeros, and in the last 8 bytes of a block the length of
    // the message in bits. If they don't fit, they fill another block.
    constexpr std::array<uint8_t, block_size> padding{0x80};
    constexpr size_t before_length = block_size - 8;
    const size_t used = length_ % block_size;
    const size_t padded = used < before_length ? before_length : block_size + before_length;
    std::array<uint8_t, 8> bits;
    store_little_endian(8 * length_, bits);
    update({padding.data(), padded - used});
    update(bits);

    std::array<uint8_t, size> digest;
    for (size_t i = 0; i < chain_.size(); ++i)
        store_little_endian(chain_[i], std::span(digest).subspan(4 * i, 4));
    *this = {};
    return digest;
}

template <void (*transform)(detail::md_chain&, const detail::md_words&)>
void md_digest<transform>::process_block(const uint8_t* bytes) {
    detail::md_words words;
    for (uint32_t& word : words) {
        word = bytes[0] | bytes[1] << 8 | bytes[2] << 16 | uint32_t{bytes[3]} << 24;
        bytes += 4;
    }
    transform(chain_, words);
}

template class md_digest<detail::md4_transform>;
template class md_digest<detail::md5_transform>;

} // namespace tarv_os

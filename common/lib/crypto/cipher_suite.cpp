#include "common/lib/crypto/cipher_suite.h"

namespace tarv_os {

namespace {

struct suite_lengths {
    uint16_t suite;
    uint8_t key;
    uint8_t salt;
    uint8_t block;
    uint8_t tag;
};

constexpr suite_lengths known_suites[] = {
    {0x0a, 24, 0, 8, 20},   // TLS, triple DES with SHA-1
    {0x2f, 16, 0, 16, 20},  // TLS, AES-128 with SHA-1
    {0x35, 32, 0, 16, 20},  // TLS, AES-256 with SHA-1
    {0x21, 16, 14, 16, 4},  // SRTP, AES-128, tag of 32 bits
    {0x22, 16, 14, 16, 10}, // SRTP, AES-128, tag of 80 bits
    {0x31, 24, 14, 16, 4},  // SRTP, AES-192, tag of 32 bits
    {0x32, 24, 14, 16, 10}, // SRTP, AES-192, tag of 80 bits
    {0x41, 32, 14, 16, 4},  // SRTP, AES-256, tag of 32 bits
    {0x42, 32, 14, 16, 10}, // SRTP, AES-256, tag of 80 bits
};

suite_lengths lengths_of(uint16_t suite) {
    for (const suite_lengths& row : known_suites)
        if (row.suite == suite)
            return row;
    return {};
}

} // namespace

size_t cipher_key_length(uint16_t suite, key_part part) {
    const suite_lengths row = lengths_of(suite);
    switch (part) {
    case key_part::key:
        return row.key;
    case key_part::salt:
        return row.salt;
    case key_part::key_and_salt:
        return row.key + row.salt;
    }
    return 0;
}

size_t cipher_block_length(uint16_t suite) {
    return lengths_of(suite).block;
}

size_t cipher_tag_length(uint16_t suite) {
    return lengths_of(suite).tag;
}

} // namespace tarv_os

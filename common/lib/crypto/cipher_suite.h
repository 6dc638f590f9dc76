// Lengths of keys, blocks and tags by cipher suite; 0 for an unknown suite. TLS suites have the
// protocol's numbers, SRTP suites our own.
#pragma once

#include <cstddef>
#include <cstdint>

namespace tarv_os {

enum class key_part : uint8_t { key = 1, salt = 2, key_and_salt = 3 };

size_t cipher_key_length(uint16_t suite, key_part part); // only SRTP suites have a salt
size_t cipher_block_length(uint16_t suite);
size_t cipher_tag_length(uint16_t suite);

} // namespace tarv_os

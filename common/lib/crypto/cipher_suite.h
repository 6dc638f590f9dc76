// What the cipher suites of TLS and SRTP need, by suite number; 0 for any other suite. The numbers
// of the TLS suites are those of the protocol, those of the SRTP suites the system's own.
#pragma once

#include <cstddef>
#include <cstdint>

namespace tarv_os {

enum class key_part : uint8_t { key = 1, salt = 2, key_and_salt = 3 };

size_t cipher_key_length(uint16_t suite, key_part part); // only SRTP suites have a salt
size_t cipher_block_length(uint16_t suite);
size_t cipher_tag_length(uint16_t suite);

} // namespace tarv_os

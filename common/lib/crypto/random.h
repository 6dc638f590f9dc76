// Random bytes: from the kernel's random numbers, or from the machine.
#pragma once

#include <cstdint>
#include <span>

namespace tarv_os {

enum class zero_bytes : uint8_t { allowed, excluded };

// Scripts answer each request for a kernel random number, so their number and order matter: one for
// every four bytes, highest byte first, then one for each remaining byte, of which the lowest is
// used. A number with an unwanted zero byte is replaced by a new one.
void random_bytes(std::span<uint8_t> out, zero_bytes zeros = zero_bytes::allowed);

// Random bytes from the host machine, which scripts neither see nor answer.
void unpredictable_bytes(std::span<uint8_t> out);

} // namespace tarv_os

// Random bytes: from the kernel's random numbers, or from the machine.
#pragma once

#include <cstdint>
#include <span>

namespace tarv_os {

enum class zero_bytes : uint8_t { allowed, excluded };

// Random bytes from the kernel. Scripts answer each request for a random number, so the number and
// order of requests matter. Each random number gives four bytes, the highest first. Each remaining
// byte is the lowest byte of a further random number. A number with an unwanted zero byte is
// replaced by a new one.
void random_bytes(std::span<uint8_t> out, zero_bytes zeros = zero_bytes::allowed);

// Random bytes from the host machine, which scripts neither see nor answer.
void unpredictable_bytes(std::span<uint8_t> out);

} // namespace tarv_os

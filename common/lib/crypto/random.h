// Random bytes: from the kernel's random numbers, or from the machine.
#pragma once

#include <cstdint>
#include <span>

namespace tarv_os {

enum class zero_bytes : uint8_t { allowed, excluded };

// A number for every four bytes, its highest byte first, and one for each byte behind them, its
// lowest. Scripts answer every draw: a number with an unwanted zero byte is drawn again whole.
void random_bytes(std::span<uint8_t> out, zero_bytes zeros = zero_bytes::allowed);

// From the machine's own source: no script sees the draw or can foretell it.
void unpredictable_bytes(std::span<uint8_t> out);

} // namespace tarv_os

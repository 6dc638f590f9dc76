// Passwords as they are stored: each in a block of its own size, enciphered under a secret of the
// device that a variable holds.
#pragma once

#include "common/lib/str.h"
#include "common/os/vars.h"

#include <array>

namespace tarv_os {

void cipher_block(std::span<uint8_t> block, byte_view key); // both ways

// Filled up with zeros, of which there is at least one.
template <class Block>
Block password_block(std::string_view password) {
    Block block{};
    std::ranges::copy(up_to_zero(password).substr(0, block.size() - 1), block.begin());
    return block;
}

// Both ways. The stream starts anew for each block.
template <class Block>
Block under_key(Block block, byte_view key) {
    cipher_block(block, key);
    return block;
}

// Four of the kernel's random numbers, as they stand in memory.
std::array<uint8_t, 16> new_secret();
std::optional<std::array<uint8_t, 16>> secret_in(const std::optional<vars_record>& variable);

} // namespace tarv_os

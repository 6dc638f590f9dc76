// Passwords in stored form: blocks of fixed size, encrypted with a secret of the device, which is
// kept in a configuration variable.
#pragma once

#include "common/lib/str.h"
#include "common/os/vars.h"

#include <array>

namespace tarv_os {

void cipher_block(std::span<uint8_t> block, byte_view key); // encrypts or decrypts

// The password, padded with at least one zero byte. Longer passwords are cut off.
template <class Block>
Block password_block(std::string_view password) {
    Block block{};
    std::ranges::copy(up_to_zero(password).substr(0, block.size() - 1), block.begin());
    return block;
}

// Encrypts or decrypts a copy of the block. Each block uses the key stream from its start.
template <class Block>
Block ciphered(Block block, byte_view key) {
    cipher_block(block, key);
    return block;
}

// Four random numbers from the kernel, in native byte order.
std::array<uint8_t, 16> new_secret();
std::optional<std::array<uint8_t, 16>> secret_in(const std::optional<vars_record>& variable);

} // namespace tarv_os

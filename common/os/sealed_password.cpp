#include "common/os/sealed_password.h"

#include "common/lib/crypto/cipher.h"
#include "common/os/kernel.h"

#include <bit>

namespace tarv_os {

void cipher_block(std::span<uint8_t> block, byte_view key) {
    std::ranges::copy(rc4(block, key), block.begin());
}

std::array<uint8_t, 16> new_secret() {
    std::array<uint32_t, 4> numbers;
    std::ranges::generate(numbers, kernel::get_random);
    return std::bit_cast<std::array<uint8_t, 16>>(numbers);
}

std::optional<std::array<uint8_t, 16>> secret_in(const std::optional<vars_record>& variable) {
    if (!variable)
        return std::nullopt;
    std::array<uint8_t, 16> secret{};
    std::copy_n(variable->value.begin(), std::min(variable->value.size(), secret.size()),
                secret.begin());
    return secret;
}

} // namespace tarv_os

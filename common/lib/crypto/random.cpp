#include "common/lib/crypto/random.h"

#include "common/os/kernel.h"

#include <random>

namespace tarv_os {

static bool has_zero_byte(uint32_t number) {
    return !(number >> 24 & 0xff) || !(number >> 16 & 0xff) || !(number >> 8 & 0xff) ||
           !(number & 0xff);
}

static uint32_t draw(zero_bytes zeros) {
    uint32_t number = kernel::get_random();
    while (zeros == zero_bytes::excluded && has_zero_byte(number))
        number = kernel::get_random();
    return number;
}

void random_bytes(std::span<uint8_t> out, zero_bytes zeros) {
    const size_t whole = out.size() / 4 * 4;
    for (size_t i = 0; i < whole; i += 4) {
        const uint32_t number = draw(zeros);
        for (size_t k = 0; k < 4; ++k)
            out[i + k] = static_cast<uint8_t>(number >> (24 - 8 * k));
    }
    for (uint8_t& byte : out.subspan(whole))
        byte = static_cast<uint8_t>(draw(zeros));
}

void unpredictable_bytes(std::span<uint8_t> out) {
    std::random_device source;
    for (uint8_t& byte : out)
        byte = static_cast<uint8_t>(source());
}

} // namespace tarv_os

#include "common/lib/crypto/nfold.h"

#include "common/os/debug.h"

#include <numeric>

namespace tarv_os {

namespace {

// One byte of the text after rotating it to the right.
uint8_t rotated_byte(byte_view text, size_t index, size_t rotation) {
    const size_t bits = 8 * text.size();
    const size_t first = (8 * index + bits - rotation % bits) % bits;
    const unsigned high = text[first / 8];
    const unsigned low = text[(first / 8 + 1) % text.size()];
    return static_cast<uint8_t>((high << 8 | low) >> (8 - first % 8));
}

} // namespace

std::vector<uint8_t> nfold(byte_view text, size_t length) {
    const size_t total = std::lcm(text.size(), length);
    if (total > 8192)
        assertion_failed("n-fold");
    std::vector<uint8_t> sum(length);
    for (size_t piece = 0; piece < total; piece += length) {
        unsigned carry = 0;
        for (size_t i = length; i-- > 0; carry >>= 8) {
            const size_t repetition = (piece + i) / text.size();
            carry += sum[i] + rotated_byte(text, (piece + i) % text.size(), 13 * repetition);
            sum[i] = static_cast<uint8_t>(carry);
        }
        // Add the remaining carry from the last byte on.
        for (size_t i = length; carry && i-- > 0; carry >>= 8) {
            carry += sum[i];
            sum[i] = static_cast<uint8_t>(carry);
        }
    }
    return sum;
}

} // namespace tarv_os

#include "common/protocol/inet/core/checksum.h"

#include <cstring>

namespace tarv_os {

static uint16_t fold_carries(uint64_t sum) {
    while (sum >> 16)
        sum = (sum & 0xffff) + (sum >> 16);
    return static_cast<uint16_t>(sum);
}

static uint16_t swap_halves(uint16_t word) {
    return static_cast<uint16_t>(word << 8 | word >> 8);
}

// Sums up big-endian 16-bit words. Adding longer words in the machine's byte order gives the same
// sum in that order (RFC 1071, section 2).
static uint16_t sum_of_words(byte_view bytes) {
    uint64_t low = 0, high = 0; // sums of the half words, so that no carry is lost
    const auto add = [&](uint64_t word) {
        low += word & UINT32_MAX;
        high += word >> 32;
    };
    uint64_t word = 0;
    for (; bytes.size() >= sizeof word; bytes = bytes.subspan(sizeof word)) {
        std::memcpy(&word, bytes.data(), sizeof word);
        add(word);
    }
    word = 0;
    std::ranges::copy(bytes, reinterpret_cast<uint8_t*>(&word));
    add(word);
    const uint16_t folded = fold_carries(low + high);
    return std::endian::native == std::endian::big ? folded : swap_halves(folded);
}

uint16_t internet_checksum(byte_view bytes) {
    return static_cast<uint16_t>(~sum_of_words(bytes));
}

uint16_t internet_checksum(const packet& data, uint32_t start) {
    uint64_t sum = start;
    bool odd = false; // the next byte is the low half of a word
    packet_cursor at;
    for (std::string_view buffer; (buffer = data.next_buffer(at)).data();) {
        const uint16_t words = sum_of_words(buffer);
        sum += odd ? swap_halves(words) : words;
        odd ^= buffer.size() & 1;
    }
    return static_cast<uint16_t>(~fold_carries(sum));
}

uint16_t pseudo_header::checksum(const packet& message) const {
    const auto sum_of = [&](const ip_addr& address) {
        return sum_of_words(std::span(address.bytes).last(is_ip6 ? 16 : 4));
    };
    return internet_checksum(message, sum_of(src) + sum_of(dst) + protocol + message.length());
}

void store_checksum(packet& message, int offset, uint16_t checksum) {
    packet_cursor at;
    message.read(at, nullptr, offset);
    message.write(at, network_order(checksum).data(), sizeof checksum);
}

} // namespace tarv_os

// Bytes in memory as functions take them, and the cursors that read and write messages.
#pragma once

#include <array>
#include <concepts>
#include <cstdint>
#include <span>
#include <string_view>
#include <vector>

namespace tarv_os {

// Somebody else's bytes, to be read: an array, octets, or the characters of a text.
class byte_view : public std::span<const uint8_t> {
public:
    constexpr byte_view() = default;
    byte_view(const void* data, size_t size) : span(static_cast<const uint8_t*>(data), size) {}

    template <std::convertible_to<std::span<const uint8_t>> Bytes>
    constexpr byte_view(const Bytes& bytes) : span(bytes) {}

    template <std::convertible_to<std::string_view> Text>
    byte_view(const Text& text) : byte_view(std::string_view(text)) {}
    byte_view(std::string_view text) : byte_view(text.data(), text.size()) {}

    std::string_view characters() const { return {reinterpret_cast<const char*>(data()), size()}; }
};

// The length in whole blocks.
constexpr size_t rounded_up(size_t length, size_t block) {
    return (length + block - 1) / block * block;
}

// A text from a field that may be longer, or from a peer that closed it with a zero byte.
constexpr std::string_view up_to_zero(std::string_view text) {
    return text.substr(0, text.find('\0'));
}

// The bytes of a number as it stands in a message, in network byte order.
template <std::unsigned_integral T>
constexpr std::array<uint8_t, sizeof(T)> network_order(T number) {
    std::array<uint8_t, sizeof(T)> bytes{};
    for (size_t i = 0; i < sizeof(T); ++i)
        bytes[i] = static_cast<uint8_t>(number >> 8 * (sizeof(T) - 1 - i));
    return bytes;
}

// Reads a message from front to back. Numbers are in network byte order. What isn't there whole
// gives false, and the cursor stays.
class byte_reader {
public:
    explicit byte_reader(byte_view bytes) : left_(bytes) {}

    bool u8(uint8_t& out) { return number(out); }
    bool u16(uint16_t& out) { return number(out); }
    bool u32(uint32_t& out) { return number(out); }
    bool u64(uint64_t& out) { return number(out); }
    bool bytes(size_t n, byte_view& out) {
        if (n > left_.size())
            return false;
        out = left_.first(n);
        left_ = left_.subspan(n);
        return true;
    }
    byte_view left() const { return left_; }

private:
    template <class T>
    bool number(T& out) {
        byte_view digits;
        if (!bytes(sizeof(T), digits))
            return false;
        out = 0;
        for (const uint8_t digit : digits)
            out = static_cast<T>(uint64_t{out} << 8 | digit);
        return true;
    }

    std::span<const uint8_t> left_;
};

// Appends to a message, numbers in network byte order.
class byte_writer {
public:
    explicit byte_writer(std::vector<uint8_t>& out) : out_(out) {}

    byte_writer& u8(uint8_t value) { return bytes(network_order(value)); }
    byte_writer& u16(uint16_t value) { return bytes(network_order(value)); }
    byte_writer& u32(uint32_t value) { return bytes(network_order(value)); }
    byte_writer& u64(uint64_t value) { return bytes(network_order(value)); }
    byte_writer& bytes(byte_view value) {
        out_.insert(out_.end(), value.begin(), value.end());
        return *this;
    }

private:
    std::vector<uint8_t>& out_;
};

} // namespace tarv_os

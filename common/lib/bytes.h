// A view of bytes for function parameters, and cursors that read and write binary messages.
#pragma once

#include <algorithm>
#include <array>
#include <bit>
#include <concepts>
#include <cstdint>
#include <span>
#include <string_view>
#include <vector>

namespace tarv_os {

// A read-only view of bytes owned by another object: an array, octets, or the characters of a text.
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

// Rounds a length up to whole blocks.
constexpr size_t rounded_up(size_t length, size_t block) {
    return (length + block - 1) / block * block;
}

// The text up to its first zero byte, for padded fields and for texts that a peer terminated with
// zero.
constexpr std::string_view up_to_zero(std::string_view text) {
    return text.substr(0, text.find('\0'));
}

inline std::string_view text_in(byte_view field) { // the text in a padded field of bytes
    return up_to_zero(field.characters());
}

// The bytes of a number in network byte order, as in messages.
template <std::unsigned_integral T>
constexpr std::array<uint8_t, sizeof(T)> network_order(T number) {
    std::array<uint8_t, sizeof(T)> bytes{};
    for (size_t i = 0; i < sizeof(T); ++i)
        bytes[i] = static_cast<uint8_t>(number >> 8 * (sizeof(T) - 1 - i));
    return bytes;
}

// Reads a message from front to back. If too few bytes are left, the functions return false and the
// cursor doesn't move.
template <std::endian order>
class basic_byte_reader {
public:
    explicit basic_byte_reader(byte_view bytes) : left_(bytes) {}

    bool u8(uint8_t& out) { return number(1, out); }
    bool u16(uint16_t& out) { return number(2, out); }
    bool u24(uint32_t& out) { return number(3, out); }
    bool u32(uint32_t& out) { return number(4, out); }
    bool u48(uint64_t& out) { return number(6, out); }
    bool u64(uint64_t& out) { return number(8, out); }
    template <std::unsigned_integral T>
    bool number(size_t size, T& out) { // `size` in bytes
        byte_view digits;
        if (!bytes(size, digits))
            return false;
        out = 0;
        for (size_t i = 0; i < size; ++i)
            out = static_cast<T>(uint64_t{out} << 8 |
                                 digits[order == std::endian::big ? i : size - 1 - i]);
        return true;
    }

    bool bytes(size_t n, byte_view& out) {
        if (n > left_.size())
            return false;
        out = left_.first(n);
        left_ = left_.subspan(n);
        return true;
    }
    bool copy(std::span<uint8_t> out) { // fills `out` completely
        byte_view taken;
        if (!bytes(out.size(), taken))
            return false;
        std::copy(taken.begin(), taken.end(), out.begin());
        return true;
    }
    bool skip(size_t n) {
        byte_view skipped;
        return bytes(n, skipped);
    }
    byte_view left() const { return left_; }

private:
    std::span<const uint8_t> left_;
};

// Appends numbers and bytes to a message.
template <std::endian order>
class basic_byte_writer {
public:
    explicit basic_byte_writer(std::vector<uint8_t>& out) : out_(out) {}

    basic_byte_writer& u8(uint8_t value) { return number(1, value); }
    basic_byte_writer& u16(uint16_t value) { return number(2, value); }
    basic_byte_writer& u24(uint32_t value) { return number(3, value); }
    basic_byte_writer& u32(uint32_t value) { return number(4, value); }
    basic_byte_writer& u48(uint64_t value) { return number(6, value); }
    basic_byte_writer& u64(uint64_t value) { return number(8, value); }
    // Writes the lowest `size` bytes, at most 8.
    basic_byte_writer& number(size_t size, uint64_t value) {
        for (size_t i = 0; i < size; ++i)
            out_.push_back(
                static_cast<uint8_t>(value >> 8 * (order == std::endian::big ? size - 1 - i : i)));
        return *this;
    }

    basic_byte_writer& bytes(byte_view value) {
        out_.insert(out_.end(), value.begin(), value.end());
        return *this;
    }

private:
    std::vector<uint8_t>& out_;
};

// Readers and writers for network byte order, which most protocols use.
using byte_reader = basic_byte_reader<std::endian::big>;
using byte_writer = basic_byte_writer<std::endian::big>;

using little_endian_reader = basic_byte_reader<std::endian::little>;
using little_endian_writer = basic_byte_writer<std::endian::little>;

} // namespace tarv_os

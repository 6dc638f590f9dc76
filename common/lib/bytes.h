// Bytes in memory as functions take them.
#pragma once

#include <concepts>
#include <cstdint>
#include <span>
#include <string_view>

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
};

} // namespace tarv_os

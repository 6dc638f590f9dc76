// Values that many events hold: information elements, short texts, names.
#pragma once

#include "common/lib/format.h"
#include "common/os/memory.h"

#include <algorithm>
#include <array>
#include <concepts>
#include <cstdint>
#include <span>
#include <string>
#include <string_view>

namespace tarv_os {

// An information element of at most N octets, stored in place. Empty if the source is longer.
template <size_t N>
struct element {
    uint8_t length = 0;
    std::array<uint8_t, N> octets{};

    element() = default;
    element(std::span<const uint8_t> from) {
        if (from.size() > N)
            return;
        length = static_cast<uint8_t>(from.size());
        std::copy(from.begin(), from.end(), octets.begin());
    }
    element(std::initializer_list<uint8_t> from)
        : element(std::span<const uint8_t>(from.begin(), from.size())) {}

    std::span<const uint8_t> view() const { return {octets.data(), length}; }
    bool empty() const { return length == 0; }
    friend bool operator==(const element&, const element&) = default;
};

// Up to N octets of data, stored in place. Longer data is cut off.
template <size_t N>
struct bounded_octets : element<N> {
    bounded_octets() = default;
    bounded_octets(std::span<const uint8_t> from)
        : element<N>(from.first(std::min(from.size(), N))) {}
};

// A text of fewer than N characters, stored in place. Longer texts are cut off.
template <size_t N>
class bounded_text {
public:
    bounded_text() = default;
    bounded_text(const char* source) : bounded_text(std::string_view(source ? source : "")) {}
    bounded_text(const std::string& source) : bounded_text(std::string_view(source)) {}
    bounded_text(const text& source) : bounded_text(source.view()) {}
    bounded_text(std::string_view source) { source.copy(characters_.data(), N - 1); }

    const char* c_str() const { return characters_.data(); }
    std::string_view view() const { return c_str(); }
    operator std::string_view() const { return view(); }
    operator format_value() const { return view(); }
    bool empty() const { return !characters_[0]; }
    friend bool operator==(const bounded_text&, const bounded_text&) = default;
    friend bool operator==(const bounded_text& a,
                           const std::convertible_to<std::string_view> auto& b) {
        return a.view() == std::string_view(b);
    }

private:
    std::array<char, N> characters_{}; // filled up with zeros
};

// A UCS-2 text. Copies share its characters. An empty text is the same as none.
class ucs2_text {
public:
    ucs2_text() = default;
    ucs2_text(std::u16string_view source);
    static ucs2_text from_utf8(std::string_view source, size_t max_units = 256);

    explicit operator bool() const { return static_cast<bool>(units_); }
    std::u16string_view view() const {
        return {reinterpret_cast<const char16_t*>(units_.data()), units_.size() / 2};
    }
    operator std::u16string_view() const { return view(); }
    size_t size() const { return units_.size() / 2; }
    bool empty() const { return units_.empty(); }
    std::string utf8() const;
    friend bool operator==(const ucs2_text&, const ucs2_text&) = default;

private:
    octets units_;
};

// Convert a text to an element of at most capacity - 1 octets; none for null.
octets pstring_from_text(const char* text, size_t capacity);           // none for an empty text
octets ie_from_text(const char* text, uint8_t first, size_t capacity); // starts with `first`

} // namespace tarv_os

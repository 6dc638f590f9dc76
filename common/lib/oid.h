// Object identifiers in the compact form of their BER contents.
#pragma once

#include <array>
#include <cstddef>
#include <cstdint>
#include <span>
#include <vector>

namespace tarv_os {

// A length and up to 31 bytes: the first two arcs as 40 x first + second, each number in base 128.
struct oid {
    uint8_t length = 0;
    std::array<uint8_t, 31> contents{};

    // False, and the oid empty, when the arcs need more than 31 bytes.
    bool set(std::span<const uint32_t> arcs);
    std::vector<uint32_t> decode() const;
    // The arcs behind the prefix; none when this doesn't begin with it or ends there.
    std::vector<uint32_t> match_prefix(const oid& prefix) const;

    bool read(std::span<const uint8_t> encoded); // refuses more than 31 bytes
    std::span<const uint8_t> view() const { return {contents.data(), length}; }

    friend bool operator==(const oid& a, const oid& b);
};

template <class... Arcs>
oid oid_make(Arcs... arcs) {
    oid made;
    const std::array<uint32_t, sizeof...(arcs)> all{static_cast<uint32_t>(arcs)...};
    made.set(all);
    return made;
}

} // namespace tarv_os

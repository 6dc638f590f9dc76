// Object identifiers, stored as their BER contents.
#pragma once

#include <array>
#include <cstddef>
#include <cstdint>
#include <span>
#include <vector>

namespace tarv_os {

// The vendor's enterprise number, below 1.3.6.1.4.1.
constexpr uint32_t maker_enterprise_number = 9999;

// An object identifier, stored as a length and up to 31 bytes: the first two arcs as 40 x first +
// second, each number in base 128.
struct oid {
    uint8_t length = 0;
    std::array<uint8_t, 31> contents{};

    // If the arcs need more than 31 bytes, the oid becomes empty, and the result is false.
    bool set(std::span<const uint32_t> arcs);
    std::vector<uint32_t> decode() const;
    template <class Visit>
    void each_arc(Visit visit) const; // calls visit(arc) for each arc, without making a list
    // The arcs after the prefix. Empty if this oid doesn't start with the prefix or is equal to it.
    std::vector<uint32_t> match_prefix(const oid& prefix) const;

    bool read(std::span<const uint8_t> encoded); // refuses more than 31 bytes
    std::span<const uint8_t> view() const { return {contents.data(), length}; }

    friend bool operator==(const oid& a, const oid& b);

private:
    template <class Visit>
    static void each_number(std::span<const uint8_t> encoded, Visit visit);
};

template <class Visit>
void oid::each_number(std::span<const uint8_t> encoded, Visit visit) {
    uint64_t number = 0;
    for (const uint8_t byte : encoded) {
        number = number << 7 | (byte & 0x7f);
        if (byte & 0x80)
            continue;
        visit(number);
        number = 0;
    }
}

template <class Visit>
void oid::each_arc(Visit visit) const {
    bool first = true;
    each_number(view(), [&](uint64_t number) {
        if (first) { // encodes the first two arcs
            const auto arc = static_cast<uint32_t>(number < 80 ? number / 40 : 2);
            visit(arc);
            number -= 40 * arc;
            first = false;
        }
        visit(static_cast<uint32_t>(number));
    });
}

template <class... Arcs>
oid oid_make(Arcs... arcs) {
    oid made;
    const std::array<uint32_t, sizeof...(arcs)> all{static_cast<uint32_t>(arcs)...};
    made.set(all);
    return made;
}

} // namespace tarv_os

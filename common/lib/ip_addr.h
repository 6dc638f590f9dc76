// The address of an IP host.
#pragma once

#include <array>
#include <compare>
#include <cstdint>

namespace tarv_os {

// An IPv4 or IPv6 address, as 16 bytes in network byte order. IPv4 addresses are stored as
// IPv4-mapped IPv6 addresses.
struct ip_addr {
    std::array<uint8_t, 16> bytes{};

    static constexpr ip_addr v4(uint8_t a, uint8_t b, uint8_t c, uint8_t d) {
        return {{0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0xff, 0xff, a, b, c, d}};
    }
    // Makes an IPv4 address from four bytes in network order.
    static ip_addr v4(const uint8_t* bytes) { return v4(bytes[0], bytes[1], bytes[2], bytes[3]); }

    const uint8_t* v4_bytes() const { return &bytes[12]; }

    friend bool operator==(const ip_addr&, const ip_addr&) = default;
    friend auto operator<=>(const ip_addr&, const ip_addr&) = default;
};

bool ip_addr_is_v4_mapped(const ip_addr& address);
bool ip_addr_is_unspecified(const ip_addr& address); // true only for ::
bool ip_addr_is_ipv4_any(const ip_addr& address);    // true only for ::ffff:0.0.0.0
bool ip_addr_is_any(const ip_addr& address);         // true for :: and ::ffff:0.0.0.0
bool ip_addr_is_multicast(const ip_addr& address);
bool ip_addr_is_loopback(const ip_addr& address); // true for ::1 and 127.x.x.x
bool ip_addr_match_mask(const ip_addr& a, const ip_addr& b, const ip_addr& mask);

} // namespace tarv_os

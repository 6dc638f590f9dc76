// An address or a mask of IPv4.
#pragma once

#include "common/lib/ip_addr.h"
#include "common/lib/str.h"

namespace tarv_os {

struct ip4_addr {
    uint32_t value = 0; // the address in the host's byte order

    static constexpr ip4_addr of(std::span<const uint8_t, 4> b) {
        return {uint32_t{b[0]} << 24 | b[1] << 16 | b[2] << 8 | b[3]};
    }
    static ip4_addr of(const ip_addr& mapped) { return of(std::span(mapped.bytes).last<4>()); }
    // Returns 0 if the text isn't an address.
    static ip4_addr parse(str::view dotted) { return of(str::to_ipv4(dotted).address); }

    // The four bytes in network order, for "%A".
    std::array<uint8_t, 4> bytes() const { return network_order(value); }
    ip_addr mapped() const { return ip_addr::v4(bytes().data()); }
    std::string str() const { return lib_string("%A", bytes()); }

    constexpr explicit operator bool() const { return value != 0; }
    // 255.255.255.255: all hosts on the link.
    constexpr bool is_broadcast() const { return value == 0xffffffff; }
    constexpr bool is_multicast() const { return value >> 28 == 0xe; }
    constexpr bool is_loopback() const { return value >> 24 == 127; }

    // The mask of the address class: A, B or C.
    constexpr ip4_addr natural_mask() const {
        return {value < 0x80000000   ? 0xff000000
                : value < 0xc0000000 ? 0xffff0000
                : value < 0xe0000000 ? 0xffffff00
                                     : 0xffffffff};
    }
    // Ethernet address of a multicast group (RFC 1112, section 6.4).
    mac_addr multicast_mac() const {
        const auto b = bytes();
        return {0x01, 0x00, 0x5e, static_cast<uint8_t>(b[1] & 0x7f), b[2], b[3]};
    }

    friend constexpr ip4_addr operator&(ip4_addr a, ip4_addr b) { return {a.value & b.value}; }
    friend constexpr auto operator<=>(ip4_addr, ip4_addr) = default;
};

constexpr ip4_addr ip4_all_ones{0xffffffff};
constexpr ip4_addr ip4_localhost{0x7f000001};

} // namespace tarv_os

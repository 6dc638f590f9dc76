#include "common/lib/ip_addr.h"

#include <algorithm>

namespace tarv_os {

bool ip_addr_is_v4_mapped(const ip_addr& address) {
    static constexpr ip_addr prefix = ip_addr::v4(0, 0, 0, 0);
    return std::equal(prefix.bytes.begin(), prefix.bytes.begin() + 12, address.bytes.begin());
}

bool ip_addr_is_unspecified(const ip_addr& address) {
    return address == ip_addr{};
}

bool ip_addr_is_ipv4_any(const ip_addr& address) {
    return address == ip_addr::v4(0, 0, 0, 0);
}

bool ip_addr_is_any(const ip_addr& address) {
    return ip_addr_is_unspecified(address) || ip_addr_is_ipv4_any(address);
}

bool ip_addr_is_multicast(const ip_addr& address) {
    return address.bytes[0] == 0xff ||
           (ip_addr_is_v4_mapped(address) && (address.bytes[12] & 0xf0) == 0xe0);
}

bool ip_addr_is_loopback(const ip_addr& address) {
    static constexpr ip_addr v6_loopback{{0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 1}};
    return address == v6_loopback || (ip_addr_is_v4_mapped(address) && address.bytes[12] == 127);
}

bool ip_addr_match_mask(const ip_addr& a, const ip_addr& b, const ip_addr& mask) {
    // An IPv4 mask doesn't cover the first ten bytes, so IPv6 addresses could match, too.
    if (ip_addr_is_v4_mapped(mask) && ip_addr_is_v4_mapped(a) != ip_addr_is_v4_mapped(b))
        return false;
    for (size_t i = 0; i < mask.bytes.size(); ++i)
        if ((a.bytes[i] ^ b.bytes[i]) & mask.bytes[i])
            return false;
    return true;
}

} // namespace tarv_os

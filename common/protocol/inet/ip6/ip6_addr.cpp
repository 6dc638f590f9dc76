#include "common/protocol/inet/ip6/ip6_addr.h"

#include <algorithm>
#include <bit>

namespace tarv_os {

constexpr ip_addr solicited_node_net{{0xff, 2, 0, 0, 0, 0, 0, 0, 0, 0, 0, 1, 0xff}};
constexpr ip_addr site_local_net{{0xfe, 0xc0}};
constexpr ip_addr unique_local_net{{0xfd}};

static bool lies_in(const ip_addr& address, const ip_addr& net, int prefix_length) {
    return ip6_common_prefix(address, net) >= prefix_length;
}

int ip6_common_prefix(const ip_addr& a, const ip_addr& b) {
    for (size_t i = 0; i < a.bytes.size(); ++i)
        if (const uint8_t differing = a.bytes[i] ^ b.bytes[i])
            return static_cast<int>(8 * i) + std::countl_zero(differing);
    return 128;
}

ip_addr ip6_masked(const ip_addr& address, int prefix_length) {
    ip_addr masked = address;
    for (uint8_t& byte : masked.bytes) {
        byte &= 0xff00 >> std::clamp(prefix_length, 0, 8);
        prefix_length -= 8;
    }
    return masked;
}

bool ip6_is_link_local(const ip_addr& address) {
    return lies_in(address, ip6_link_local_net, 64);
}

int ip6_scope_of(const ip_addr& address) {
    if (ip_addr_is_unspecified(address))
        return ip6_scope::none;
    if (ip_addr_is_multicast(address))
        return address.bytes[1] & 0xf;
    if (ip6_is_link_local(address))
        return ip6_scope::link;
    const bool of_site =
        lies_in(address, site_local_net, 10) || lies_in(address, unique_local_net, 8);
    return of_site ? ip6_scope::site : ip6_scope::global;
}

const char* ip6_class_of(const ip_addr& address) {
    static constexpr struct {
        ip_addr net;
        int prefix_length;
        const char* name;
    } classes[] = {
        {{}, 128, "unspecified"},
        {ip6_loopback, 128, "loopback"},
        {ip_addr::v4(127, 0, 0, 0), 104, "loopback"},
        {solicited_node_net, 104, "mcast/solicit"},
        {{{0xff}}, 8, "mcast"},
        {ip_addr::v4(0, 0, 0, 0), 96, "ip4"},
        {ip6_link_local_net, 64, "linklocal"},
        {site_local_net, 10, "sitelocal"},
        {unique_local_net, 8, "uniquelocal"},
        {{{0x20, 0x02}}, 16, "global/6to4"},
        {{{0x20}}, 3, "global"},
    };
    for (const auto& [net, prefix_length, name] : classes)
        if (lies_in(address, net, prefix_length))
            return name;
    return "unknown";
}

// The interface id is a modified EUI-64 (RFC 4291, appendix A).
ip_addr ip6_with_interface_id(const ip_addr& prefix, const mac_addr& mac) {
    const uint8_t id[] = {
        static_cast<uint8_t>(mac[0] ^ 2), mac[1], mac[2], 0xff, 0xfe, mac[3], mac[4], mac[5]};
    ip_addr address = prefix;
    std::ranges::copy(id, address.bytes.begin() + 8);
    return address;
}

ip_addr ip6_solicited_node(const ip_addr& address) {
    ip_addr group = solicited_node_net;
    std::copy(address.bytes.begin() + 13, address.bytes.end(), group.bytes.begin() + 13);
    return group;
}

mac_addr ip6_multicast_mac(const ip_addr& group) {
    const uint8_t* end = group.v4_bytes();
    return {0x33, 0x33, end[0], end[1], end[2], end[3]};
}

void ip6_source_choice::offer(const ip_addr& candidate) {
    if (const int in_common = ip6_common_prefix(candidate, destination_);
        in_common > in_common_ || !in_common_) {
        best_ = candidate;
        in_common_ = in_common;
    }
}

} // namespace tarv_os

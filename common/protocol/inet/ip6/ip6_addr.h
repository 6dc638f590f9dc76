// Kinds, prefixes and construction of IPv6 addresses (RFC 4291).
#pragma once

#include "common/lib/ip_addr.h"
#include "common/os/kernel.h"

namespace tarv_os {

constexpr ip_addr ip6_loopback{{0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 1}};
constexpr ip_addr ip6_link_local_net{{0xfe, 0x80}};

constexpr ip_addr ip6_group(uint8_t scope, uint8_t id) {
    return {{0xff, scope, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, id}};
}
constexpr ip_addr ip6_all_nodes = ip6_group(2, 1);
constexpr ip_addr ip6_all_routers = ip6_group(2, 2);

namespace ip6_scope {
enum : int { none = 0, link = 2, site = 5, global = 14 };
}
int ip6_scope_of(const ip_addr& address);
const char* ip6_class_of(const ip_addr& address); // "linklocal", "global" and so on
bool ip6_is_link_local(const ip_addr& address);

ip_addr ip6_masked(const ip_addr& address, int prefix_length);
int ip6_common_prefix(const ip_addr& a, const ip_addr& b);
// The first 64 bits of `prefix`, followed by an interface id made from the MAC.
ip_addr ip6_with_interface_id(const ip_addr& prefix, const mac_addr& mac);
ip_addr ip6_solicited_node(const ip_addr& address);
mac_addr ip6_multicast_mac(const ip_addr& group); // Ethernet address of a multicast group

// Chooses the address with the longest prefix in common with the destination; on a tie, the first.
// An address without any common bit gives way to every later one.
class ip6_source_choice {
public:
    explicit ip6_source_choice(const ip_addr& destination) : destination_(destination) {}

    void offer(const ip_addr& candidate);
    const std::optional<ip_addr>& best() const { return best_; }

private:
    const ip_addr destination_;
    std::optional<ip_addr> best_;
    int in_common_ = 0;
};

} // namespace tarv_os

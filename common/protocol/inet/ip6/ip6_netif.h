// A network interface of the IPv6 stack.
#pragma once

#include "common/protocol/inet/core/icmp_header.h"
#include "common/protocol/inet/ip6/ip6_header.h"

#include <optional>

namespace tarv_os {

// The sender's marks on a packet, which can be combined.
namespace ip6_mark {
enum : uint8_t {
    one_interface = 1, // sends a multicast on one interface only
    traceable = 2,
    discovery = 4, // the packet must not trigger neighbour discovery
    of_icmp = one_interface | traceable,
    of_discovery = of_icmp | discovery,
};
}

constexpr int ip6_smallest_mtu = 1280; // every link supports it (RFC 8200, section 5)
constexpr int ip6_ethernet_mtu = 1500; // largest in advertisements (RFC 2464, section 2)

// The parameters of hosts and routers on a link (RFC 4861, sections 6.2.1, 6.3.2 and 10).
struct ip6_link_parameters {
    uint32_t is_router = 0;
    uint32_t ignore_checksum = 0;
    uint32_t hop_limit = 64;
    uint32_t reachable_time_ms = 30000;
    uint32_t retrans_time_ms = 1000;
    uint32_t link_mtu = ip6_smallest_mtu;
    uint32_t dad_xmits = 1;
    uint32_t mcast_solicit_xmits = 3;
    uint32_t ucast_solicit_xmits = 3;
    uint32_t rtr_fast_solicit_interval_ms = 2000;
    uint32_t rtr_slow_solicit_interval_ms = 60000;
    uint32_t rtr_max_fast_solicits = 10;
    uint32_t rtr_advertisment_interval_ms = 200000;
    uint32_t router_lifetime_sec = 9000;
    uint32_t delay_first_probe_sec = 5;
    uint32_t stale_entry_ttl_sec = 600;
    uint32_t valid_lifetime_sec = 7200;
    uint32_t preferred_lifetime_sec = 3600;
    uint32_t mcast_as_eth_bcast = 0;
    uint32_t proxy_nd = 0;
};

enum class ip6_netif_type : uint8_t { loopback, ethernet, tunnel };

// Each interface has five address slots: a link-local address, a configured one, one made from a
// configured prefix, and two made from advertised prefixes.
constexpr int ip6_address_slots = 5;

class ip6_netif {
public:
    ip6_netif() = default;
    ip6_netif(const ip6_netif&) = delete;
    virtual ~ip6_netif() = default;

    virtual bool is_up() const = 0;
    virtual const char* if_name() const = 0;
    virtual ip6_netif_type type() const = 0;
    virtual std::optional<ip_addr> select_source(const ip_addr& dst) const = 0;
    // The source address towards `dst`, as if all tentative addresses had already proved to be
    // unique.
    virtual std::optional<ip_addr> source_after_dad(const ip_addr& dst) const {
        return select_source(dst);
    }
    virtual ip_addr address(int slot) const = 0; // unspecified if the slot is empty

    // Sends a whole packet. Returns false if the interface doesn't accept it.
    virtual bool output(const ip_addr& src, const ip_addr& next_hop, packet whole,
                        uint8_t marks) = 0;

    virtual void icmp_in(const ip6_header& header, packet message) = 0;
    // Answers a neighbour solicitation for an address on another link. Returns false for other
    // messages.
    virtual bool answer_as_proxy(const ip6_header&, const packet& /*message*/) { return false; }
    // Sends an error to the sender of the packet.
    virtual void send_error(const icmp_header& error, const ip6_header& about, packet data) = 0;
    virtual void send_redirect(const ip_addr& /*gateway*/, const ip6_header&, packet) {}

    virtual std::string xml_state() const { return {}; }

    int mtu() const { // at most the longest possible packet
        return static_cast<int>(std::min(parameters.link_mtu, 0xffffu + ip6_header::size));
    }

    int index = 0; // the stack assigns it
    ip6_link_parameters parameters;
    struct {
        uint32_t received = 0;
        uint32_t errors = 0;
        uint32_t forwarded = 0;
    } counters;
};

} // namespace tarv_os

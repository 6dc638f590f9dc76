// The messages of ICMPv6 (RFC 4443) and of neighbour discovery (RFC 4861, section 4).
#pragma once

#include "common/os/kernel.h"
#include "common/protocol/inet/ip6/ip6_api.h"

namespace tarv_os {

namespace icmp6_type {
enum : uint8_t {
    unreachable = 1,
    too_big = 2,
    time_exceeded = 3,
    parameter_problem = 4,
    echo = 128,
    echo_reply = 129,
    listener_query = 130,
    listener_done = 132,
    router_solicitation = 133,
    router_advertisement = 134,
    neighbour_solicitation = 135,
    neighbour_advertisement = 136,
    redirect = 137,
};
}

constexpr uint8_t icmp6_hop_limit = 255; // proves that no router has forwarded the message

bool has_icmp6_checksum(const ip6_header& header, const packet& message);
// Sends `body` after an ICMPv6 header with a checksum.
bool send_icmp6(ip6_api& stack, ip_envelope envelope, const icmp_header& header, packet body,
                uint8_t marks);

constexpr uint32_t nd_forever = 0xffffffff;

struct nd_lifetimes { // lifetimes of a prefix in seconds
    uint32_t preferred = nd_forever;
    uint32_t valid = nd_forever;
};

struct nd_prefix {
    ip_addr prefix;
    uint8_t length = 0;
    bool on_link = false;
    bool autonomous = false; // hosts may form addresses from the prefix
    nd_lifetimes lifetimes;

    std::string str() const;
};

// A message of any of the five discovery types. It uses only the members of its type.
struct nd_message {
    uint8_t type = 0;

    // Members of a router advertisement.
    uint8_t hop_limit = 0;
    bool managed = false;
    bool other_configuration = false;
    uint16_t router_lifetime = 0;
    uint32_t reachable_ms = 0;
    uint32_t retrans_ms = 0;

    // Members of a neighbour advertisement.
    bool from_router = false;
    bool solicited = false;
    bool overrides = false;

    ip_addr target;
    ip_addr destination; // the destination for which a redirect names a new next hop

    // Options of all message types.
    std::optional<mac_addr> source_mac;
    std::optional<mac_addr> target_mac;
    std::optional<uint32_t> mtu;
    std::vector<nd_prefix> prefixes;
    std::string redirected; // beginning of the redirected packet

    // Reads the fields after the first eight bytes. False if the message is too short for its type.
    bool read_fixed(const icmp_header& header, byte_reader& in);
    int read_options(byte_reader in); // returns 0, or the failure number for traces

    icmp_header header() const;
    packet body() const;
    std::string str() const;
};

} // namespace tarv_os

// Servers that are known by name, and their addresses.
#pragma once

#include "common/protocol/inet/dns_event.h"
#include "common/protocol/sip/transport/sip_protocol.h"

#include <deque>

namespace tarv_os {

// The destination described by a URI.
struct sip_target_uri {
    std::string host;
    ip_addr addr;      // from "maddr" or the host; unspecified if that is a name
    uint16_t port = 0; // 0 if the URI has no port
    std::optional<sip_protocol> protocol;

    bool is_null_address() const { return host == "0.0.0.0"; }
    bool has_host() const { return !host.empty() && !is_null_address(); }
};
sip_target_uri sip_parse_target_uri(str::view uri);

// A server listed in a DNS answer.
struct sip_srv_target {
    std::string name;
    ip_addr addr; // unspecified if the answer doesn't contain it
    uint16_t port = 0;
    uint16_t priority = 0; // the lowest value is tried first
};

struct sip_srv_targets {
    std::vector<sip_srv_target> targets; // at most ten targets
    uint32_t ttl = 0;
};

// One of the servers configured for an interface.
class sip_host {
public:
    void set_text(str::view configured); // "name" or "name:port"; the name will be looked up
    // Inserts an address by its priority. Ignores unspecified addresses, and more than ten.
    void add_addr(const sip_socket_addr& addr, uint16_t priority = 0);
    void set_results(std::span<const sip_srv_target> found, uint16_t default_port, uint32_t ttl);
    void set_failed(const sip_socket_addr& addr, bool failed);

    // ---- Lookups

    bool has_dns_name() const; // true if the name isn't an IP address
    bool lookup_due() const;   // asks for the uptime only if needed
    bool lookup_under_way() const { return refresh_ == refresh::under_way; }
    void begin_lookup(); // the old addresses remain valid until the answer arrives
    void forget_outdated();
    // Looks up the name this many seconds after a failure; 0 means immediately.
    void retry_lookup(uint32_t seconds);

    // ---- Known addresses

    std::span<const sip_socket_addr> addrs() const { return addrs_; }
    size_t addr_count() const { return addrs_.size(); }
    sip_socket_addr get_addr(size_t index = 0) const; // unspecified if the host has fewer addresses
    // None if the address is unknown.
    std::optional<uint16_t> priority_of(const sip_socket_addr& addr) const;
    bool is_failed(size_t index) const { return failed_mask >> index & 1; }

    std::string name;
    uint16_t fixed_port = 0;  // port for all addresses; 0 if none is configured
    uint32_t failed_mask = 0; // bit n: address n has failed
    bool lookup_failed = false;

private:
    enum class refresh : uint8_t { never, due, under_way, at_deadline };

    std::vector<sip_socket_addr> addrs_;
    std::vector<uint16_t> priorities_; // the n-th priority belongs to the n-th address
    bool outdated_ = false;            // true if the addresses are from an earlier lookup
    refresh refresh_ = refresh::never;
    uint32_t deadline_ = 0; // uptime in seconds at which the next lookup is due
};

// The results of the last lookups, at most forty for the whole process. Host names are compared
// without regard to case.
class sip_host_cache {
public:
    struct entry {
        std::string name;
        std::string target; // target of an SRV record; empty if the entry has an address
        ip_addr addr;
        uint16_t port = 0;
        uint32_t ends = forever; // uptime in seconds at which the entry expires
    };
    // Entries for the hosts of interfaces never expire, because interfaces repeat their lookups
    // anyway.
    static constexpr uint32_t forever = UINT32_MAX;

    static sip_host_cache& instance();

    void add(str::view name, const ip_addr& addr, uint16_t port, uint32_t ends = forever);
    void add_srv(str::view name, str::view target, uint16_t port);
    // Removes addresses that this host, or one of its SRV targets, no longer has according to a new
    // answer.
    void remove_outdated(str::view name, std::span<const sip_srv_target> now);
    // These functions return null if there is no entry. A result is valid until the next entry is
    // added.
    const entry* find_addr(str::view name) const;
    const entry* find_target(str::view name) const;
    // True if the host has, or recently had, this address.
    bool has(str::view name, const ip_addr& addr) const;
    const std::deque<entry>& entries() const { return entries_; } // all entries, oldest first

private:
    void put(entry added);

    std::deque<entry> entries_;
};

// Returns the targets in the order in which they must be tried (RFC 2782). Of several equal
// targets, one that is in use comes first. The cache keeps their addresses until the uptime `ends`.
sip_srv_targets sip_srv_order(const dns_event_query_result& answer, str::view name,
                              std::span<const sip_socket_addr> in_use = {},
                              uint32_t ends = sip_host_cache::forever);

} // namespace tarv_os

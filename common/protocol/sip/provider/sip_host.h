// Servers known by name, and their addresses from DNS.
#pragma once

#include "common/protocol/inet/dns_event.h"
#include "common/protocol/sip/transport/sip_protocol.h"

#include <deque>

namespace tarv_os {

// The destination of a URI.
struct sip_target_uri {
    std::string host;
    ip_addr addr;      // of its "maddr" or its host; unspecified for a name
    uint16_t port = 0; // 0 if there is none
    std::optional<sip_protocol> protocol;

    bool is_null_address() const { return host == "0.0.0.0"; }
    bool has_host() const { return !host.empty() && !is_null_address(); }
};
sip_target_uri sip_parse_target_uri(str::view uri);

// A server in a DNS answer.
struct sip_srv_target {
    std::string name;
    ip_addr addr; // unspecified when the answer held none
    uint16_t port = 0;
    uint16_t priority = 0; // the lowest is tried first
};

struct sip_srv_targets {
    std::vector<sip_srv_target> targets; // at most ten
    uint32_t ttl = 0;
};

// One configured server of an interface.
class sip_host {
public:
    void set_text(str::view configured); // "name" or "name:port"; makes a lookup due at once
    // Inserts it in the order of priorities. Ignores an unspecified address, and more than ten.
    void add_addr(const sip_socket_addr& addr, uint16_t priority = 0);
    void set_results(std::span<const sip_srv_target> found, uint16_t default_port, uint32_t ttl);
    void set_failed(const sip_socket_addr& addr, bool failed);

    // ---- Lookups

    bool has_dns_name() const; // it has a name that isn't an IP address
    bool lookup_due() const;   // queries the uptime only if necessary
    bool lookup_under_way() const { return refresh_ == refresh::under_way; }
    void begin_lookup(); // known addresses remain valid until there is an answer
    void forget_outdated();
    void retry_lookup(uint32_t seconds); // after a failure; 0: due at once

    // ---- Known addresses

    std::span<const sip_socket_addr> addrs() const { return addrs_; }
    size_t addr_count() const { return addrs_.size(); }
    sip_socket_addr get_addr(size_t index = 0) const; // unspecified after the last one
    std::optional<uint16_t> priority_of(const sip_socket_addr& addr) const; // none: unknown address
    bool is_failed(size_t index) const { return failed_mask >> index & 1; }

    std::string name;
    uint16_t fixed_port = 0;  // as configured, for all its addresses
    uint32_t failed_mask = 0; // a bit for each address
    bool lookup_failed = false;

private:
    enum class refresh : uint8_t { never, due, under_way, at_deadline };

    std::vector<sip_socket_addr> addrs_;
    std::vector<uint16_t> priorities_; // of these addresses
    bool outdated_ = false;            // the addresses are from an earlier lookup
    refresh refresh_ = refresh::never;
    uint32_t deadline_ = 0; // an uptime
};

// The last forty answers, for the whole process. Names are compared ignoring case.
class sip_host_cache {
public:
    struct entry {
        std::string name;
        std::string target; // of an SRV record; empty in an entry for an address
        ip_addr addr;
        uint16_t port = 0;
        uint32_t ends = forever; // an uptime
    };
    static constexpr uint32_t forever = UINT32_MAX; // for interfaces, which repeat their lookups

    static sip_host_cache& instance();

    void add(str::view name, const ip_addr& addr, uint16_t port, uint32_t ends = forever);
    void add_srv(str::view name, str::view target, uint16_t port);
    // Removes addresses of this name, and of its servers, that the new answer doesn't have.
    void remove_outdated(str::view name, std::span<const sip_srv_target> now);
    // Null if there is none. Valid until the next entry is added.
    const entry* find_addr(str::view name) const;
    const entry* find_target(str::view name) const;
    bool has(str::view name, const ip_addr& addr) const;          // among others, or until recently
    const std::deque<entry>& entries() const { return entries_; } // the oldest first

private:
    void put(entry added);

    std::deque<entry> entries_;
};

// Returns the servers in the order in which they must be tried (RFC 2782). Among equal ones, those
// in use come first. Their addresses are stored in the cache until the uptime `ends`.
sip_srv_targets sip_srv_order(const dns_event_query_result& answer, str::view name,
                              std::span<const sip_socket_addr> in_use = {},
                              uint32_t ends = sip_host_cache::forever);

} // namespace tarv_os

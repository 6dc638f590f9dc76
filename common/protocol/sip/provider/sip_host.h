// The servers that SIP knows by name, and the addresses that DNS gave for them.
#pragma once

#include "common/protocol/inet/dns_event.h"
#include "common/protocol/sip/transport/sip_protocol.h"

#include <deque>

namespace tarv_os {

// Where a URI leads.
struct sip_target_uri {
    std::string host;
    ip_addr addr;      // of its "maddr" or its host; unspecified for a name
    uint16_t port = 0; // 0 for none
    std::optional<sip_protocol> protocol;

    bool leads_nowhere() const { return host == "0.0.0.0"; }
    bool has_host() const { return !host.empty() && !leads_nowhere(); }
};
sip_target_uri sip_parse_target_uri(str::view uri);

// A server in a DNS answer.
struct sip_srv_target {
    std::string name;
    ip_addr addr; // unspecified when the answer held none
    uint16_t port = 0;
    uint16_t priority = 0; // the lowest goes first
};

struct sip_srv_targets {
    std::vector<sip_srv_target> targets; // at most ten
    uint32_t ttl = 0;
};

// One configured server of an interface.
class sip_host {
public:
    void set_text(str::view configured); // "name" or "name:port"; due for a lookup at once
    // In the order of priorities, unless it is unspecified or there are ten.
    void add_addr(const sip_socket_addr& addr, uint16_t priority = 0);
    void set_results(std::span<const sip_srv_target> found, uint16_t default_port, uint32_t ttl);
    void set_failed(const sip_socket_addr& addr, bool failed);

    // ---- Lookups

    bool has_dns_name() const; // neither none nor an address
    bool lookup_due() const;   // asks for the uptime when that decides
    bool lookup_under_way() const { return refresh_ == refresh::under_way; }
    void begin_lookup(); // what is known counts until there is an answer
    void forget_outdated();
    void retry_lookup(uint32_t seconds); // it has failed; 0: due at once

    // ---- What is known

    std::span<const sip_socket_addr> addrs() const { return addrs_; }
    size_t addr_count() const { return addrs_.size(); }
    sip_socket_addr get_addr(size_t index = 0) const; // unspecified behind the last
    std::optional<uint16_t> priority_of(const sip_socket_addr& addr) const; // none: not known
    bool is_failed(size_t index) const { return failed_mask >> index & 1; }

    std::string name;
    uint16_t fixed_port = 0;  // as configured: that of all its addresses
    uint32_t failed_mask = 0; // a bit for each address
    bool lookup_failed = false;

private:
    enum class refresh : uint8_t { never, due, under_way, at_deadline };

    std::vector<sip_socket_addr> addrs_;
    std::vector<uint16_t> priorities_; // of these
    bool outdated_ = false;            // they are those of an earlier lookup
    refresh refresh_ = refresh::never;
    uint32_t deadline_ = 0; // an uptime
};

// The last forty answers, for the whole process. Names are alike in both cases.
class sip_host_cache {
public:
    struct entry {
        std::string name;
        std::string target; // of an SRV record; empty in an entry for an address
        ip_addr addr;
        uint16_t port = 0;
        uint32_t ends = forever; // an uptime
    };
    static constexpr uint32_t forever = UINT32_MAX; // for interfaces, which ask again and again

    static sip_host_cache& instance();

    void add(str::view name, const ip_addr& addr, uint16_t port, uint32_t ends = forever);
    void add_srv(str::view name, str::view target, uint16_t port);
    // The addresses that a name, or a server behind it, had before this answer.
    void forget_former(str::view name, std::span<const sip_srv_target> now);
    // Null for none; valid until the next entry is added.
    const entry* find_addr(str::view name) const;
    const entry* find_target(str::view name) const;
    bool has(str::view name, const ip_addr& addr) const;          // among others, or lately
    const std::deque<entry>& entries() const { return entries_; } // the oldest first

private:
    void put(entry added);

    std::deque<entry> entries_;
};

// In the order in which they are to be tried (RFC 2782); among equals those in use go first. Their
// addresses enter the cache, until that uptime.
sip_srv_targets sip_srv_order(const dns_event_query_result& answer, str::view name,
                              std::span<const sip_socket_addr> in_use = {},
                              uint32_t ends = sip_host_cache::forever);

} // namespace tarv_os

// Remote addresses that have misbehaved, kept for a while to turn them away without further work.
#pragma once

#include "common/lib/ip_addr.h"

#include <list>
#include <map>

namespace tarv_os {

// A list of remote addresses. All times are seconds of uptime.
class ip_blacklist {
public:
    explicit ip_blacklist(uint32_t lifetime) : lifetime_(lifetime) {}
    ip_blacklist(const ip_blacklist&) = delete;
    ip_blacklist& operator=(const ip_blacklist&) = delete;

    void add(const ip_addr& address, uint32_t now); // adds an address, or renews its entry
    void expire(uint32_t now);
    // True if the address is listed. Call expire() first, which removes old entries.
    bool find(const ip_addr& address) const { return index_.contains(address); }

private:
    struct entry {
        ip_addr address;
        uint32_t added = 0;
    };

    const uint32_t lifetime_;
    std::list<entry> entries_; // the oldest entry first
    std::map<ip_addr, std::list<entry>::iterator> index_;
};

} // namespace tarv_os

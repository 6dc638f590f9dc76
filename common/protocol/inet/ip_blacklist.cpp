#include "common/protocol/inet/ip_blacklist.h"

namespace tarv_os {

void ip_blacklist::add(const ip_addr& address, uint32_t now) {
    const auto [listed, is_new] = index_.try_emplace(address);
    if (!is_new)
        entries_.erase(listed->second);
    listed->second = entries_.insert(entries_.end(), {address, now});
}

// Removes old entries. An entry that seems to have been added after `now` comes from before a
// restart of the uptime, and expires, too.
void ip_blacklist::expire(uint32_t now) {
    while (!entries_.empty() && now - entries_.front().added >= lifetime_) {
        index_.erase(entries_.front().address);
        entries_.pop_front();
    }
}

} // namespace tarv_os

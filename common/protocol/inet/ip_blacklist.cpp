#include "common/protocol/inet/ip_blacklist.h"

namespace tarv_os {

void ip_blacklist::add(const ip_addr& address, uint32_t now) {
    const auto [listed, is_new] = index_.try_emplace(address);
    if (!is_new)
        entries_.erase(listed->second);
    auto behind = entries_.end();
    while (behind != entries_.begin() && std::prev(behind)->added > now)
        --behind;
    listed->second = entries_.insert(behind, {address, now});
}

// No difference of times: the uptime that a script gives may go back.
void ip_blacklist::expire(uint32_t now) {
    while (!entries_.empty() && now >= uint64_t{entries_.front().added} + lifetime_) {
        index_.erase(entries_.front().address);
        entries_.pop_front();
    }
}

} // namespace tarv_os

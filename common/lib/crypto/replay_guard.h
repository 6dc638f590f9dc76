// Remembers which host was the first to send a proof of identity: a signature, or the answer to a
// challenge. An eavesdropper could send the same valid proof again. So a proof counts only from the
// host that sent it first, and actions that may happen only once need a new one.
#pragma once

#include "common/lib/ip_addr.h"

#include <deque>
#include <string>
#include <unordered_map>

namespace tarv_os {

// Record only verified proofs. Otherwise somebody without a password could fill the memory.
class replay_guard {
public:
    enum class shown : uint8_t { first, again, elsewhere };

    replay_guard() = default;
    replay_guard(const replay_guard&) = delete;

    bool is_of_another(const std::string& proof, const ip_addr& source) const {
        const auto known = owners_.find(proof);
        return known != owners_.end() && known->second != source;
    }
    shown record(const std::string& proof, const ip_addr& source) {
        const auto [known, is_new] = owners_.try_emplace(proof, source);
        if (!is_new)
            return known->second == source ? shown::again : shown::elsewhere;
        order_.push_back(&known->first);
        if (order_.size() > capacity) {
            owners_.erase(owners_.find(*order_.front()));
            order_.pop_front();
        }
        return shown::first;
    }

    // True if the next proof would replace the oldest one, which could then be replayed. Before
    // that happens, the object that issues challenges must issue a new one, and call clear().
    bool is_full() const { return order_.size() >= capacity; }
    void clear() {
        order_.clear();
        owners_.clear();
    }

private:
    static constexpr size_t capacity = 10000;

    std::unordered_map<std::string, ip_addr> owners_;
    std::deque<const std::string*> order_; // the proofs in the order in which they were noted
};

} // namespace tarv_os

// Who was the first to show which proof of identity: a signature, or the answer to a challenge.
// Whoever overhears one can show it too, and it is still right. So it counts only from the host
// that it has come from first, and what may happen only once asks whether it is new.
#pragma once

#include "common/lib/ip_addr.h"

#include <deque>
#include <string>
#include <unordered_map>

namespace tarv_os {

// Only who has the password can fill it: note what was right, and nothing else.
class proof_memory {
public:
    enum class shown : uint8_t { first, again, elsewhere };

    proof_memory() = default;
    proof_memory(const proof_memory&) = delete;

    bool is_of_another(const std::string& proof, const ip_addr& source) const {
        const auto known = owners_.find(proof);
        return known != owners_.end() && known->second != source;
    }
    shown note(const std::string& proof, const ip_addr& source) {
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

    // The next one pushes out the oldest. Who has given the challenge gives a new one before that,
    // and forgets all answers to the former.
    bool is_full() const { return order_.size() >= capacity; }
    void clear() {
        order_.clear();
        owners_.clear();
    }

private:
    static constexpr size_t capacity = 10000;

    std::unordered_map<std::string, ip_addr> owners_;
    std::deque<const std::string*> order_; // the oldest first
};

} // namespace tarv_os

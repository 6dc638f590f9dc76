// Who has shown which signature. One that was overheard is right again, also from elsewhere.
#pragma once

#include "common/lib/ip_addr.h"

#include <deque>
#include <string>
#include <unordered_map>

namespace tarv_os {

class proof_memory {
public:
    bool is_of_another(const std::string& proof, const ip_addr& source) const {
        const auto known = owners_.find(proof);
        return known != owners_.end() && known->second != source;
    }
    void note(const std::string& proof, const ip_addr& source) { // one that was right
        constexpr size_t capacity = 10000;
        if (!owners_.try_emplace(proof, source).second)
            return;
        order_.push_back(proof);
        if (order_.size() <= capacity)
            return;
        owners_.erase(order_.front());
        order_.pop_front();
    }

private:
    std::unordered_map<std::string, ip_addr> owners_;
    std::deque<std::string> order_; // the oldest first
};

} // namespace tarv_os

// Numbers for the calls of a trunk, by which the keys of phones distinguish them.
#pragma once

#include <cstdint>
#include <set>

namespace tarv_os {

class line_indexes {
public:
    static constexpr int32_t any = -1;

    int32_t take(int32_t wanted) { // returns `wanted` if it is free, else the lowest free index
        if (wanted >= 0 && (wanted < end_ ? free_.erase(wanted) : ahead_.insert(wanted).second))
            return wanted;
        if (!free_.empty())
            return free_.extract(free_.begin()).value();
        while (ahead_.erase(end_))
            ++end_;
        return end_++;
    }

    void give_back(int32_t index) {
        if (index < end_)
            free_.insert(index);
        else
            ahead_.erase(index);
    }

private:
    int32_t end_ = 0;
    std::set<int32_t> free_;  // free indexes below end_
    std::set<int32_t> ahead_; // taken indexes from end_ on
};

} // namespace tarv_os

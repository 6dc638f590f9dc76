// The ports from which a layer picks the next free one.
#pragma once

#include <cstdint>

namespace tarv_os {

class port_range {
public:
    port_range() = default; // an empty range
    port_range(uint32_t low, uint32_t high) : low_(low), high_(high), last_(low) {}

    uint32_t low() const { return low_; }
    uint32_t high() const { return high_; }
    bool empty() const { return high_ == 0; }
    bool contains(uint32_t port) const { return !empty() && port >= low_ && port <= high_; }

    // Looks only at every `step`th port. Returns 0 if none of these is free.
    template <class IsFree>
    uint16_t next_free(IsFree is_free, uint32_t step = 1) {
        for (uint32_t left = (high_ - low_) / step + 1; left; --left) {
            last_ = last_ + step > high_ ? low_ : last_ + step;
            if (is_free(static_cast<uint16_t>(last_)))
                return static_cast<uint16_t>(last_);
        }
        return 0;
    }

private:
    uint32_t low_ = 0;
    uint32_t high_ = 0;
    uint32_t last_ = 0;
};

} // namespace tarv_os

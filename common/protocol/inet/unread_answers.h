// Detects a peer that doesn't read the answers to its requests.
#pragma once

#include <cstddef>

namespace tarv_os {

// A TCP socket accepts any number of messages, and reports when it has room again. A peer that
// sends requests without reading the answers would exhaust the memory.
class unread_answers {
public:
    void sent(size_t length = 0) {
        ++since_room_;
        bytes_ += length;
    }
    void has_room() {
        since_room_ = 0;
        bytes_ = 0;
        reports_room_ = true;
    }
    size_t bytes() const { return reports_room_ ? bytes_ : 0; }
    // `patience` is higher for a proxy in front of many phones than for an unknown peer.
    bool are_too_many(int patience = 1) const {
        return reports_room_ &&
               (since_room_ > 1000 * patience || bytes_ > size_t{1'000'000} * patience);
    }

private:
    int since_room_ = 0;
    size_t bytes_ = 0;
    bool reports_room_ = false;
};

} // namespace tarv_os

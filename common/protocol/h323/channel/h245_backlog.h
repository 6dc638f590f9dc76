// H.245 messages that wait for their session.
#pragma once

#include "common/lib/packet.h"

#include <vector>

namespace tarv_os {

// There is little to say before a session is up, which may never be. A peer who goes on all the
// same loses what is too much.
class h245_backlog {
public:
    void add(packet message) {
        constexpr size_t limit = 65536, cost_of_any = 64;
        octets_ += message.length() + cost_of_any;
        if (octets_ <= limit)
            messages_.push_back(std::move(message));
    }
    std::vector<packet> take() {
        octets_ = 0;
        return std::exchange(messages_, {});
    }

private:
    std::vector<packet> messages_;
    size_t octets_ = 0;
};

} // namespace tarv_os

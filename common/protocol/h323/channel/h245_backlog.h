// H.245 messages that wait for their session.
#pragma once

#include "common/lib/packet.h"

#include <vector>

namespace tarv_os {

// Few messages normally arrive before the session is up. If a peer sends more than the limit, the
// excess is dropped.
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

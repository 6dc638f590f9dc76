// When a master is up, notifies the air side of this for each handset of that master, one after the
// other.
#pragma once

#include "common/os/callback_timer.h"

#include <string>

namespace tarv_os {

struct radio_parts;

class handset_announcer {
public:
    handset_announcer(serial& owner, radio_parts& parts, context_t registration);

    void start(); // begins with the first handset
    void stop() { pause_.stop(); }

private:
    void announce_next();

    radio_parts& parts_;
    const context_t registration_;
    callback_timer pause_;
    std::string last_; // IPEI of the last handset
};

} // namespace tarv_os

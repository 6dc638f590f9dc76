// Tells the air side that the master of its handsets is up, one handset after the other.
#pragma once

#include "common/os/part_timer.h"

#include <string>

namespace tarv_os {

struct radio_parts;

class handset_announcer {
public:
    handset_announcer(serial& owner, radio_parts& parts, context_t registration);

    void start(); // from the first one
    void stop() { pause_.stop(); }

private:
    void announce_next();

    radio_parts& parts_;
    const context_t registration_;
    part_timer pause_;
    std::string last_; // the IPEI
};

} // namespace tarv_os

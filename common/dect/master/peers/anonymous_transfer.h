// Sends the anonymous handsets to another master, at most ten per message. Those added or removed
// in the meantime are sent separately.
#pragma once

#include "common/dect/dectusers_if.h"

namespace tarv_os {

class anonymous_transfer {
public:
    bool begun() const { return !cursor_.empty(); }
    bool complete() const { return complete_; }
    // The next handsets, possibly none. They are the last ones if complete() is true afterwards.
    users_handsets next(dectusers_if& users);

private:
    std::string cursor_; // IPEI of the last handset sent
    bool complete_ = false;
};

} // namespace tarv_os

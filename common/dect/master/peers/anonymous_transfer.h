// The anonymous handsets on their way to another master, at most ten in a message. Those that come
// or go meanwhile are told apart.
#pragma once

#include "common/dect/dectusers_if.h"

namespace tarv_os {

class anonymous_transfer {
public:
    bool begun() const { return !cursor_.empty(); }
    bool complete() const { return complete_; }
    // The next ones, perhaps none, and the last when it is complete then.
    users_handsets next(dectusers_if& users);

private:
    std::string cursor_; // the IPEI of the last one
    bool complete_ = false;
};

} // namespace tarv_os

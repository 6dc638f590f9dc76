// State of the directory replication that provides this master's users.
#pragma once

#include "common/os/vars.h"

namespace tarv_os {

class directory_state {
public:
    void watch(serial& self); // reads the state, and follows its changes
    void changed(const vars_notify& notice) { read(notice.record); }

    const text& status() const { return status_; } // "Up"; none: no state was reported yet
    bool usable() const { return usable_; } // true if the replication is up or not configured
    bool up() const { return status_ == "Up"; }

private:
    void read(const std::optional<vars_record>& record);

    text status_;
    bool usable_ = false;
};

} // namespace tarv_os

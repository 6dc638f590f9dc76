// State of the directory replication that provides this master's users.
#pragma once

#include "common/os/vars.h"

namespace tarv_os {

class directory_state {
public:
    void watch(serial& self); // also reads the state once
    void changed(const vars_notify& notice) { read(notice.record); }

    const text& status() const { return status_; } // "Up"; none: never reported
    bool usable() const { return usable_; }        // the replication is up, or there is none
    bool up() const { return status_ == "Up"; }

private:
    void read(const std::optional<vars_record>& record);

    text status_;
    bool usable_ = false;
};

} // namespace tarv_os

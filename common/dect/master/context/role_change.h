// Makes a standby or a mirror take over from the active master, and step back again. It affects all
// parts of the master.
#pragma once

#include "common/dect/master/context/master_role.h"

namespace tarv_os {

struct master_context;

class role_change {
public:
    role_change(master_context& master, master_role& role) : master_(master), role_(role) {}

    // These functions do nothing if the master is already in the requested state, or if it is
    // neither a standby nor a mirror.
    void become_active();
    void become_inactive();
    // The active master has been configured as a mirror. This master stays active until it
    // restarts.
    void stay_active_as_mirror() { role_.mirror_active_ = true; }

    void add(master_state_monitor& monitor); // also notifies the monitor of the present state
    void notify_state();
    const observer_list<master_state_monitor>& monitors() const { return monitors_; }

private:
    void serve(bool on); // starts or stops serving the handsets as active master
    void changed();

    master_context& master_;
    master_role& role_;
    observer_list<master_state_monitor> monitors_;
};

} // namespace tarv_os

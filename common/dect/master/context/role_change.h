// A standby or a mirror takes over from the active master, and steps back. What that takes concerns
// all parts, and stands above them.
#pragma once

#include "common/dect/master/context/master_role.h"

namespace tarv_os {

struct master_context;

class role_change {
public:
    role_change(master_context& master, master_role& role) : master_(master), role_(role) {}

    // Nothing when the master is that already, or is neither a standby nor a mirror.
    void become_active();
    void become_inactive();
    // An active master is to be a mirror. It serves on until the restart.
    void stay_active_as_mirror() { role_.mirror_active_ = true; }

    void add(master_state_monitor& monitor); // and tells it the state
    void tell_state();
    const observer_list<master_state_monitor>& monitors() const { return monitors_; }

private:
    void serve(bool on); // the handsets, as the active master
    void changed();

    master_context& master_;
    master_role& role_;
    observer_list<master_state_monitor> monitors_;
};

} // namespace tarv_os

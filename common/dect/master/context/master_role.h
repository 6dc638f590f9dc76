// The role of the master in its system, and what it permits.
#pragma once

#include "common/dect/master/context/master_options.h"

namespace tarv_os {

// Only role_change sets taken_over_ and mirror_active_.
class master_role {
public:
    explicit master_role(const master_options& options) : options_(options) {}

    master_mode mode() const { return options_.mode; }
    // True if this master serves handsets and radios: as the master itself, as a standby that has
    // taken over, or as the active one of two mirrors.
    bool acting() const;
    bool deploying() const { return mode() == master_mode::deployment; }
    bool keeps_endpoints() const { return acting() || deploying(); }
    bool taken_over() const { return taken_over_; }
    bool mirror_active() const { return mirror_active_; }
    master_state state(const ip_addr& standby) const;

    // True if handsets roam between several masters. Each master then registers only the handsets
    // that are at its own radios, and pages them only at those radios. A later command line may
    // still set `mobility_member`.
    bool mobility_member() const { return member_; }
    bool started_as_member() const { return started_as_member_; }
    bool may_join_mobility_master() const { return may_join_; }

private:
    friend class dectmaster;
    friend class role_change;

    const master_options& options_;
    bool taken_over_ = false;
    bool mirror_active_ = false;
    bool member_ = false;
    bool started_as_member_ = false;
    bool may_join_ = false;
};

} // namespace tarv_os

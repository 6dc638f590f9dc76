// Visibility of calls in groups: whose calls a user sees and who sees the user's calls.
#pragma once

#include "common/pbx/named_table.h"
#include "common/pbx/pbx_observers.h"
#include "common/pbx/users/pbx_group.h"

namespace tarv_os {

// Each user knows the users it watches and the users that watch it. These lists always match. Users
// don't watch themselves, but their observers are also notified of the users' own changes and
// calls.
class group_peers {
public:
    explicit group_peers(pbx_user& user);

    uint64_t number() const { return number_; } // higher for users created later
    std::vector<pbx_user*> watched() const;
    bool watches(const pbx_user& other) const;
    bool may_pick_up(const pbx_user& other) const { return &other == &user_ || watches(other); }

    // The user's groups, except those that the user has temporarily left.
    std::vector<std::string> group_names() const;
    bool is_active_in(std::string_view group) const;

    // Before this returns, the observer is notified of each watched user, then of the user itself,
    // and finally with null.
    void add_user_info(pbx_user_info& info);
    // The observer is notified of the present legs at once.
    void add_group_connector_info(pbx_group_connector_info& info);

    // Called by the user, and by the user's calls.
    void update_group_peers(); // applies the groups in the user's present record
    void end();
    void notify_changed(pbx_user_info::change what) const;
    void notify_leg_added(pbx_connector_api& leg, const leg_start& start) const;
    void notify_leg_deleted(pbx_connector_api& leg) const;

private:
    using peer_set = std::vector<group_peers*>; // sorted by number
    enum class direction : uint8_t { watched, watching };
    struct relation {
        peer_set watched, watching;
    };

    // Computed from the groups on each call. Stored, it would fill the memory in groups where
    // everybody sees everybody.
    peer_set peers(direction which) const;
    relation relation_now() const {
        return {peers(direction::watched), peers(direction::watching)};
    }
    void join(std::vector<named_ref<pbx_group>> groups);
    void notify_differences(const relation& before, const relation& now);
    void notify_found(const group_peers& other);
    void notify_lost(const group_peers& other);
    std::vector<const group_peers*> audience() const;

    pbx_user& user_;
    const uint64_t number_;
    std::vector<named_ref<pbx_group>> groups_;
    observer_list<pbx_user_info> user_observers_;
    observer_list<pbx_group_connector_info> leg_observers_;
};

} // namespace tarv_os

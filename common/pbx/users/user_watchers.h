// The watchers of a user, and their rights.
#pragma once

#include "common/pbx/pbx_observers.h"
#include "common/pbx/record/user_record.h"

#include <set>

namespace tarv_os {

struct watcher_identity {
    endpoint_addr address; // only the H.323 name matters
    std::vector<std::string> groups;

    static watcher_identity of(const pbx_user& user);
};

// Notifies a monitor of changes to the user that it watches.
class pbx_watcher : public observer {
public:
    virtual const watcher_identity& identity() const = 0;
    // The watched user's names, groups or allow entries have changed.
    virtual void target_changed() = 0;
    virtual void target_ends() = 0;

protected:
    ~pbx_watcher() = default;
};

// Notifies a monitor of changes to its owner, the user who has requested it.
class pbx_own_monitor : public observer {
public:
    // The owner's name or, if `regrouped`, the owner's groups have changed.
    virtual void set_names(bool regrouped) = 0;
    virtual void owner_ends() = 0;

protected:
    ~pbx_own_monitor() = default;
};

class user_watchers {
public:
    // Users who watch themselves don't need to see that they are on the phone.
    static constexpr uint32_t own_rights = 0x3f & ~pbx_right::on_the_phone;

    explicit user_watchers(pbx_user& user) : user_(user) {}

    // None if nothing applies to the watcher, who is then "unallowed" and has no rights.
    std::optional<uint32_t> evaluate(const watcher_identity& watcher) const;
    bool may_see_calls(const pbx_user& watcher) const;
    std::vector<watcher_identity> unallowed() const; // named watchers, without duplicates
    // Sets the rights of a user or a group. Without `rights`, removes the entry.
    void set_allow(const std::string& name, bool group, std::optional<uint32_t> rights);

    void add(pbx_watcher& watcher);
    void remove(pbx_watcher& watcher);
    // Call when the watcher's name or groups have changed.
    void watcher_changed(const pbx_watcher& watcher);
    void add_own(pbx_own_monitor& monitor) { own_.add(monitor); }

    void update(const user_record& before);
    void decide_again();
    void end();

private:
    std::optional<uint32_t> allowed(const watcher_identity& watcher) const;
    bool update_unallowed(const pbx_watcher& watcher);
    void notify_unallowed() const;

    pbx_user& user_;
    observer_list<pbx_watcher> watchers_;
    observer_list<pbx_own_monitor> own_;
    std::set<const pbx_watcher*> unallowed_;
};

} // namespace tarv_os

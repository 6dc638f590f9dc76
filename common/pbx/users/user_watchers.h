// Who watches a user, and with which rights.
#pragma once

#include "common/pbx/pbx_observers.h"
#include "common/pbx/record/user_record.h"

#include <set>

namespace tarv_os {

struct watcher_identity {
    endpoint_addr address; // the H.323 name counts
    std::vector<std::string> groups;

    static watcher_identity of(const pbx_user& user);
};

// A monitor, as the user whom it watches sees it.
class pbx_watcher : public observer {
public:
    virtual const watcher_identity& identity() const = 0;
    virtual void target_changed() = 0; // his names, groups or allow entries
    virtual void target_ends() = 0;

protected:
    ~pbx_watcher() = default;
};

// A monitor, as the user who has asked for it sees it.
class pbx_own_monitor : public observer {
public:
    virtual void set_names() = 0; // his name or his groups have changed
    virtual void owner_ends() = 0;

protected:
    ~pbx_own_monitor() = default;
};

class user_watchers {
public:
    // He needs nobody to tell him that he is on the phone.
    static constexpr uint32_t own_rights = 0x3f & ~pbx_right::on_the_phone;

    explicit user_watchers(pbx_user& user) : user_(user) {}

    // None for one to whom nothing applies: he is "unallowed", and has no rights.
    std::optional<uint32_t> evaluate(const watcher_identity& watcher) const;
    bool may_see_calls(const pbx_user& watcher) const;
    std::vector<watcher_identity> unallowed() const; // those that have a name, each once
    void set_allow(const std::string& name, bool group, std::optional<uint32_t> rights); // or none

    void add(pbx_watcher& watcher);
    void remove(pbx_watcher& watcher);
    void watcher_changed(const pbx_watcher& watcher); // his identity
    void add_own(pbx_own_monitor& monitor) { own_.add(monitor); }

    void update(const user_record& before);
    void decide_again();
    void end();

private:
    std::optional<uint32_t> allowed(const watcher_identity& watcher) const;
    bool refile(const pbx_watcher& watcher);
    void tell_unallowed() const;

    pbx_user& user_;
    observer_list<pbx_watcher> watchers_;
    observer_list<pbx_own_monitor> own_;
    std::set<const pbx_watcher*> unallowed_;
};

} // namespace tarv_os

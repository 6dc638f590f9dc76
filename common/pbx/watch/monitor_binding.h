// The base of all monitors: finds the target, keeps the rights up to date, and tries again.
#pragma once

#include "common/pbx/named_table.h"
#include "common/pbx/pbx_timer.h"
#include "common/pbx/users/pbx_group.h"
#include "common/pbx/users/pbx_user.h"
#include "common/pbx/users/user_watchers.h"
#include "common/pbx/watch/monitors.h"

namespace tarv_os {

class remote_monitor_leg;
struct sig_event_conn;

struct monitor_request {
    sig_party target;
    monitor_retry retry = monitor_retry::yes;
    // If the target's number passes to another user of this PBX, watches that one from then on, and
    // doesn't report in between that it is down.
    bool follows_number = false;
    bool local_only = false;                      // ignores a target that another system serves
    bool groups = true;                           // false: ignores groups
    std::optional<watcher_identity> on_behalf_of; // a user of another PBX
};

// Watches a user or a group of this PBX, or subscribes by a call to the system that serves the
// target. Ends with its handle, or with the user who has asked for it.
class pbx_monitor : public retirable, pbx_watcher, pbx_own_monitor, pbx_group_info {
public:
    void connect();
    void end();
    // Sets the groups of the user on whose behalf the monitor watches.
    void set_groups(std::vector<std::string> groups);
    void members_wanted_changed(); // call when the observer's wants_calls() has a new result

    // Null for a group, and for a user of another system.
    pbx_user* target_user() const { return bound_.user; }

protected:
    pbx_monitor(pbx_user& owner, monitor_request request, uint32_t group_rights);

    pbx_api& pbx() const { return pbx_; }
    bool ended() const { return !owner_; }
    const endpoint_addr& address() const { return address_; } // the target's address
    uint32_t rights() const { return rights_; }
    // True if a phone or another PBX has subscribed by a call.
    bool is_subscription() const { return request_.local_only; }

    // Reports whether the target is being watched. Does nothing after the monitor's end.
    virtual void report_state(bool up) = 0;
    virtual void report_rights(uint32_t /*before*/) {}
    virtual void watch(pbx_user&) {} // starts watching the target, or a member of the target group
    virtual void unwatch(pbx_user&) {}
    // Stops watching all users, and removes the calls that another system has reported.
    virtual void unwatch_all() {}
    virtual bool wants_members() const { return true; } // whether to watch the members of a group
    virtual event subscribe_facility() const { return {}; }
    // Handles facilities from the other system that serves the target.
    virtual void handle_notifications(std::vector<event> /*facilities*/) {}

private:
    struct target {
        pbx_user* user = nullptr;
        named_ref<pbx_group> group;
        bool elsewhere = false;
        bool operator==(const target&) const = default;
    };

    const watcher_identity& identity() const override { return identity_; }
    void target_changed() override;
    void target_ends() override { target_lost(); }
    void set_names(bool regrouped) override;
    void owner_ends() override;
    void member_added(pbx_user& member) override {
        if (members_wanted_)
            watch(member);
    }
    void member_removed(pbx_user& member) override { unwatch(member); }

    target look_up() const;
    target look_up_group(const std::string& name) const;
    void bind_user();
    void bind_group();
    void watch_members();
    void report_up() { report_state(true); }
    void report_down() { report_state(false); }
    bool forward();
    std::vector<event> group_facilities() const;
    void on_forwarded(event& e);
    void on_connected(const sig_event_conn& conn);
    void identity_changed();
    void set_rights(uint32_t rights);
    void unbind();
    void target_lost();
    void try_later();

    pbx_api& pbx_;
    pbx_user* owner_; // null after the end
    const monitor_request request_;
    const uint32_t group_rights_;
    watcher_identity identity_;
    target bound_;
    remote_monitor_leg* leg_ = nullptr;
    endpoint_addr address_;
    uint32_t rights_ = 0;
    bool members_wanted_ = true; // result of wants_members() that is in force
    monitor_retry retry_;
    pbx_timer retry_timer_;
};

// Create a monitor that still has to be connected.
monitor_handle make_presence_monitor(pbx_user& owner, pbx_presence_info& info, monitor_request);
monitor_handle make_dialog_monitor(pbx_user& owner, pbx_dialog_info& info, monitor_request);

} // namespace tarv_os

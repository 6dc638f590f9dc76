#include "common/pbx/users/user_presence.h"
#include "common/pbx/watch/monitor_binding.h"

namespace tarv_os {
namespace {

using presence_entries = std::vector<fty_event_presence_notify>;

bool is_same_presence(const fty_event_presence_notify& a, const fty_event_presence_notify& b) {
    return a.status == b.status && a.activity == b.activity && a.note == b.note &&
           a.contact == b.contact;
}

// Reports the presence when it has changed. Observers in this PBX get all of it and the rights, by
// which they choose what to show. A phone or another PBX gets only what the rights allow.
class pbx_presence_monitor final : public pbx_monitor {
public:
    MEM_CLASS(pbx_presence_monitor, "pbx_presence_monitor")
    pbx_presence_monitor(pbx_user& owner, pbx_presence_info& info, monitor_request request)
        : pbx_monitor(owner, std::move(request),
                      pbx_right::online | pbx_right::activity | pbx_right::note),
          info_(info) {}

private:
    struct watched final : pbx_presence_watcher {
        explicit watched(pbx_presence_monitor& monitor) : monitor(monitor) {}
        void presence_changed(pbx_user& user) override { monitor.report(user); }

        pbx_presence_monitor& monitor;
        presence_entries reported;
    };

    void report_state(bool up) override {
        if (!ended())
            info_.monitor_state(address(), up, rights());
    }

    // A subscriber shows what it knows when its rights change. So lost rights end before the
    // presence is reported with the new rights, and gained ones begin after it.
    void report_rights(uint32_t before) override {
        const uint32_t kept = is_subscription() ? before & rights() : rights();
        if (kept != before)
            info_.presence_flags(kept);
        if (const pbx_user* user = target_user(); user && !ended())
            report(*user);
        if (kept != rights() && !ended())
            info_.presence_flags(rights());
    }

    void watch(pbx_user& user) override {
        user.presence().add_watcher(watched_.try_emplace(&user, *this).first->second);
        report(user);
    }
    void unwatch(pbx_user& user) override { watched_.erase(&user); }
    void unwatch_all() override { watched_.clear(); }

    void report(const pbx_user& user) {
        constexpr uint32_t all = pbx_right::online | pbx_right::activity | pbx_right::note;
        const auto known = watched_.find(&user);
        presence_entries entries =
            user.presence().seen_with(is_subscription() ? rights() : rights() | all);
        if (known == watched_.end() ||
            std::ranges::equal(entries, known->second.reported, is_same_presence))
            return;
        known->second.reported = entries;
        if (!target_user()) // the user is a member of the watched group
            for (fty_event_presence_notify& entry : entries)
                entry.party = {user.address().number, user.address().h323};
        info_.presence_update(entries);
    }

    event subscribe_facility() const override { return fty_event_presence_subscribe{}; }

    void handle_notifications(std::vector<event> facilities) override {
        presence_entries entries;
        for (event& facility : facilities)
            if (auto* entry = facility.as<fty_event_presence_notify>())
                entries.push_back(std::move(*entry));
        if (!entries.empty())
            info_.presence_update(entries);
    }

    pbx_presence_info& info_;
    std::map<const pbx_user*, watched> watched_;
};

} // namespace

monitor_handle make_presence_monitor(pbx_user& owner, pbx_presence_info& info,
                                     monitor_request request) {
    return monitor_handle(new pbx_presence_monitor(owner, info, std::move(request)));
}

monitor_handle monitor_presence(pbx_user& user, pbx_presence_info& info, sig_party target,
                                monitor_retry retry) {
    monitor_handle made = make_presence_monitor(user, info, {std::move(target), retry});
    made->connect();
    return made;
}

} // namespace tarv_os

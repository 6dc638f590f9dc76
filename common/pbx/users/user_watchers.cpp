#include "common/pbx/users/user_watchers.h"

#include "common/lib/str.h"
#include "common/pbx/pbx_api.h"
#include "common/pbx/settings/pbx_settings.h"
#include "common/pbx/users/group_peers.h"
#include "common/pbx/users/pbx_user.h"
#include "common/pbx/users/user_identity.h"
#include "common/pbx/users/user_templates.h"

namespace tarv_os {

watcher_identity watcher_identity::of(const pbx_user& user) {
    return {user.address(), user.peers().group_names()};
}

static bool same_watcher_name(const pbx_settings& settings, std::string_view a,
                              std::string_view b) {
    return !a.empty() &&
           !str::utf8_casecmp(settings.without_system_name(a), settings.without_system_name(b));
}

// An entry for the watcher overrides those for the watcher's groups, which add up. The user's own
// entries override those of the user's templates.
std::optional<uint32_t> user_watchers::allowed(const watcher_identity& watcher) const {
    const std::string name = watcher.address.h323.utf8();
    std::vector<const user_record*> records = user_.templates().records();
    records.insert(records.begin(), &user_.record());
    for (const user_record* record : records) {
        std::optional<uint32_t> by_groups;
        for (const allow_record& entry : record->allows) {
            if (!entry.group && same_watcher_name(user_.pbx().settings(), name, entry.name))
                return entry.rights;
            if (entry.group && std::ranges::count(watcher.groups, entry.name))
                by_groups = by_groups.value_or(0) | entry.rights;
        }
        if (by_groups)
            return by_groups;
    }
    return std::nullopt;
}

std::optional<uint32_t> user_watchers::evaluate(const watcher_identity& watcher) const {
    const pbx_settings& settings = user_.pbx().settings();
    const std::string name = watcher.address.h323.utf8();
    if (same_watcher_name(settings, name, user_.identity().h323()))
        return own_rights;
    if (const auto rights = allowed(watcher))
        return rights;
    for (const std::string& group : user_.peers().group_names())
        if (group == name || std::ranges::count(watcher.groups, group))
            return settings.default_rights;
    return std::nullopt;
}

bool user_watchers::may_see_calls(const pbx_user& watcher) const {
    return evaluate(watcher_identity::of(watcher)).value_or(0) &
           (pbx_right::dialog | pbx_right::ids);
}

std::vector<watcher_identity> user_watchers::unallowed() const {
    std::vector<watcher_identity> found;
    std::set<std::u16string_view> names;
    watchers_.notify([&](const pbx_watcher& watcher) {
        const ucs2_text& name = watcher.identity().address.h323;
        if (unallowed_.contains(&watcher) && name && names.insert(name.view()).second)
            found.push_back(watcher.identity());
    });
    return found;
}

void user_watchers::set_allow(const std::string& name, bool group, std::optional<uint32_t> rights) {
    user_.rewrite([&](user_record& record) {
        const auto entry = std::ranges::find_if(record.allows, [&](const allow_record& each) {
            return each.name == name && each.group == group;
        });
        if (entry == record.allows.end() && rights)
            record.allows.push_back({name, group, *rights});
        else if (rights)
            entry->rights = *rights;
        else if (entry != record.allows.end())
            record.allows.erase(entry);
        return true;
    });
}

// Adds the watcher to the unallowed ones, or removes it. True if that changes anything.
bool user_watchers::update_unallowed(const pbx_watcher& watcher) {
    return evaluate(watcher.identity()) ? unallowed_.erase(&watcher)
                                        : unallowed_.insert(&watcher).second;
}

void user_watchers::notify_unallowed() const {
    user_.config_observers().notify(&pbx_user_config_info::unallowed_changed);
}

void user_watchers::add(pbx_watcher& watcher) {
    watchers_.add(watcher);
    watcher_changed(watcher);
}

void user_watchers::remove(pbx_watcher& watcher) {
    watchers_.remove(watcher);
    if (unallowed_.erase(&watcher))
        notify_unallowed();
}

void user_watchers::watcher_changed(const pbx_watcher& watcher) {
    // A watcher that stays unallowed may have a new name.
    if (update_unallowed(watcher) || unallowed_.contains(&watcher))
        notify_unallowed();
}

void user_watchers::decide_again() {
    watchers_.notify([&](pbx_watcher& watcher) {
        if (update_unallowed(watcher))
            notify_unallowed();
        watcher.target_changed();
    });
}

void user_watchers::update(const user_record& before) {
    const user_record& now = user_.record();
    const bool regrouped = !std::ranges::is_permutation(now.groups, before.groups);
    const bool renamed = regrouped || now.h323 != before.h323;
    const bool moved = now.node != before.node; // watched numbers may lead to other users
    if (renamed || moved)
        own_.notify(&pbx_own_monitor::set_names, regrouped);
    if (renamed || moved || now.allows != before.allows || now.config != before.config ||
        now.e164 != before.e164 || now.loc != before.loc)
        decide_again();
}

void user_watchers::end() {
    own_.notify(&pbx_own_monitor::owner_ends);
    watchers_.notify(&pbx_watcher::target_ends);
}

} // namespace tarv_os

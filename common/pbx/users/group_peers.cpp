#include "common/pbx/users/group_peers.h"

#include "common/pbx/users/pbx_location.h"
#include "common/pbx/users/pbx_user.h"
#include "common/pbx/users/user_calls.h"

#include <algorithm>

namespace tarv_os {

static constinit uint64_t last_peer_number = 0;

// ---- Visibility

static bool is_out(const membership_record& membership) {
    return membership.dyn == membership_record::dynamic::out;
}

group_peers::group_peers(pbx_user& user) : user_(user), number_(++last_peer_number) {}

group_peers::peer_set group_peers::peers(direction which) const {
    const bool watched = which == direction::watched;
    const auto sees = [&](const pbx_group& group, uint64_t other) {
        return watched ? group.lets_see(number_, other) : group.lets_see(other, number_);
    };
    peer_set found;
    for (const named_ref<pbx_group>& group : groups_) {
        const auto own = group->members().find(number_);
        if (own == group->members().end() || (watched && !own->second.active))
            continue;
        // Each group is sorted separately, so its members are merged with those of earlier groups.
        const auto others = static_cast<std::ptrdiff_t>(found.size());
        for (const auto& [number, member] : watched ? group->members() : group->active_members())
            if (number != number_ && sees(*group, number))
                found.push_back(&member.user->peers());
        std::ranges::inplace_merge(found, found.begin() + others, {}, &group_peers::number);
    }
    const auto repeated = std::ranges::unique(found);
    found.erase(repeated.begin(), repeated.end());
    found.resize(std::min(found.size(), pbx_group::max_peers));
    return found;
}

std::vector<pbx_user*> group_peers::watched() const {
    std::vector<pbx_user*> users;
    for (const group_peers* peer : peers(direction::watched))
        users.push_back(&peer->user_);
    return users;
}

bool group_peers::watches(const pbx_user& other) const {
    const uint64_t number = other.peers().number_;
    return number != number_ && std::ranges::any_of(groups_, [&](const auto& group) {
               return group->members().contains(number) &&
                      group->active_members().contains(number_) && group->lets_see(number_, number);
           });
}

std::vector<std::string> group_peers::group_names() const {
    std::vector<std::string> names;
    for (const membership_record& membership : user_.record().groups)
        if (!is_out(membership))
            names.push_back(membership.name);
    return names;
}

bool group_peers::is_active_in(std::string_view group) const {
    return std::ranges::any_of(user_.record().groups, [&](const membership_record& membership) {
        return membership.name == group && membership.active && !is_out(membership);
    });
}

// ---- Changes

void group_peers::update_group_peers() {
    const relation before = relation_now();
    std::vector<named_ref<pbx_group>> groups;
    for (const membership_record& membership : std::vector(user_.record().groups)) {
        pbx_group& group = *groups.emplace_back(user_.location().groups().get(membership.name));
        if (is_out(membership))
            group.leave(number_);
        else
            group.enter(number_, {&user_, membership.active});
    }
    join(std::move(groups));
    notify_differences(before, relation_now());
}

void group_peers::end() {
    const relation before = relation_now();
    join({});
    notify_differences(before, {});
    user_observers_.notify(&pbx_user_info::user_removed, user_);
}

void group_peers::join(std::vector<named_ref<pbx_group>> groups) {
    for (const named_ref<pbx_group>& old : std::exchange(groups_, std::move(groups)))
        if (!std::ranges::count(groups_, old))
            old->leave(number_);
}

void group_peers::notify_differences(const relation& before, const relation& now) {
    const auto only_in = [](const peer_set& some, const peer_set& others) {
        peer_set rest;
        std::ranges::set_difference(some, others, std::back_inserter(rest), {},
                                    &group_peers::number, &group_peers::number);
        return rest;
    };
    for (const group_peers* peer : only_in(before.watched, now.watched))
        notify_lost(*peer);
    for (group_peers* peer : only_in(before.watching, now.watching))
        peer->notify_lost(*this);
    for (const group_peers* peer : only_in(now.watched, before.watched))
        notify_found(*peer);
    for (group_peers* peer : only_in(now.watching, before.watching))
        peer->notify_found(*this);
}

void group_peers::notify_found(const group_peers& other) {
    user_observers_.notify(&pbx_user_info::user_added, &other.user_);
    other.user_.calls().each_leg([&](pbx_connector_api& leg, const leg_start& start) {
        leg_observers_.notify(&pbx_group_connector_info::group_connector_added, leg, start);
    });
}

void group_peers::notify_lost(const group_peers& other) {
    user_observers_.notify(&pbx_user_info::user_removed, other.user_);
    other.user_.calls().each_leg([&](pbx_connector_api& leg, const leg_start&) {
        leg_observers_.notify(&pbx_group_connector_info::group_connector_deleted, leg);
    });
}

// ---- Observers

void group_peers::add_user_info(pbx_user_info& info) {
    user_observers_.add(info);
    std::vector<pbx_user*> users = watched();
    users.insert(users.end(), {&user_, nullptr});
    for (pbx_user* user : users)
        if (user_observers_.holds(&info))
            info.user_added(user);
}

void group_peers::add_group_connector_info(pbx_group_connector_info& info) {
    leg_observers_.add(info);
    std::vector<pbx_user*> users = watched();
    users.push_back(&user_);
    for (const pbx_user* user : users)
        user->calls().each_leg([&](pbx_connector_api& leg, const leg_start& start) {
            if (leg_observers_.holds(&info))
                info.group_connector_added(leg, start);
        });
}

// The user and everybody who watches the user, except those without observers.
std::vector<const group_peers*> group_peers::audience() const {
    std::vector<const group_peers*> all;
    const auto add_listening = [&](const group_peers& peer) {
        if (!peer.user_observers_.empty() || !peer.leg_observers_.empty())
            all.push_back(&peer);
    };
    add_listening(*this);
    for (const group_peers* peer : peers(direction::watching))
        add_listening(*peer);
    return all;
}

void group_peers::notify_changed(pbx_user_info::change what) const {
    for (const group_peers* peer : audience())
        peer->user_observers_.notify(&pbx_user_info::user_changed, user_, what);
}

void group_peers::notify_leg_added(pbx_connector_api& leg, const leg_start& start) const {
    for (const group_peers* peer : audience())
        peer->leg_observers_.notify([&](pbx_group_connector_info& info) {
            if (user_.calls().has_leg(leg))
                info.group_connector_added(leg, start);
        });
}

void group_peers::notify_leg_deleted(pbx_connector_api& leg) const {
    for (const group_peers* peer : audience())
        peer->leg_observers_.notify(&pbx_group_connector_info::group_connector_deleted, leg);
}

} // namespace tarv_os

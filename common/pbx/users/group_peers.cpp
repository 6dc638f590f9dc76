#include "common/pbx/users/group_peers.h"

#include "common/pbx/users/pbx_location.h"
#include "common/pbx/users/pbx_user.h"
#include "common/pbx/users/user_calls.h"

#include <algorithm>

namespace tarv_os {

static constinit uint64_t last_peer_number = 0;

// ---- Sets of peers

static auto place_in(auto& peers, const group_peers& peer) {
    return std::ranges::lower_bound(peers, peer.number(), {}, &group_peers::number);
}

static bool contains(const auto& peers, const group_peers& peer) {
    const auto place = place_in(peers, peer);
    return place != peers.end() && *place == &peer;
}

static bool add(auto& peers, group_peers& peer) {
    const auto place = place_in(peers, peer);
    if (place != peers.end() && *place == &peer)
        return false;
    peers.insert(place, &peer);
    return true;
}

static bool remove(auto& peers, const group_peers& peer) {
    const auto place = place_in(peers, peer);
    if (place == peers.end() || *place != &peer)
        return false;
    peers.erase(place);
    return true;
}

// ---- What he sees

static bool is_out(const membership_record& membership) {
    return membership.dyn == membership_record::dynamic::out;
}

group_peers::group_peers(pbx_user& user) : user_(user), number_(++last_peer_number) {}

std::vector<pbx_user*> group_peers::watched() const {
    std::vector<pbx_user*> users;
    for (const group_peers* peer : watched_)
        users.push_back(&peer->user_);
    return users;
}

bool group_peers::watches(const pbx_user& other) const {
    return contains(watched_, other.peers());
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

// ---- The relation

void group_peers::update_group_peers() {
    std::vector<named_ref<pbx_group>> groups;
    peer_set watched, watching;
    const auto collect = [this](peer_set& into, const auto& members) {
        for (const auto& [number, member] : members)
            if (!member.out && number != number_)
                into.push_back(&member.user->peers());
    };
    for (const membership_record& membership : std::vector(user_.record().groups)) {
        pbx_group& group = *groups.emplace_back(user_.location().groups().get(membership.name));
        group.enter(number_, {&user_, membership.active, is_out(membership)});
        if (is_out(membership))
            continue;
        if (membership.active)
            collect(watched, group.members());
        collect(watching, group.active_members());
    }
    for (peer_set* peers : {&watched, &watching}) { // of several groups
        std::ranges::sort(*peers, {}, &group_peers::number);
        const auto repeated = std::ranges::unique(*peers);
        peers->erase(repeated.begin(), repeated.end());
    }
    join(std::move(groups));
    relate(watched, watching);
}

void group_peers::end() {
    join({});
    relate({}, {});
    user_observers_.tell(&pbx_user_info::user_removed, user_);
}

void group_peers::join(std::vector<named_ref<pbx_group>> groups) {
    for (const named_ref<pbx_group>& old : std::exchange(groups_, std::move(groups)))
        if (!std::ranges::count(groups_, old))
            old->leave(number_);
}

void group_peers::relate(const peer_set& watched, const peer_set& watching) {
    for (group_peers* peer : peer_set(watched_))
        if (!contains(watched, *peer))
            unwatch(*peer);
    for (group_peers* peer : peer_set(watching_))
        if (!contains(watching, *peer))
            peer->unwatch(*this);
    for (group_peers* peer : watched)
        watch(*peer);
    for (group_peers* peer : watching)
        peer->watch(*this);
}

void group_peers::watch(group_peers& other) {
    if (watched_.size() >= max_peers || other.watching_.size() >= max_peers ||
        !add(watched_, other))
        return;
    add(other.watching_, *this);
    user_observers_.tell(&pbx_user_info::user_added, &other.user_);
    other.user_.calls().each_leg([&](pbx_connector_api& leg, const leg_start& start) {
        leg_observers_.tell(&pbx_group_connector_info::group_connector_added, leg, start);
    });
}

void group_peers::unwatch(group_peers& other) {
    if (!remove(watched_, other))
        return;
    remove(other.watching_, *this);
    user_observers_.tell(&pbx_user_info::user_removed, other.user_);
    other.user_.calls().each_leg([&](pbx_connector_api& leg, const leg_start&) {
        leg_observers_.tell(&pbx_group_connector_info::group_connector_deleted, leg);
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

// Himself and those who watch him, as far as anybody listens there.
std::vector<const group_peers*> group_peers::audience() const {
    std::vector<const group_peers*> all;
    const auto add_listening = [&](const group_peers& peer) {
        if (!peer.user_observers_.empty() || !peer.leg_observers_.empty())
            all.push_back(&peer);
    };
    add_listening(*this);
    for (const group_peers* peer : watching_)
        add_listening(*peer);
    return all;
}

void group_peers::tell_changed(pbx_user_info::change what) const {
    for (const group_peers* peer : audience())
        peer->user_observers_.tell(&pbx_user_info::user_changed, user_, what);
}

void group_peers::tell_leg_added(pbx_connector_api& leg, const leg_start& start) const {
    for (const group_peers* peer : audience())
        peer->leg_observers_.tell([&](pbx_group_connector_info& info) {
            if (user_.calls().has_leg(leg))
                info.group_connector_added(leg, start);
        });
}

void group_peers::tell_leg_deleted(pbx_connector_api& leg) const {
    for (const group_peers* peer : audience())
        peer->leg_observers_.tell(&pbx_group_connector_info::group_connector_deleted, leg);
}

} // namespace tarv_os

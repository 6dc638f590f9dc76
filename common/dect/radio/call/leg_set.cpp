#include "common/dect/radio/call/leg_set.h"

namespace tarv_os {

std::vector<leg_set::entry>::const_iterator leg_set::find(const radio_master_leg* leg) const {
    return std::ranges::find_if(entries_, [&](const entry& e) { return e.leg.get() == leg; });
}

leg_set::entry leg_set::take(const radio_master_leg& leg) {
    const auto at = entries_.begin() + (find(&leg) - entries_.begin());
    entry taken = std::move(*at);
    entries_.erase(at);
    return taken;
}

radio_master_leg& leg_set::add(std::unique_ptr<radio_master_leg> leg, leg_place place) {
    return *entries_.emplace_back(std::move(leg), place).leg;
}

void leg_set::move(const radio_master_leg& leg, leg_place to) {
    add(take(leg).leg, to);
}

radio_master_leg& leg_set::add_beside(std::unique_ptr<radio_master_leg> leg,
                                      const radio_master_leg& other) {
    const auto at = find(&other);
    return *entries_.insert(at + 1, entry{std::move(leg), at->place})->leg;
}

void leg_set::move_beside(const radio_master_leg& leg, const radio_master_leg& other) {
    add_beside(take(leg).leg, other);
}

void leg_set::move_behind_all(const radio_master_leg& leg, leg_place to) {
    entry moved = take(leg);
    moved.place = to;
    entries_.insert(entries_.begin(), std::move(moved));
}

std::unique_ptr<radio_master_leg> leg_set::remove(const radio_master_leg& leg) {
    return take(leg).leg;
}

bool leg_set::has(const radio_master_leg* leg) const {
    return find(leg) != entries_.end();
}

bool leg_set::has(const radio_master_leg* leg, leg_place place) const {
    const auto at = find(leg);
    return at != entries_.end() && at->place == place;
}

leg_place leg_set::place_of(const radio_master_leg& leg) const {
    return find(&leg)->place;
}

std::vector<radio_master_leg*> leg_set::all(leg_place place) const {
    std::vector<radio_master_leg*> legs;
    for (const entry& e : entries_)
        if (e.place == place)
            legs.push_back(e.leg.get());
    return legs;
}

std::vector<radio_master_leg*> leg_set::from_newest(leg_place place) const {
    std::vector<radio_master_leg*> legs = all(place);
    std::ranges::reverse(legs);
    return legs;
}

radio_master_leg* leg_set::oldest(leg_place place) const {
    const auto at = std::ranges::find(entries_, place, &entry::place);
    return at == entries_.end() ? nullptr : at->leg.get();
}

radio_master_leg* leg_set::newest(leg_place place) const {
    const auto at = std::find_if(entries_.rbegin(), entries_.rend(),
                                 [&](const entry& e) { return e.place == place; });
    return at == entries_.rend() ? nullptr : at->leg.get();
}

radio_master_leg* leg_set::before_newest(leg_place place) const {
    const std::vector<radio_master_leg*> legs = all(place);
    return legs.size() < 2 ? nullptr : legs[legs.size() - 2];
}

size_t leg_set::count(leg_place place) const {
    return std::ranges::count(entries_, place, &entry::place);
}

bool leg_set::any(std::initializer_list<leg_place> places) const {
    return std::ranges::any_of(places, [&](leg_place place) { return count(place) > 0; });
}

unsigned leg_set::free_number() const {
    unsigned number = 0;
    while (std::ranges::any_of(entries_, [&](const entry& e) { return e.leg->number() == number; }))
        ++number;
    return number;
}

} // namespace tarv_os

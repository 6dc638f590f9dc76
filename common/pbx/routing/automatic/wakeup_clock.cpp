#include "common/pbx/routing/automatic/wakeup_clock.h"

#include "common/pbx/pbx_api.h"
#include "common/pbx/registrar/peer_systems.h"
#include "common/pbx/routing/automatic/pbx_automatic_call.h"
#include "common/pbx/settings/pbx_settings.h"
#include "common/pbx/users/pbx_bool.h"
#include "common/pbx/users/pbx_user.h"

#include <charconv>
#include <set>
#include <utility>

namespace tarv_os {

constexpr uint32_t wakeup_interval = 10; // seconds
constexpr uint32_t seconds_of_a_day = 24 * 3600;

wakeup_clock::wakeup_clock(pbx_api& pbx) : pbx_(pbx), timer_(pbx, [this] { check(); }) {}

// Orders whose time was in the schedule before keep their entries. Scripts see that each new entry
// asks whether the timer is running.
void wakeup_clock::update(pbx_user& user) {
    std::multimap<uint32_t, schedule::iterator> before;
    auto [known, last] = by_user_.equal_range(&user);
    for (; known != last; known = by_user_.erase(known))
        before.emplace(known->second->first, known->second);
    for (const wakeup_record& order : user.record().wakeups) {
        if (const auto same_time = before.extract(order.time_key())) {
            by_user_.emplace(&user, same_time.mapped());
            continue;
        }
        by_user_.emplace(&user, schedule_.emplace(order.time_key(), &user));
        keep_time();
    }
    for (const auto& [time, gone] : before)
        schedule_.erase(gone);
}

void wakeup_clock::remove(const pbx_user& user) {
    const auto [first, last] = by_user_.equal_range(&user);
    for (auto entry = first; entry != last; ++entry)
        schedule_.erase(entry->second);
    by_user_.erase(first, last);
}

void wakeup_clock::keep_time() {
    if (!timer_.running())
        timer_.start(wakeup_interval * ticks_per_second);
}

// Calls that lie between the last check and now are due, also in the hour that daylight saving time
// skips. After any other change of the clock, only those of the last ten seconds are.
void wakeup_clock::check() {
    constexpr uint32_t longest_gap = 3600 + 2 * wakeup_interval;
    const std::tm local = kernel::get_local_date();
    const uint32_t now = local.tm_hour * 3600 + local.tm_min * 60 + local.tm_sec;
    const auto since = [now](uint32_t time) {
        return (now + seconds_of_a_day - time) % seconds_of_a_day;
    };
    if (local.tm_year > std::exchange(year_, local.tm_year) + 1)
        last_check_.reset(); // a device starts in 1970, and has now learned its date
    uint32_t gap = last_check_ ? since(*last_check_) : wakeup_interval;
    if (gap > seconds_of_a_day - longest_gap)
        gap = 0; // set back by up to an hour, so these calls have been placed
    else if (gap > longest_gap)
        gap = wakeup_interval;
    last_check_ = now;

    std::vector<std::pair<uint32_t, user_ref>> due;
    for (uint32_t ago = gap; ago-- > 0;) {
        std::set<pbx_user*> users; // run() places all of a user's calls for that time
        const auto [first, last] = schedule_.equal_range(since(ago));
        for (auto entry = first; entry != last; ++entry)
            if (users.insert(entry->second).second)
                due.emplace_back(entry->first, entry->second->ref());
    }
    for (const auto& [time, user] : due)
        if (user && is_served_here(*user))
            run(*user, time);
    if (schedule_.empty())
        last_check_.reset();
    else
        keep_time();
}

// Every PBX with a copy of a user has the user's wake-up orders, but only one may call.
bool wakeup_clock::is_served_here(const pbx_user& user) const {
    const peer_systems& peers = pbx_.peers();
    return !peers.resolve_object(user) && (!pbx_.settings().is_standby() || peers.standby_active());
}

void wakeup_clock::run(pbx_user& user, uint32_t time_key) {
    const auto is_due = [&](const wakeup_record& order) {
        return order.time_key() == time_key &&
               order.condition.holds(bool_value(pbx_.booleans(), order.condition.name));
    };
    const auto is_used_up = [&](const wakeup_record& order) {
        return is_due(order) && !order.mult;
    };

    const std::vector<wakeup_record> orders = user.record().wakeups;
    user.rewrite([&](user_record& record) { return std::erase_if(record.wakeups, is_used_up); });
    for (const wakeup_record& order : orders)
        if (is_due(order))
            place_automatic_call(user, order);
}

static std::optional<uint32_t> time_key_of(std::string_view time) {
    const char *at = time.data(), *const end = at + time.size();
    uint32_t key = 0;
    for (const uint32_t unit : {3600, 60, 1}) {
        uint8_t count = 0;
        const auto [next, error] = std::from_chars(at, end, count);
        if (error != std::errc() || (next != end && *next != ':'))
            return std::nullopt;
        key += count * unit;
        if (next == end)
            return key;
        at = next + 1;
    }
    return std::nullopt;
}

bool wakeup_clock::run_wakeup(pbx_user& user, std::string_view time) {
    const std::vector<wakeup_record>& orders = user.record().wakeups;
    const auto order = std::ranges::find(orders, time_key_of(time), &wakeup_record::time_key);
    if (order == orders.end())
        return false;
    place_automatic_call(user, wakeup_record(*order));
    return true;
}

} // namespace tarv_os

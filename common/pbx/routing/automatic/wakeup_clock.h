// The schedule of the users' wake-up calls.
#pragma once

#include "common/pbx/pbx_timer.h"
#include "common/pbx/record/user_parts.h"

#include <map>

namespace tarv_os {

class pbx_user;

// While calls are scheduled, checks every ten seconds whether one is due.
class wakeup_clock {
public:
    explicit wakeup_clock(pbx_api& pbx);

    void update(pbx_user& user); // applies the user's record; calls under way continue
    void remove(const pbx_user& user);

    // Starts the user's wake-up call of that time now: "7:30" or "07:30:00". False without one.
    bool run_wakeup(pbx_user& user, std::string_view time);

private:
    // Users by the second of the day when they are called.
    using schedule = std::multimap<uint32_t, pbx_user*>;

    void keep_time();
    void check();
    bool is_served_here(const pbx_user& user) const;
    void run(pbx_user& user, uint32_t time_key);

    pbx_api& pbx_;
    pbx_timer timer_;
    schedule schedule_;
    std::multimap<const pbx_user*, schedule::iterator> by_user_;
    std::optional<uint32_t> last_check_; // the second of the day
    int year_ = 0;                       // of the last check
};

} // namespace tarv_os

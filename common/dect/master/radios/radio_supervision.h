// Raises alarms for radios that should be registered but aren't, and when their number reaches the
// limit.
#pragma once

#include "common/dect/master/context/master_log.h"
#include "common/os/callback_timer.h"

#include <map>
#include <set>
#include <string>

namespace tarv_os {

class dectmaster_reg;
struct master_context;

class radio_supervision {
public:
    explicit radio_supervision(master_context& master);

    // Call when the radio has registered, unregistered or was added.
    void changed(const dectmaster_reg& radio);
    void forget(const dectmaster_reg& radio); // call before the radio is deleted or renamed

    void check();                // does nothing while radios still have time to register
    void check_later();          // checks in three minutes, unless a check is already scheduled
    void restart_grace_period(); // after a takeover, when the radios move to this master

    bool list_is_full() const;          // true if there is no room for another fixed radio
    bool too_many_unconfigured() const; // true if there is no room for another unconfigured radio
    void check_limit();
    bool limit_reached() const { return limit_.raised(); }

private:
    void time_over();
    void check(const dectmaster_reg& radio);

    master_context& master_;
    std::set<std::string> changed_; // names of radios, since the last check
    bool was_acting_ = false;       // whether the master was acting at the last check

    bool waits_for_radios_ = true;                // true for a while after the start or a takeover
    std::map<std::string, master_alarm> missing_; // by the name of the radio
    master_alarm limit_{0x30208};
    callback_timer timer_;
};

} // namespace tarv_os

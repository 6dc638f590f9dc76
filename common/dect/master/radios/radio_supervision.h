// Reports the radios that should be registered and aren't, and the limit of their number.
#pragma once

#include "common/dect/master/context/master_log.h"
#include "common/os/part_timer.h"

#include <map>
#include <set>
#include <string>

namespace tarv_os {

class dectmaster_reg;
struct master_context;

class radio_supervision {
public:
    explicit radio_supervision(master_context& master);

    void changed(const dectmaster_reg& radio); // it came, left, or is known from now on
    void forget(const dectmaster_reg& radio);  // it goes, or gets another name

    void check();       // nothing while the radios are still given time to come
    void check_later(); // in three minutes, unless a check is due already
    void give_time();   // they move here after a take-over

    bool list_is_full() const;  // no more fixed radios
    bool too_many_wait() const; // for a configuration: there would be no room for another
    void check_limit();
    bool limit_reached() const { return limit_.raised(); }

private:
    void time_over();
    void check(const dectmaster_reg& radio);

    master_context& master_;
    std::set<std::string> changed_; // names of radios, since the last check
    bool was_acting_ = false;       // then

    bool waits_for_radios_ = true;                // since the start, or a take-over
    std::map<std::string, master_alarm> missing_; // by the name of the radio
    master_alarm limit_{0x30208};
    part_timer timer_;
};

} // namespace tarv_os

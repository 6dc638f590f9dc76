// Facilities of the call layer that wait until no INVITE and no offer is open.
#pragma once

#include "common/os/event.h"
#include "common/voip/fty_event.h"

#include <utility>
#include <vector>

namespace tarv_os {

// Keeps only the last facility of each kind.
class sip_postponed_facilities {
public:
    void add(fty_event_ct_identify identify) { identify_ = std::move(identify); }
    void add(fty_event_ct_initiate initiate) { initiate_ = std::move(initiate); }
    void add(fty_event_ct_complete complete) { complete_ = std::move(complete); }
    void add_hold(event hold_or_retrieve) {
        hold_ = std::move(hold_or_retrieve);
        notice_is_last_ = false;
    }
    void add_notice(event of_hold_or_retrieval) {
        notice_ = std::move(of_hold_or_retrieval);
        notice_is_last_ = true;
    }

    // Returns the facilities in the order in which they must be handled.
    std::vector<event> take() {
        std::vector<event> waiting;
        event *first = &notice_, *second = &hold_;
        if (notice_is_last_)
            std::swap(first, second);
        for (event* facility : {&identify_, &initiate_, first, second})
            if (*facility)
                waiting.push_back(std::exchange(*facility, {}));
        return waiting;
    }
    event take_complete() { return std::exchange(complete_, {}); }

private:
    event identify_, initiate_, complete_, hold_, notice_;
    bool notice_is_last_ = false;
};

} // namespace tarv_os

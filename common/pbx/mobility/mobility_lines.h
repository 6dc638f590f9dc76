// The lines of one mobile phone, and the role of each: active, held or waiting.
#pragma once

#include "common/pbx/mobility/mobility_legs.h"

#include <deque>

namespace tarv_os {

// Owns no leg and sends nothing. A leg has one role at most.
class mobility_lines {
public:
    pbx_mobility_local* active() const { return active_; }
    // The line on hold. Its caller may not have been answered yet.
    pbx_mobility_local* held() const { return held_; }
    pbx_mobility_local* first_waiting() const { return waiting_.empty() ? nullptr : waiting_[0]; }
    pbx_mobility_local* next() const { return held_ ? held_ : first_waiting(); }

    pbx_connector_api* party() const { // the party that the mobile talks to, or null
        return active_ ? active_->links().peer() : nullptr;
    }

    std::vector<pbx_mobility_local*> all() const { // active, held, then waiting, oldest first
        std::vector<pbx_mobility_local*> legs{active_, held_};
        legs.insert(legs.end(), waiting_.begin(), waiting_.end());
        std::erase(legs, nullptr);
        return legs;
    }

    void add_waiting(pbx_mobility_local& leg) { waiting_.push_back(&leg); }

    // Holds the active line. The line that was held before becomes the first that waits.
    void hold_active() {
        if (active_ && held_)
            waiting_.push_front(held_);
        if (active_)
            held_ = std::exchange(active_, nullptr);
    }

    void activate(pbx_mobility_local& leg) { // also holds the line that was active before
        remove(leg);
        hold_active();
        active_ = &leg;
    }

    void hold_first_waiting() { // does nothing if another line is held
        if (held_ || waiting_.empty())
            return;
        held_ = waiting_.front();
        waiting_.pop_front();
    }

    void remove(pbx_mobility_local& leg) {
        std::erase(waiting_, &leg);
        for (pbx_mobility_local** role : {&active_, &held_})
            if (*role == &leg)
                *role = nullptr;
    }

private:
    pbx_mobility_local* active_ = nullptr;
    pbx_mobility_local* held_ = nullptr;
    std::deque<pbx_mobility_local*> waiting_;
};

} // namespace tarv_os

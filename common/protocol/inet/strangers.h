// Limits the connections of unauthenticated peers.
#pragma once

#include "common/lib/list.h"

#include <functional>
#include <utility>

namespace tarv_os {

class strangers;

// Base of a connection whose peer may be unauthenticated.
class stranger : public list_element {
public:
    ~stranger() { leave_strangers(); }

    bool is_among_strangers() const { return among_; }
    void leave_strangers();  // the peer is authenticated, or the connection ends
    void note_life();        // the peer has sent or read something
    void hold(size_t bytes); // sets the memory in use for it: an unfinished message, unread answers

private:
    friend class strangers;

    strangers* among_ = nullptr;
    size_t held_ = 0;
};

// Limits unauthenticated connections by number and by buffered bytes. Those that have been silent
// for longest are closed first; to free memory, only those that use some.
class strangers {
public:
    // `end` closes a connection. It must not delete the object.
    explicit strangers(std::function<void(stranger&)> end) : end_(std::move(end)) {}

    void add(stranger& one) {
        one.leave_strangers();
        one.among_ = this;
        all_.put_tail(one);
        end_surplus();
    }
    bool end_oldest() { // false: there is none
        stranger* oldest = all_.first();
        if (oldest)
            end(*oldest);
        return oldest;
    }

private:
    friend class stranger;

    void end(stranger& one) {
        one.leave_strangers();
        end_(one);
    }
    void end_surplus() {
        constexpr size_t most = 4096, most_held = 8'000'000;
        while (all_.count() > most)
            end(*all_.first());
        for (auto next = all_.begin(); held_ > most_held && next != all_.end();)
            if (stranger& one = *next++; one.held_)
                end(one);
    }

    const std::function<void(stranger&)> end_;
    list<stranger> all_;
    size_t held_ = 0;
};

inline void stranger::leave_strangers() {
    if (!among_)
        return;
    among_->held_ -= std::exchange(held_, 0);
    among_->all_.remove(*this);
    among_ = nullptr;
}

inline void stranger::note_life() {
    if (!among_)
        return;
    among_->all_.remove(*this);
    among_->all_.put_tail(*this);
}

inline void stranger::hold(size_t bytes) {
    if (!among_)
        return;
    among_->held_ += bytes - std::exchange(held_, bytes);
    among_->end_surplus();
}

} // namespace tarv_os

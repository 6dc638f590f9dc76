// Connections of peers that have not shown who they are.
#pragma once

#include "common/lib/list.h"

#include <functional>
#include <utility>

namespace tarv_os {

class strangers;

// One of them, as a base of what stands for the connection. It leaves by itself.
class stranger : public list_element {
public:
    ~stranger();

    bool is_among_strangers() const { return among_; }
    void note_life();        // it has said something, or read
    void hold(size_t bytes); // what is kept for it now: an unfinished message, unread answers

private:
    friend class strangers;

    strangers* among_ = nullptr;
    size_t held_ = 0;
};

// Anybody can open them, so they are only so many, and together hold only so much. Those that have
// been silent for longest have to go; for room in memory only those that take some.
class strangers {
public:
    // `end` ends the connection of one, which stays alive meanwhile.
    explicit strangers(std::function<void(stranger&)> end) : end_(std::move(end)) {}

    void add(stranger& one) {
        remove(one);
        one.among_ = this;
        all_.put_tail(one);
        end_surplus();
    }
    void remove(stranger& one) { // who has shown who he is, or is on his way out
        if (one.among_)
            one.among_->held_ -= std::exchange(one.held_, 0);
        one.among_ = nullptr;
        one.list_element::remove();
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
        remove(one);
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

inline stranger::~stranger() {
    if (among_)
        among_->remove(*this);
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

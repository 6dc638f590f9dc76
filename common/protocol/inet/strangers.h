// Connections of peers that have not shown who they are.
#pragma once

#include "common/lib/list.h"

#include <utility>

namespace tarv_os {

class strangers;

// One of them, as a base of what stands for the connection. It leaves by itself.
class stranger : public list_element {
public:
    ~stranger() { hold(0); }

    void hold(size_t bytes); // what is kept for it now: an unfinished message, unread answers

private:
    friend class strangers;

    strangers* among_ = nullptr;
    size_t held_ = 0;
};

// Anybody can open them, so they are only so many, and together hold only so much.
class strangers {
public:
    void add(stranger& one) { // or it has said something
        one.among_ = this;
        one.remove();
        all_.put_tail(one);
    }
    void remove(stranger& one) { // who has shown who he is, or is on his way out
        one.hold(0);
        one.among_ = nullptr;
        one.remove();
    }
    // Who has to go next: the one that has been silent for longest, of those that are too many or
    // of those that hold too much. Null while there is room.
    stranger* surplus() const {
        constexpr size_t most = 4096, most_held = 8'000'000;
        if (all_.count() > most)
            return all_.first();
        if (held_ > most_held)
            for (stranger& one : all_)
                if (one.held_)
                    return &one;
        return nullptr;
    }

private:
    friend class stranger;

    list<stranger> all_;
    size_t held_ = 0;
};

inline void stranger::hold(size_t bytes) {
    if (among_)
        among_->held_ += bytes - std::exchange(held_, bytes);
}

} // namespace tarv_os

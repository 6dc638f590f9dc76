// Limits the connections of unauthenticated peers.
#pragma once

#include "common/lib/list.h"

#include <functional>
#include <utility>

namespace tarv_os {

class unauthenticated_peers;

// Base of a connection whose peer may be unauthenticated.
class unauthenticated_peer : public list_element {
public:
    ~unauthenticated_peer() { leave_unauthenticated(); }

    bool is_unauthenticated() const { return among_; }
    void leave_unauthenticated();          // the peer is authenticated, or the connection ends
    void record_activity();                // the peer has sent or read something
    void set_buffered_bytes(size_t bytes); // bytes of an unfinished message and of unread answers

private:
    friend class unauthenticated_peers;

    unauthenticated_peers* among_ = nullptr;
    size_t buffered_ = 0;
};

// Limits unauthenticated connections by number and by buffered bytes. The connection that has been
// silent for longest is closed first. To free memory, only connections with buffered bytes are
// closed.
class unauthenticated_peers {
public:
    // `end` closes a connection. It must not delete the object.
    explicit unauthenticated_peers(std::function<void(unauthenticated_peer&)> end)
        : end_(std::move(end)) {}

    void add(unauthenticated_peer& one) {
        one.leave_unauthenticated();
        one.among_ = this;
        all_.put_tail(one);
        end_surplus();
    }
    bool end_oldest() { // false if there is no connection
        unauthenticated_peer* oldest = all_.first();
        if (oldest)
            end(*oldest);
        return oldest;
    }

private:
    friend class unauthenticated_peer;

    void end(unauthenticated_peer& one) {
        one.leave_unauthenticated();
        end_(one);
    }
    void end_surplus() {
        constexpr size_t most = 4096, most_buffered = 8'000'000;
        while (all_.count() > most)
            end(*all_.first());
        for (auto next = all_.begin(); buffered_ > most_buffered && next != all_.end();)
            if (unauthenticated_peer& one = *next++; one.buffered_)
                end(one);
    }

    const std::function<void(unauthenticated_peer&)> end_;
    list<unauthenticated_peer> all_;
    size_t buffered_ = 0;
};

inline void unauthenticated_peer::leave_unauthenticated() {
    if (!among_)
        return;
    among_->buffered_ -= std::exchange(buffered_, 0);
    among_->all_.remove(*this);
    among_ = nullptr;
}

inline void unauthenticated_peer::record_activity() {
    if (!among_)
        return;
    among_->all_.remove(*this);
    among_->all_.put_tail(*this);
}

inline void unauthenticated_peer::set_buffered_bytes(size_t bytes) {
    if (!among_)
        return;
    among_->buffered_ += bytes - std::exchange(buffered_, bytes);
    among_->end_surplus();
}

} // namespace tarv_os

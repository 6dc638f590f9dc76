// Timers in the order in which they expire.
#pragma once

#include "common/lib/list.h"

#include <array>
#include <cstdint>

namespace tarv_os {

// A timer that the queue can hold. Its destructor removes it from the queue.
class queued_timer : public list_element {
    friend class timer_queue;
    uint64_t expiry_ = 0;
};

// A queue of timers. The time to start or stop a timer doesn't depend on the number of other
// timers. If several timers expire at the same tick, the one started last comes first.
class timer_queue {
public:
    uint64_t now() const { return now_; } // in ticks, without wrapping around

    void start(queued_timer& timer, uint32_t ticks); // restarts a running timer

    // Advances the time to the first timer that expires by the tick `until`, and removes that timer
    // from the queue. If there is none, advances to `until` itself and returns null.
    queued_timer* advance(uint64_t until);

    void reset(); // sets the time to 0, unless a timer is running

private:
    using slot = list<queued_timer>;
    slot& slot_of(const queued_timer& timer);

    uint64_t now_ = 0;
    // A timer is in the slot of the highest bit in which its expiry differs from the base, so each
    // slot holds only timers that expire after all those in lower slots. When the base reaches a
    // slot, its timers move to lower slots.
    uint64_t base_ = 0;          // never later than now_
    std::array<slot, 65> slots_; // the timer that was started last is at the head
};

} // namespace tarv_os

// Between two H.323 legs the peers hold one H.245 session with each other.
#pragma once

#include "common/lib/packet.h"
#include "common/os/event.h"

namespace tarv_os {

// What this leg's peer says to the other leg. Messages wait from collect() to flush(): they must
// not overtake the event that the call is about to deliver.
class h245_transit {
public:
    explicit h245_transit(serial& channel) : channel_(channel) {}

    void add(packet encoded) { messages_.put_tail(std::move(encoded)); }
    void send(); // what was added, unless messages have to wait
    void collect() { collecting_ = true; }
    void flush();

    // The other leg doesn't know its mode until the call has delivered its event.
    void set_other_leg_unaware(bool unaware) { other_leg_unaware_ = unaware; }
    // The peer has been paused, and won't tell its capabilities before it hears the other's.
    void send_stored(const packet& capability_set);
    void begin() { set_forwarded_ = false; }
    // False for a set that waits with the other messages, as an empty one always does.
    bool takes(const packet& capability_set, bool is_empty);

private:
    serial& channel_;
    queue messages_;
    bool collecting_ = false;
    bool other_leg_unaware_ = false;
    bool set_forwarded_ = false; // in place of the peer's next one
};

} // namespace tarv_os

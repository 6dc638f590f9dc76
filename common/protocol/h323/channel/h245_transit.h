// Forwarding of H.245 between two H.323 legs, whose peers share one H.245 session.
#pragma once

#include "common/lib/packet.h"
#include "common/os/event.h"

namespace tarv_os {

// Sends the messages of this leg's peer to the other leg. Between collect() and flush() they are
// held back, so that they arrive after the event that the call is about to deliver.
class h245_transit {
public:
    explicit h245_transit(serial& channel) : channel_(channel) {}

    void add(packet encoded) { messages_.put_tail(std::move(encoded)); }
    void send(); // sends the added messages, unless they have to wait
    void collect() { collecting_ = true; }
    void flush();

    // Set this while the other leg waits for the event with our peer's media. Until then,
    // capability sets are held back, too: several phones may ring, and the caller must get only the
    // codecs of the phone that answers.
    void set_other_leg_unaware(bool unaware) { other_leg_unaware_ = unaware; }
    // Sends the peer's stored capability set to the other leg before other messages: a paused peer
    // sends its capabilities only after receiving a set.
    void send_stored(const packet& capability_set);
    void begin() { set_forwarded_ = false; }
    // Sends the capability set to the other leg, unless a stored set was sent instead. Returns
    // false if the set must wait like other messages, which an empty set always does.
    bool try_forward(const packet& capability_set, bool is_empty);

private:
    serial& channel_;
    queue messages_;
    bool collecting_ = false;
    bool other_leg_unaware_ = false;
    bool set_forwarded_ = false; // a stored set was sent, so the peer's next set isn't forwarded
};

} // namespace tarv_os

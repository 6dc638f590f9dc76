// Who holds a call at the call logic: the listeners that an incoming one is offered to, and then
// its user.
#pragma once

#include "common/os/serial_ptr.h"
#include "common/protocol/h323/h323_forward.h"
#include "common/voip/sig_event.h"

namespace tarv_os {

// A part of the call. All listeners get the same offer, and the first to name a taker has the call.
class call_holder {
public:
    explicit call_holder(h323_call& call) : call_(call) {}

    void offer(const sig_event_setup& setup);
    // False when the call isn't offered to that one any more. No taker refuses.
    bool answer(const h323_call_user& listener, h323_call_user* taker, sig_event_accept& accept);
    void set_user(h323_call_user& user);
    void lose_user();

    h323_call_user* user() const; // null without one
    bool exists() const;
    void deliver(event e); // waits for whoever takes the call

private:
    bool is_offered() const { return !listeners_.empty(); }
    void offer_to(h323_call_user& listener, sig_event_setup setup);
    void hand_over(h323_call_user& taker);
    void refuse(sig_event_accept& accept);

    h323_call& call_;
    serial_ptr<h323_call_user> user_;
    std::vector<const h323_call_user*> listeners_; // each answers before it ends
    std::vector<event> held_;
};

} // namespace tarv_os

// A call's counterpart in the call layer: first the listeners that an incoming call is offered to,
// then its call user.
#pragma once

#include "common/os/serial_ptr.h"
#include "common/protocol/h323/h323_forward.h"
#include "common/voip/sig_event.h"

namespace tarv_os {

// Offers an incoming call to all listeners. The first listener that accepts it names the call user
// that gets the call.
class call_recipient {
public:
    explicit call_recipient(h323_call& call) : call_(call) {}

    void offer(const sig_event_setup& setup);
    // Handles a listener's answer to the offered call. The answer is a refusal if `accepting` is
    // null. Returns false if the call is no longer offered to this listener.
    bool answer(const h323_call_user& listener, h323_call_user* accepting,
                sig_event_accept& accept);
    void set_user(h323_call_user& user);
    void on_user_closed();

    h323_call_user* user() const; // null if there is none
    bool exists() const;
    void deliver(event e); // events wait here while the call is still offered

private:
    bool is_offered() const { return !listeners_.empty(); }
    void offer_to(h323_call_user& listener, sig_event_setup setup);
    void hand_over(h323_call_user& accepting);
    void refuse(sig_event_accept& accept);

    h323_call& call_;
    serial_ptr<h323_call_user> user_;
    // All exist: a listener answers before it is deleted.
    std::vector<const h323_call_user*> listeners_;
    std::vector<event> waiting_;
};

} // namespace tarv_os

// An incoming call while it is offered to the listeners of its signaling.
#pragma once

#include "common/os/serial_ptr.h"
#include "common/protocol/h323/h323_forward.h"
#include "common/voip/sig_event.h"

namespace tarv_os {

// A part of the call. All listeners get the same offer, and the first to name a taker has the call.
class call_offers {
public:
    explicit call_offers(h323_call& call) : call_(call) {}

    void offer(const sig_event_setup& setup);
    bool are_open() const { return !listeners_.empty(); }
    void hold(event e) { held_.push_back(std::move(e)); } // for whoever takes the call

    // False when the call isn't offered to that one any more. No taker refuses.
    bool answer(const h323_call_user& listener, h323_call_user* taker, sig_event_accept& accept);

private:
    void offer_to(h323_call_user& listener, sig_event_setup setup);
    void hand_over(h323_call_user& taker);
    void refuse(sig_event_accept& accept);

    h323_call& call_;
    std::vector<const h323_call_user*> listeners_; // each answers before it ends
    std::vector<event> held_;
};

} // namespace tarv_os

// The direction of a call's media, and its hold state.
#pragma once

#include "common/media/sdp/sdp.h"
#include "common/os/event.h"
#include "common/protocol/sip/sip_forward.h"

namespace tarv_os {

class sip_call_hold {
public:
    explicit sip_call_hold(sip_call& call) : call_(call) {}

    sdp::direction mode() const { return mode_; }
    void change_mode(sdp::direction next);
    void apply_to_channel(); // after each step of the exchange

    void peer_offers(sdp::direction offered);
    void peer_answers(sdp::direction answered);
    void peer_retrieves();
    void take_facility(const event& facility); // a hold or a retrieval by the call layer

    // How the peer was notified that the other party holds it. Its own offers don't change this.
    enum class notice : uint8_t {
        none,
        in_sdp,  // by "a=sendonly"
        by_hold, // by holding it here, too
    };
    notice told() const { return told_; }
    void note_told(notice what) { told_ = what; }
    void note_told(const text& sdp) { // the text may come from the holding party
        if (str::contains(sdp.view(), "a=sendonly"))
            told_ = notice::in_sdp;
        else if (told_ == notice::in_sdp && str::contains(sdp.view(), "a=sendrecv"))
            told_ = notice::none;
    }

    // The call layer's next offer ends the hold, whatever its media.
    void retrieve_with_offer() { offer_retrieves_ = true; }
    bool retrieves_with_offer() const { return offer_retrieves_; }
    bool take_retrieve() { return std::exchange(offer_retrieves_, false); }
    // The peer only sent when the call was put on hold. The call layer is notified if the peer also
    // receives after the retrieval.
    bool take_retrieve_notify() { return std::exchange(retrieve_notify_due_, false); }

private:
    void peer_holds();

    sip_call& call_;
    sdp::direction mode_ = sdp::direction::inactive;
    notice told_ = notice::none;
    bool offer_retrieves_ = false;
    bool retrieve_notify_due_ = false;
};

} // namespace tarv_os

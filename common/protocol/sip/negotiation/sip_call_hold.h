// In which direction the media of a call flow, and who holds whom.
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
    void apply_to_channel(); // the exchange of offer and answer has moved on

    void peer_offers(sdp::direction offered);
    void peer_answers(sdp::direction answered);
    void peer_retrieves();
    void take_facility(const event& facility); // a hold or a retrieval by the call layer

    // What the peer knows of the other party, who holds him. His own offers don't change that.
    enum class notice : uint8_t {
        none,
        in_sdp,  // "sendonly"
        by_hold, // he is held here, only to tell him so
    };
    notice told() const { return told_; }
    void note_told(notice what) { told_ = what; }
    void note_told(const text& sdp) { // which may come from him who holds
        if (str::contains(sdp.view(), "a=sendonly"))
            told_ = notice::in_sdp;
        else if (told_ == notice::in_sdp && str::contains(sdp.view(), "a=sendrecv"))
            told_ = notice::none;
    }

    // The next offer ends a hold, whatever else it says.
    void retrieve_with_offer() { offer_retrieves_ = true; }
    bool take_retrieve() { return std::exchange(offer_retrieves_, false); }
    // It was put on hold while the peer only sent: its retrieval must tell the call layer so.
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

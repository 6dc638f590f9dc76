// The direction of a call's media, and its hold state. Which side holds the call decides what we
// offer (sip_call_sdp::direction_now):
//
//                                the peer holds
//     the call layer holds       no         by "sendonly"    by "inactive"
//     no                         sendrecv   recvonly         inactive
//     by FTY_HOLD_NOTIFY         sendonly   see below        inactive
//     by FTY_REMOTE_HOLD         inactive   inactive         inactive
//
// - After FTY_HOLD_NOTIFY and "sendonly", the first of the two decides: sendonly or recvonly.
// - A later offer of "sendrecv" by the peer ends the effect of FTY_HOLD_NOTIFY.
// - A peer that is on hold ends its own hold with "recvonly".
// - Options change what the call layer's hold offers: hold_as_sendonly and hold_with_zero_addr for
//   FTY_REMOTE_HOLD, and /hold-notify-as-inactive for FTY_HOLD_NOTIFY.
// - New SDP text from the call layer keeps its own direction.
// - The offer in response to an offerless re-INVITE is always "sendrecv".
// - An answer is limited to what the peer's offer allows (sip_session_streams::fit).
#pragma once

#include "common/media/sdp/sdp.h"
#include "common/os/event.h"
#include "common/protocol/sip/sip_forward.h"

namespace tarv_os {

class sip_call_hold {
public:
    explicit sip_call_hold(sip_call& call) : call_(call) {}

    sdp::direction mode() const { return mode_; }
    bool is_held_by_peer() const;
    bool is_mutual() const;     // both sides have closed their media
    bool peer_holds_on() const; // both sides have held the call, and only the peer still does
    void change_mode(sdp::direction next);
    void apply_to_channel(); // sets the channel's direction; due after each step of the exchange

    void peer_offers(sdp::direction offered);
    void peer_answers(sdp::direction answered);
    void peer_retrieves();
    void restore(sdp::direction before); // the peer's offer has been refused
    void peer_sends() { peer_knows_hold_ = app_hold_ != app_hold::none; }
    void on_facility(const event& facility); // handles a hold or a retrieval by the call layer
    void on_new_party() { app_hold_ = app_hold::none; } // the party that held the peer has left

    // How we notified the peer that the other party holds the call. Offers of the peer don't change
    // this.
    enum class notice : uint8_t {
        none,
        in_sdp,  // by "a=sendonly" in our SDP
        by_hold, // by a hold of our own
    };
    notice hold_notice() const { return hold_notice_; }
    void set_hold_notice(notice what) { hold_notice_ = what; }
    void set_hold_notice(const text& sdp) { // `sdp` may come from the holding party
        if (str::contains(sdp.view(), "a=sendonly"))
            hold_notice_ = notice::in_sdp;
        else if (hold_notice_ == notice::in_sdp && str::contains(sdp.view(), "a=sendrecv"))
            hold_notice_ = notice::none;
    }

    // The call layer's next offer ends the hold, whatever its media.
    void retrieve_with_offer() { offer_retrieves_ = true; }
    bool retrieves_with_offer() const { return offer_retrieves_; }
    bool clear_due_retrieval() { return std::exchange(offer_retrieves_, false); }
    // The peer was only sending when the call was put on hold. The call layer is notified if the
    // peer also receives after the retrieval.
    bool clear_due_retrieve_notify() { return std::exchange(retrieve_notify_due_, false); }

private:
    void peer_holds();
    void held_peer_retrieves();

    // How the call layer holds the peer, whether or not the peer holds the call, too.
    enum class app_hold : uint8_t { none, notified, requested };

    sip_call& call_;
    sdp::direction mode_ = sdp::direction::inactive;
    app_hold app_hold_ = app_hold::none;
    // The call layer has held the peer, which hasn't offered to send since that hold ended.
    bool peer_knows_hold_ = false;
    notice hold_notice_ = notice::none;
    bool offer_retrieves_ = false;
    bool retrieve_notify_due_ = false;
};

} // namespace tarv_os

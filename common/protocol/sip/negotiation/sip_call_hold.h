// The two holds of a call. The peer may hold it, and the call layer may hold the peer, each without
// the other. What we offer, what the channel does and what the call layer is told follow from both:
//
//                                 the peer holds
//     the call layer holds        no         by notice    by request
//     no                          sendrecv   recvonly     inactive
//     by notice                   sendonly   recvonly     inactive
//     by request                  inactive   inactive     inactive
//
// A hold by notice is FTY_HOLD_NOTIFY and "sendonly": the held party may hear music. A hold by
// request is FTY_REMOTE_HOLD and "inactive".
//
// - A party that is on hold limits its media, too, and that is no hold. So an offer of "sendonly"
//   doesn't count after FTY_HOLD_NOTIFY, and no offer does after FTY_REMOTE_HOLD.
// - The offer that ends the call layer's hold is "sendrecv", because only the answer tells whether
//   the peer still holds the call.
// - A peer that offers "sendrecv" in spite of FTY_HOLD_NOTIFY gets that as an answer. A peer that
// is
//   on hold ends its own hold with "recvonly".
// - Options change what the call layer's hold offers: hold_as_sendonly and hold_with_zero_addr for
//   FTY_REMOTE_HOLD, and /hold-notify-as-inactive for FTY_HOLD_NOTIFY.
// - New SDP text from the call layer keeps its own direction.
// - The offer in response to an offerless re-INVITE is always "sendrecv".
// - An answer is limited to what the peer's offer allows (sip_session_streams::fit).
#pragma once

#include "common/media/sdp/sdp.h"
#include "common/os/event.h"
#include "common/protocol/sip/sip_forward.h"

#include <utility>

namespace tarv_os {

class sip_call_hold {
public:
    explicit sip_call_hold(sip_call& call) : call_(call) {}

    sdp::direction mode() const { return mode_; } // the direction of our audio
    bool is_held_by_peer() const { return peer_holds_ != hold::no; }
    bool is_mutual() const { // both sides have closed their media
        return peer_holds_ == hold::by_request && app_holds_ == hold::by_request;
    }
    bool peer_holds_on() const; // both sides have held the call, and only the peer still does
    void change_mode(sdp::direction next);
    void follow_holds() { change_mode(mode_of_holds()); }
    void apply_to_channel(); // sets the channel's direction; due after each step of the exchange

    // ---- The peer holds and retrieves

    void peer_offers(sdp::direction offered);
    void peer_answers(sdp::direction answered);
    void peer_sends() { peer_knows_hold_ = app_holds_ != hold::no; }
    void peer_retrieves();      // ends a hold by request, and doesn't change the direction
    void peer_joins_parties();  // ends a hold by notice: the peer transfers the call
    bool take_late_retrieval(); // the peer's hold by notice has ended during the call layer's hold

    // The peer's offer may hold or retrieve the call. If the offer is refused, that doesn't count.
    void save() { before_ = {peer_holds_, mode_}; }
    void restore();

    // ---- The call layer holds and retrieves

    void on_facility(const event& facility);
    void on_new_party() { app_holds_ = hold::no; } // the party that held the peer has left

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

private:
    enum class hold : uint8_t { no, by_notice, by_request };

    sdp::direction mode_of_holds() const;
    void peer_holds(hold how);
    void peer_offers_to_talk();
    void held_peer_retrieves();

    sip_call& call_;
    hold peer_holds_ = hold::no, app_holds_ = hold::no;
    sdp::direction mode_ = sdp::direction::inactive;
    struct {
        hold peer_holds = hold::no;
        sdp::direction mode = sdp::direction::inactive;
    } before_;
    // The call layer has held the peer, which hasn't offered to send since that hold ended.
    bool peer_knows_hold_ = false;
    notice hold_notice_ = notice::none;
    bool offer_retrieves_ = false;
};

} // namespace tarv_os

// The two holds of a call. The peer may hold it, and the call layer may hold the peer, each without
// the other. The direction of our audio follows from what both do:
//
//                         the peer
//     the call layer      accepts    talks      only listens   holds by notice   holds by request
//     talks               sendrecv   sendrecv   sendonly       recvonly          inactive
//     only sends          sendonly   sendonly   sendonly       sendonly          inactive
//     holds by notice     sendonly   sendrecv   sendonly       recvonly          inactive
//     holds by request    inactive   inactive   inactive       inactive          inactive
//
// A hold by notice is FTY_HOLD_NOTIFY and "sendonly": the held party may hear music. A hold by
// request is FTY_REMOTE_HOLD and "inactive". The call states "suspended" and "holding" also follow
// from the holds by request.
//
// - A party on hold limits its media, too, which is no hold. So its answers don't count, nor its
//   offers of "inactive" after FTY_REMOTE_HOLD, unless it has offered "sendrecv" meanwhile. Only an
//   offer of "sendonly" is always a hold.
// - Only the peer's answer tells whether it still holds the call after the call layer's retrieval,
//   so that retrieval offers "sendrecv", unless the peer holds by notice.
// - If a peer offers "sendrecv" in spite of FTY_HOLD_NOTIFY, the answer is "sendrecv", unless the
//   holding party has closed or paused its media.
// - A held peer ends its own hold with "recvonly".
// - Options change what the call layer's hold offers: hold_as_sendonly and hold_with_zero_addr for
//   FTY_REMOTE_HOLD, and /hold-notify-as-inactive for FTY_HOLD_NOTIFY. With
//   /take-sendonly-as-inactive, the peer's "sendonly" is a hold by request, too.
// - New SDP text from the call layer keeps its own direction.
// - The offer in response to an offerless re-INVITE is "sendrecv", but with ICE it keeps the hold.
// - An answer is limited to what the peer's offer allows (sip_session_streams::fit). To change only
//   what answers say, change it there: the directions here are also the state of the two holds.
#pragma once

#include "common/media/sdp/sdp.h"
#include "common/os/event.h"
#include "common/protocol/sip/sip_forward.h"

#include <utility>

namespace tarv_os {

class sip_call_hold {
public:
    explicit sip_call_hold(sip_call& call) : call_(call) {}

    sdp::direction mode() const; // the direction of our audio
    // The direction as if the peer didn't hold the call.
    sdp::direction mode_of_own_hold() const;
    bool is_held_by_peer() const { return is_hold(peer_); }
    bool holds_peer() const { return app_holds() != hold::no; } // the call layer does
    // Both parties have closed their media, so an offer of the peer is answered without the other.
    bool is_mutual() const {
        return peer_ == peer::holds_by_request && app_holds() == hold::by_request;
    }
    // The other party offers media while the peer, which it has held before, still holds the call.
    // The peer's media are closed then.
    bool peer_holds_on() const {
        return peer_ == peer::holds_by_request && app_holds() != hold::by_request && peer_was_held_;
    }
    // The other party no longer holds the peer, which may not know that yet. A pause doesn't count:
    // the peer's own retrieval ends it, too.
    bool peer_may_miss_retrieval() const {
        return peer_was_held_ && (has_new_party_ || app_ == hold::no);
    }
    void apply_to_channel(); // sets the channel's direction; due after each step of the exchange

    // ---- The peer holds and retrieves

    // True if this offer begins or ends a hold although its direction isn't new. The peer may have
    // described the same before in an answer, which tells less than an offer.
    bool is_changed_by(sdp::direction offered) const;
    void peer_offers(sdp::direction offered);
    void peer_answers(sdp::direction answered);
    // The peer has described "sendrecv", so an earlier hold of the call layer no longer matters.
    void peer_sends_and_receives() { peer_was_held_ = app_holds() != hold::no; }
    // Notifies the call layer of the end of a hold by request, because the peer transfers the call.
    // The peer's media stay closed.
    void report_retrieval();
    void peer_joins_parties(); // ends a hold by notice, because the peer transfers the call
    // Call this after the peer's answer. If the peer held the call by notice, but has now accepted
    // "sendrecv", it has retrieved the call.
    void report_retrieval_by_answer();

    // The peer's request may hold or retrieve the call. If it is refused, that doesn't count.
    void save() { before_ = {peer_, asks_peer_, offer_retrieves_}; }
    void restore();

    // ---- The call layer holds and retrieves

    void on_facility(const event& facility); // for the other party
    // A program of the peer's user holds the call, too, by a pause of its channel. Each of the two
    // holds lasts until its own end.
    void begin_pause();
    void end_pause();
    bool is_paused() const { return is_paused_; }
    // The open INVITE doesn't tell the peer of the pause, so another one must follow.
    void signal_pause_later() { pause_is_due_ = true; }
    bool has_due_pause() const { return pause_is_due_; }
    // The call layer has described its media. Without an address it can only send.
    void app_describes(bool receives);
    // A transfer has replaced the other party. The new one doesn't hold the peer, but the direction
    // stays until one side changes it.
    void on_new_party() { has_new_party_ = true; }
    bool has_new_party() const { return has_new_party_; }
    // The peer has answered an offer of its new party. That party may limit its media from now on.
    void peer_answers_new_party() { has_new_party_ &= app_ != hold::no; }
    void notify_new_party() const; // notifies it that the peer holds

    // How the peer was last notified of the call layer's hold. After a transfer the new party
    // doesn't hold the call, but the peer hasn't been notified of that yet.
    enum class notice : uint8_t {
        none,
        in_sdp,  // by "a=sendonly" in our SDP
        by_hold, // by a hold of our own
    };
    notice hold_notice() const { return hold_notice_; }
    void set_hold_notice(notice what) { hold_notice_ = what; }
    // Only for SDP with an offer or answer of the call layer. An answer that repeats its earlier
    // media doesn't count: even if it says "sendrecv", FTY_RETRIEVE_NOTIFY still sends a re-INVITE.
    void set_hold_notice(const text& sdp) { // `sdp` may come from the holding party
        if (hold_notice_ == notice::by_hold)
            return; // only a retrieval of our own ends that hold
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
    enum class peer : uint8_t {
        accepts, // has offered nothing since the last hold or retrieval
        talks,   // has offered "sendrecv" since then
        only_listens,
        holds_by_notice,
        holds_by_request,
    };
    static bool is_hold(peer what) { return what >= peer::holds_by_notice; }
    bool limits_media_on_hold() const; // if so, the peer's offer of "inactive" is no hold
    bool begins_hold_by_notice(sdp::direction offered) const; // false if it only repeats the hold

    hold app_holds() const { return with_pause(has_new_party_ ? hold::no : app_); }
    hold with_pause(hold by_other_party) const;
    void peer_does(peer what);
    void follow_change(sdp::direction before); // call this after each change of what one side does;
                                               // `before` is the former mode()
    void peer_holds(peer how);
    void peer_offers_to_talk();
    void held_peer_retrieves();

    sip_call& call_;
    peer peer_ = peer::accepts;
    hold app_ = hold::no;
    bool is_paused_ = false, pause_is_due_ = false;
    bool has_media_ = false;   // false: no side has described its media yet, so none flow
    bool app_receives_ = true; // false: the call layer has given no address, or plays music
    bool asks_peer_ = false; // the call layer has retrieved the call; does the peer still hold it?
    bool has_new_party_ = false;
    struct {
        peer what = peer::accepts;
        bool is_asked = false;
        bool offer_retrieves = false;
    } before_;
    // The call layer has held the peer. Until the peer describes "sendrecv" after the end of that
    // hold, it may still limit its media.
    bool peer_was_held_ = false;
    notice hold_notice_ = notice::none;
    bool offer_retrieves_ = false;
};

} // namespace tarv_os

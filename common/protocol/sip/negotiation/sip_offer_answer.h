// The exchange of offer and answer between the peer and the call layer (RFC 3264). All other code
// reports events to it. Its rules are the table in sip_offer_answer.cpp. What an offer or answer of
// the call layer means in each state is in the tables of sip_app_command_rules.cpp.
#pragma once

#include "common/protocol/sip/description/channels_descriptor.h"
#include "common/protocol/sip/message/sip_tables.h"
#include "common/protocol/sip/sip_forward.h"

namespace tarv_os {

struct sip_descriptions;

// The peer describes its media in SDP, the call layer ("app") in channels. An offer or answer of
// one side is received here first, and then passed on to the other. The states are in the order of
// an exchange, in pairs: for an offer of the peer, and for one of the call layer.
enum class sip_exchange : uint8_t {
    idle,             // no exchange is open
    peer_must_offer,  // the peer is asked for an offer
    app_must_offer,   // the call layer must make an offer
    peer_offered,     // the peer's offer will be given to the call layer
    app_offered,      // the call layer's offer will be sent to the peer
    app_must_answer,  // the call layer has the peer's offer
    peer_must_answer, // the peer has the call layer's offer
    app_answered,     // the call layer's answer will be sent to the peer
    peer_answered,    // the peer's answer will be given to the call layer
};

enum class sip_exchange_event : uint8_t {
    // Events caused by the peer:
    peer_offers, // the peer makes an offer in an INVITE or UPDATE
    // The peer answers our offerless INVITE with an offer, or we assume one because it is missing.
    peer_offers_in_response,
    peer_answers,
    peer_requests_offer, // the peer sends an offerless INVITE
    peer_offers_first,   // the peer makes an offer before the call layer's offer was sent
    peer_wins_glare,     // both INVITEs got 491, and the peer retries first
    peer_refuses_srtp,
    peer_moves_media,     // the peer's answer to a retrieval may have a new media address
    another_fork_answers, // our INVITE rang several phones, and another one answers

    // Events caused by the call layer:
    app_offers,
    app_answers,
    app_requests_offer,
    app_will_offer, // the call layer has new media, so earlier descriptions don't count
    app_closes_media,
    call_is_forwarded,
    call_is_redirected,

    // A description was passed on to the call layer ("given") or to the peer ("sent"):
    offer_given,
    answer_given,
    offer_sent,
    answer_sent,

    invite_lacks_offer, // our first INVITE goes out before the call layer offers
    exchange_ends,
};

// The states of offer and answer, whichever side offers: "media_state" in traces.
enum class sip_media_state : uint8_t {
    idle,
    await_offer,
    offer_received,
    await_answer,
    answer_received,
};

class sip_offer_answer {
public:
    sip_offer_answer(sip_call& call, sip_descriptions& descriptions)
        : call_(call), descriptions_(descriptions) {}

    // Changes the state as the table in sip_offer_answer.cpp says. Returns false, and keeps the
    // state, if the event doesn't fit the state.
    bool accept(sip_exchange_event what);
    // Must be called when the peer has been sent an offer or answer, if one was due.
    void description_sent();
    // Only notes which side made an offer that needs no exchange, such as a hold.
    void set_offerer(sip_side offerer);

    sip_exchange state() const { return state_; }
    bool is(sip_exchange state) const { return state_ == state; }
    bool is_one_of(sip_set<sip_exchange> states) const { return states.has(state_); }
    bool is_idle() const { return state_ == sip_exchange::idle; }
    // True if the peer waits for an offer, an answer or an offerless INVITE.
    bool owes_peer() const {
        return is_one_of(
            {sip_exchange::app_offered, sip_exchange::app_answered, sip_exchange::peer_must_offer});
    }
    bool awaits_peer() const {
        return is_one_of({sip_exchange::peer_must_offer, sip_exchange::peer_must_answer});
    }
    bool awaits_app() const {
        return is_one_of({sip_exchange::app_must_offer, sip_exchange::app_must_answer});
    }
    sip_media_state media_state() const;

private:
    void change_state(sip_exchange next, const char* reason);

    sip_call& call_;
    sip_descriptions& descriptions_; // each description has its role in the exchange
    sip_exchange state_ = sip_exchange::idle;
};

} // namespace tarv_os

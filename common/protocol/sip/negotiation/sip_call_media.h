// The exchange of offer and answer (RFC 3264) between the network and the call layer.
#pragma once

#include "common/protocol/sip/negotiation/channels_descriptor.h"
#include "common/protocol/sip/negotiation/sip_session_streams.h"
#include "common/protocol/sip/sip_forward.h"
#include "common/protocol/sip/transport/sip_protocol.h"

#include <array>

namespace tarv_os {

// An exchange runs through these in order. "Received" ones have not been handed on yet.
enum class sip_media_state : uint8_t {
    idle,
    await_offer,
    offer_received,
    await_answer,
    answer_received,
};

// Who begins the handshakes of DTLS, when the peer leaves it open. Between the same two places both
// sides keep their parts. Elsewhere it is who answers, as H.323 phones do.
class sip_handshake_parts {
public:
    void agree(channels_descriptor& peer, const channels_descriptor& own);
    void keep(sdp::wording& of_peer);

private:
    std::array<sip_socket_addr, 2> places_;
    bool peer_begins_ = false;
};

// What both sides of a call have said of their media. Only the parts that negotiate write it.
struct sip_descriptions {
    channels_descriptor net{sip_side::network};
    channels_descriptor net_before{sip_side::network}; // its last offer
    channels_descriptor app{sip_side::app};
    sip_handshake_parts handshakes;
    sip_session_streams streams;        // as the peer has said last
    sip_session_streams streams_before; // for when that is refused
    bool message_session = false;       // instant messages in place of media
    channels agreed;                    // what the peer had said when both sides agreed last

    void clear() {
        net.clear();
        app.clear();
    }
};

// Where the exchange of a call stands, and what moves it on when a side says nothing. What they do
// say comes by way of sip_call_sdp and sip_app_media; with both there, sip_media_agreement follows.
class sip_call_media {
public:
    sip_call_media(sip_call& call, sip_descriptions& said) : call_(call), said_(said) {}

    const channels_descriptor& net() const { return said_.net; }
    const channels_descriptor& app() const { return said_.app; }

    sip_media_state state() const { return state_; }
    bool is_idle() const { return state_ == sip_media_state::idle; }
    // In that state, and what it speaks of is that side's: is(await_answer, network) waits for the
    // network's answer.
    bool is(sip_media_state state, sip_side whose) const;
    bool awaits_peer() const;          // its offer or its answer
    bool awaits_app() const;           // the same of the call layer
    bool peer_insists_on_srtp() const; // it has offered sound, but none in the clear

    // A step back, other than to idle, needs a reason.
    void change_state(sip_media_state next, const char* reason = nullptr);
    void set_offerer(sip_side offerer); // and the other side answers
    void await_app_offer();             // what both sides have said is forgotten
    void offer_mode();                  // the next offer is the last one in another direction
    // The call layer's offer or answer has left for the network. Nothing in other states.
    void offer_sent();
    void answer_sent();

    // For a peer that has said nothing usable: the coder is its offer or its answer, whichever is
    // awaited. False when neither is.
    bool speak_for_peer(const coder_entry& coder);
    void speak_for_silent_peer();
    void speak_for_app();       // the peer gets its own first coder back
    void abandon_exchange();    // one that awaits the peer, without a word to the call layer
    void withdraw_peer_offer(); // its re-INVITE was cancelled: all is as it was before
    void extend_peer_offer(const coder_entry& coder);

    // The offer was refused. False: it had no keys to drop.
    bool offers_srtp() const { return said_.app.record.key.suite != srtp_suite::none; }
    void drop_srtp() { said_.app.drop_srtp(); }
    // An offer that the peer has asked for can't be refused, so it keeps a plain call plain.
    void keep_asked_offer_plain();
    void move_local_media(const ip_addr& from, const ip_addr& to);
    void forget_app() { said_.app.clear(); } // so that nothing passes for a repetition
    void forget_both() { said_.clear(); }

private:
    sip_call& call_;
    sip_descriptions& said_;
    sip_media_state state_ = sip_media_state::idle;
};

} // namespace tarv_os

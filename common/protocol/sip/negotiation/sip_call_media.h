// Offer and answer (RFC 3264) between the SDP of the network and the channels of the call layer.
#pragma once

#include "common/media/sdp/sdp.h"
#include "common/os/timer.h"
#include "common/protocol/sip/negotiation/channels_descriptor.h"
#include "common/protocol/sip/negotiation/sip_media_events.h"
#include "common/protocol/sip/sip_forward.h"
#include "common/protocol/sip/transaction/sip_tac.h"

namespace tarv_os {

// An exchange runs through these in order. "Received" ones have not been handed on yet.
enum class sip_media_state : uint8_t {
    idle,
    await_offer,
    offer_received,
    await_answer,
    answer_received,
};

// The part of a call that negotiates its media: what both sides have said, and where their exchange
// stands. Its functions stand in negotiation/: its state in sip_call_media.cpp, SDP in
// sip_call_media_sdp.cpp, channels from the call layer in sip_call_media_in.cpp and towards it in
// sip_call_media_out.cpp, who answers an offer in sip_call_media_answer.cpp.
class sip_call_media {
public:
    sip_call_media(sip_call& call, context_t timer_context);
    ~sip_call_media();

    // ---- Where the exchange stands

    sip_media_state state() const { return state_; }
    bool is_idle() const { return state_ == sip_media_state::idle; }
    // In that state, and what it speaks of is that side's: is(await_answer, network) waits for the
    // network's answer.
    bool is(sip_media_state state, sip_side whose) const;

    // A step back, other than to idle, needs a reason.
    void change_state(sip_media_state next, const char* reason = nullptr);
    void set_offerer(sip_side offerer); // and the other side answers
    void await_app_offer();             // what both sides have said is forgotten
    void offer_mode();                  // the next offer is the last one in another direction
    // The call layer's offer or answer has left for the network. Nothing in other states.
    void offer_sent();
    void answer_sent();
    void on_timer();
    void stop_timer() { timer_.stop(); }

    // ---- What has been agreed

    const channels_descriptor& net() const { return net_; }
    const channels_descriptor& app() const { return app_; }
    channels_type app_type() const { return app_type_; } // LOCAL, REMOTE or RELAY once it is known
    bool app_is_local() const { return media_end_here(app_type_); }
    const channels_descriptor& last_app_offer() const { return app_offer_; }
    // What to say in place of a peer that has said nothing: the channel's coder, else G.711.
    coder_entry current_coder() const;

    // ---- The network's side

    enum class sdp_carrier : uint8_t { request, provisional, success, ack };
    enum class sdp_result : uint8_t { rejected, handled, no_change, unusable };
    sdp_result decode_session_description(const char* description, sdp_carrier carrier,
                                          sip_reinvite_reason reason);
    text encode_session_description(); // none without coders
    text app_sdp();                    // the call layer's own text, else a fresh encoding
    bool awaits_peer() const;          // its offer or its answer
    // For a peer that has said nothing usable: the coder is its offer or its answer, whichever is
    // awaited. False when neither is.
    bool speak_for_peer(const coder_entry& coder);
    void speak_for_silent_peer();
    void abandon_exchange();    // one that awaits the peer, without a word to the call layer
    void withdraw_peer_offer(); // its re-INVITE was cancelled: all is as it was before
    // The offer was refused. False: it had no keys to drop.
    bool offers_srtp() const { return app_.record.key.suite != srtp_suite::none; }
    void drop_srtp() { app_.drop_srtp(); }
    void offer_audio_alone(); // without the switch to T.38
    void extend_peer_offer(const coder_entry& coder);

    // ---- The call layer's side

    // What an event says of media enters the exchange. The event that must come before this one can
    // pass, or null.
    const event_type* take(event& e);
    // What the exchange has for the call layer joins an event on its way there. False: the event
    // was to bring channels, and there are none.
    bool complete(event& e);
    call_media channels_out(); // without channels when there is nothing to give
    void give_channels();      // SIG_CHANNELS, filled from channels_out() when it passes

    // Starts the timer. An early answer goes into a 183 or a PRACK.
    enum class answer_due : uint8_t { early, final };
    void postpone_sdp_answer(answer_due due);
    bool early_answer_due() const { return early_answer_due_; }
    bool take_early_answer_due() { return std::exchange(early_answer_due_, false); }
    // The peer's switch to T.38 has failed: it gets 488.
    bool take_refusal() { return std::exchange(refuses_fax_, false); }

    void replace_refused_offer(); // by channels that were postponed

    // ---- When the call layer moves the call

    void channel_unpause();
    void channel_unpaused(); // what the call layer has said so far is of media that have ended
    // Completes an answer that is still due. True when the call can be transferred now.
    bool prepare_transfer();
    void offer_music(); // all that was said is forgotten, and the peer only listens

    // ---- Media that end here, or are relayed

    void move_local_media(const ip_addr& from, const ip_addr& to);

    // ---- Instant messages in place of media

    void begin_message_session(const sip_socket_addr& local);
    bool is_message_session() const { return message_session_; }

private:
    friend class sip_sdp_intake;      // the steps of decode_session_description()
    friend class sip_channels_intake; // and of take()

    sdp::options sdp_options() const;

    enum class intake : uint8_t { nothing, processed, awaits_ports };
    intake channels_in(const private_event_media& given);
    const event_type* await_first_offer(const packet& request);
    void fill(call_media& media);
    call_media hand_out(channels_command command, const channels& record) const;
    channels active_channels() const;
    void channels_updated();
    void coders_selected(const channels_descriptor& offer, const channels_descriptor& answer);
    bool revert_fax_switch(const channels_descriptor& offer);
    void revert_exchange();
    void answer_for_app();
    void acknowledge_for_app();

    sip_call& call_;
    sip_media_state state_ = sip_media_state::idle;
    sys_timer timer_;

    channels_descriptor net_{sip_side::network};
    channels_descriptor net_before_{sip_side::network}; // its last offer
    channels_descriptor app_{sip_side::app};
    channels_descriptor app_offer_{sip_side::app}; // its last PROPOSAL
    channels_type app_type_ = channels_type::none;
    std::vector<coder_entry> agreed_app_coders_; // of the last exchange that found a coder

    bool message_session_ = false;
    bool early_answer_due_ = false;
    bool refuses_fax_ = false;
    bool app_event_had_sdp_ = false;  // the last one of the call layer
    bool answer_as_proposal_ = false; // the call layer has asked for an offer
    bool withhold_answer_ = false;    // the call layer has chosen already
    bool offer_collision_ = false;    // its offer stands for the answer
    bool answer_has_crossed_ = false; // which it gives all the same, when it gets the peer's offer
    bool app_has_no_address_ = false; // which is why this side only sends
    bool media_moved_ = false;        // its next channels are news, whatever they say
};

} // namespace tarv_os

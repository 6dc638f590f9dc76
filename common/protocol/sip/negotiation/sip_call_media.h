// Offer and answer (RFC 3264) between the SDP of the network and the channels of the call layer.
#pragma once

#include "common/media/sdp/sdp.h"
#include "common/os/timer.h"
#include "common/protocol/sip/negotiation/channels_descriptor.h"
#include "common/protocol/sip/sip_forward.h"
#include "common/protocol/sip/transaction/sip_tac.h"
#include "common/voip/sig_event.h"

namespace tarv_os {

// Channels of the call layer that come back to their call later, by way of the call object.
struct private_event_media {
    static constexpr event_type type{0x2100, "PRIVATE_MEDIA"};
    packet channels;
    channels_command command = channels_command::none;
    packet sdp;
    void trace(trace_text& out) const;
};

// An exchange runs through these in order. "Received" ones have not been handed on yet.
enum class sip_media_state : uint8_t {
    idle,
    await_offer,
    offer_received,
    await_answer,
    answer_received,
};

// The half of a call that negotiates its media. Its functions stand in negotiation/: state and
// directions in sip_call_media.cpp, SDP in sip_call_media_sdp.cpp, channels from the call layer in
// sip_call_media_in.cpp and towards it in sip_call_media_out.cpp.
class sip_call_media {
public:
    // ---- Where the exchange stands

    sip_media_state media_state() const { return media_state_; }
    sdp::direction media_mode() const { return media_mode_; }
    bool media_idle() const { return media_state_ == sip_media_state::idle; }
    // In that state, and what it speaks of is that side's: media_is(await_answer, network) waits
    // for the network's answer.
    bool media_is(sip_media_state state, sip_side whose) const;
    bool app_is_local() const { return media_end_here(app_type); }

    // A step back, other than to idle, needs a reason.
    void change_media_state(sip_media_state next, const char* reason = nullptr);
    void set_offerer(sip_side offerer); // and the other side answers
    void await_app_offer();             // what both sides have said is forgotten
    // The call layer's offer or answer has left for the network. Nothing in other states.
    void offer_sent();
    void answer_sent();

    // ---- Hold and retrieve

    void change_media_mode(sdp::direction next);
    void apply_remote_offer_mode(sdp::direction offered);
    void do_hold_facility(const event& facility); // of the call layer
    void do_remote_retrieve();

    // ---- The network's side

    enum class sdp_carrier : uint8_t { request, provisional, success, ack };
    enum class sdp_result : uint8_t { rejected, handled, no_change, unusable };
    sdp_result decode_session_description(const char* description, sdp_carrier carrier,
                                          sip_reinvite_reason reason);
    text encode_session_description(); // none without coders
    text app_sdp();                    // the call layer's own text, else a fresh encoding
    // What to say in place of a peer that has said nothing: the channel's coder, else G.711.
    coder_entry current_coder() const;
    bool awaits_peer() const; // its offer or its answer
    // For a peer that has said nothing usable: the coder is its offer or its answer, whichever is
    // awaited. False when neither is.
    bool speak_for_peer(const coder_entry& coder);
    void abandon_exchange(); // one that awaits the peer, without a word to the call layer

    // ---- The call layer's side

    call_media channels_out(); // without channels when there is nothing to give
    void give_channels();      // SIG_CHANNELS, filled from channels_out() when it passes

    // Starts the media timer. An early answer goes into a 183 or a PRACK.
    enum class answer_due : uint8_t { early, final };
    void postpone_sdp_answer(answer_due due);
    // Hands those that had to wait back to the call; false for none. The name is for the trace.
    bool resume_postponed_app_channels(const char* handler = nullptr);
    void drop_postponed_app_channels() { postponed_app_channels.reset(); }
    void get_remote_answer(); // its last offer comes again, as its answer

    // ---- When the call layer moves the call

    void channel_unpause();
    void channel_unpaused(); // what the call layer has said so far is of media that have ended
    // Completes an answer that is still due. True when the call can be transferred now.
    bool prepare_transfer();

    // ---- Media that end here, or are relayed

    void re_key();
    bool use_mapped_media_addr_port(); // the peer must be told the ports outside of the NAT
    void send_media_path_info();       // SIG_MEDIA_INFO

    channels_descriptor channels_net{sip_side::network};
    channels_descriptor channels_net_backup{sip_side::network}; // before its last offer
    channels_descriptor channels_app{sip_side::app};
    channels_descriptor channels_app_offer{sip_side::app}; // its last PROPOSAL
    channels_type app_type = channels_type::none; // LOCAL, REMOTE or RELAY once it is known
    std::optional<private_event_media> postponed_app_channels;
    int mips = 0; // the processing budget that it holds for media security

    bool message_session = false;      // its SDP offers instant messages
    bool early_media_pending = false;  // the answer that is due is an early one
    bool reject_modifications = false; // the peer's switch to T.38 has failed: it gets 488
    bool retrieve_notify_due = false;  // it was put on hold while the peer only sent

protected:
    sip_call_media(sip_call& call, serial& timer_owner, context_t timer_context);
    ~sip_call_media() = default;

    enum class intake : uint8_t { nothing, processed, awaits_ports };
    intake channels_in(const packet& channels, channels_command command, const packet& sdp);
    void on_media_timer();
    void stop_media_timer() { media_timer_.stop(); }
    void free_mips();

    bool app_event_had_sdp_ = false; // the last one of the call layer

private:
    friend class sip_sdp_intake;      // the steps of decode_session_description()
    friend class sip_channels_intake; // and of channels_in()

    void apply_direction();
    void apply_remote_answer_mode(sdp::direction answered);
    void do_remote_hold();
    sdp::options sdp_options() const;

    call_media hand_out(channels_command command, const channels& record) const;
    channels active_channels() const;
    void channels_updated();
    void coders_selected(const channels_descriptor& offer, const channels_descriptor& answer);
    bool revert_fax_switch(const channels_descriptor& offer);
    void revert_exchange();
    void answer_for_app();
    void acknowledge_for_app();

    sip_call& call_;
    sip_media_state media_state_ = sip_media_state::idle;
    sdp::direction media_mode_ = sdp::direction::inactive;
    sys_timer media_timer_;

    std::vector<coder_entry> agreed_app_coders_; // of the last exchange that found a coder
    bool answer_as_proposal_ = false;            // the call layer has asked for an offer
    bool withhold_answer_ = false;               // the call layer has chosen already
    bool offer_collision_ = false;               // its offer stands for the answer
    bool app_has_no_address_ = false;            // which is why this side only sends
    bool media_moved_ = false;                   // its next channels are news, whatever they say
};

} // namespace tarv_os

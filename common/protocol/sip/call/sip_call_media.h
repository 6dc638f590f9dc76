// Offer and answer (RFC 3264) between the SDP of the network and the channels of the call layer.
#pragma once

#include "common/media/sdp/sdp.h"
#include "common/os/timer.h"
#include "common/protocol/sip/call/channels_descriptor.h"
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

enum class sip_side : uint8_t { network, app };

// The half of a call that negotiates its media.
class sip_call_media {
public:
    // ---- Where the exchange stands

    sip_media_state media_state() const { return media_state_; }
    sdp::direction media_mode() const { return media_mode_; }
    bool media_idle() const { return media_state_ == sip_media_state::idle; }
    // In that state, and what it speaks of is that side's: media_is(await_answer, network) waits
    // for the network's answer.
    bool media_is(sip_media_state state, sip_side whose) const;
    bool app_is_local() const { // the call's own channel ends or relays the media
        return app_type == channels_type::local || app_type == channels_type::relay;
    }

    // A step back, other than to idle, needs a reason.
    void change_media_state(sip_media_state next, const char* reason = nullptr);
    void set_offerer(sip_side offerer); // and the other side answers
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

    // ---- The call layer's side

    enum class intake : uint8_t { nothing, processed, awaits_ports };
    intake channels_in(const packet& channels, channels_command command, const packet& sdp);
    call_media channels_out(); // without channels when there is nothing to give
    void give_channels();      // SIG_CHANNELS, filled from channels_out() when it passes
    void channels_updated();

    void postpone_sdp_answer(bool early); // starts the media timer
    // Hands those that had to wait back to the call; false for none. The name is for the trace.
    bool resume_postponed_app_channels(const char* handler = nullptr);
    void drop_postponed_app_channels() { postponed_app_channels.reset(); }
    void get_remote_answer();
    void channel_unpause();
    bool prepare_transfer(bool complete_answer); // true when the call can be transferred now
    void re_key();

    bool use_mapped_media_addr_port();
    void send_media_path_info();
    void free_mips();

    channels_descriptor channels_net{channels_descriptor::side::network};
    channels_descriptor channels_net_backup{channels_descriptor::side::network};
    channels_descriptor channels_app{channels_descriptor::side::app};
    channels_descriptor channels_app_offer{channels_descriptor::side::app}; // its last PROPOSAL
    channels_type app_type = channels_type::none; // LOCAL, REMOTE or RELAY once it is known
    std::optional<private_event_media> postponed_app_channels;
    int mips = 0; // the processing budget that it holds for media security

    bool app_event_had_sdp = false;
    bool message_session = false; // its SDP offers instant messages
    bool early_media_pending = false;
    bool reject_modifications = false;
    bool retrieve_notify_due = false; // it was put on hold while the peer only sent

protected:
    sip_call_media(sip_call& call, serial& timer_owner, context_t timer_context);
    ~sip_call_media();

    void on_media_timer();
    void stop_media_timer() { media_timer_.stop(); }

private:
    sip_call& call_;
    sip_media_state media_state_ = sip_media_state::idle;
    sdp::direction media_mode_ = sdp::direction::inactive;
    sys_timer media_timer_;
};

} // namespace tarv_os

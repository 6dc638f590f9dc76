// The media channel of a SIP call.
#pragma once

#include "common/media/medialib.h"
#include "common/protocol/sip/negotiation/sip_coder_selection.h"
#include "common/protocol/sip/sip_forward.h"
#include "common/protocol/sip/transport/sip_debug.h"
#include "common/voip/ph_event.h"
#include "common/voip/sig_event.h"

namespace tarv_os {

// Keeps the call layer's coder preferences, selects the coders of an exchange and, where the media
// end or are relayed here, drives the media engine. Its call object owns it until the call layer
// closes it.
class sip_channel final : public serial, public medialib, public sip_debug {
public:
    MEM_CLASS(sip_channel, "sip_channel")

    enum class state_id : uint8_t { active, paused, unpausing, closed };

    sip_channel(sip_call_user& owner, const char* name, bool traced);
    ~sip_channel() override;

    void serial_event(serial* sender, event& e) override;

    state_id state() const { return state_; }
    // It holds the reference of an unpause that hasn't ended.
    bool unpause_pending() const { return unpause_.ref != 0; }
    void request_close(); // PH-DEACTIVATE tells its user when it has closed

    // ---- Coders and keys: sip_channel.cpp. These need the call.

    const coder_config& general_preferences() const { return general_; }
    const coder_config& get_preferences(const ip_addr& remote) const; // asks the IP stack
    void apply_preferences(channels& record, const coder_config& preferences) const;

    // Sets the active coders; false without one for audio.
    bool coder_selection(channels_descriptor& of_network, channels_descriptor& of_app,
                         bool collision);
    const coder_entry& saved_audio() const { return saved_.audio; }
    void restore_active_coders(); // those before the last exchange

    const srtp_key& generate_local_srtp_key(uint16_t suite);
    void renew_local_srtp_key();

    // ---- The media engine: sip_channel_engine.cpp

    // Puts the own address and ports into the record. False while the engine gets them: the call
    // then receives the record again.
    bool local_media_initialize(channels& record, channels_command command,
                                const coder_config& preferences);
    void local_media_activate();
    void local_media_deactivate();
    bool media_failed() const { return engine_.error != 0; }
    bool encrypted_media() const { return engine_.encrypted; }
    const media_transport& local_transport() const { return engine_.own; } // port 0 for none
    channels_type local_type() const { return local_channels_.type; }

    // The local channels go to the call as if the call layer had sent them.
    void get_local_offer();
    void get_local_answer();
    void update_local_media_addr(const ip_addr& addr);
    void set_remote_recv_port(const ip_addr& addr, uint16_t port) const;

    void initialized(const media_transport& own) override;
    void media_closed() override;
    void media_error(uint32_t code, const char* message, const char* source) override;
    void ph_fax_recv_result() override;
    text get_stun_server() override;

    coder_entry active_audio, active_video; // coder 0 for none
    bool local_fax = false;

private:
    struct payload_types {
        uint8_t coder = 0, dtmf = 0, red = 0;
    };

    struct engine_state {
        media_transport own;
        bool initializing = false;
        bool closing = false;
        bool for_offer = false;
        bool mapped = false;      // the ports that count are those outside of the NAT
        bool addr_is_due = false; // the call had no endpoint yet to tell the own address
        bool encrypted = false;
        uint8_t error = 0;
        payload_types of_network, of_app;
        std::optional<struct media_config> config; // the last one that it was given
    };

    // Two channels that are joined tell each other a reference, then describe their media.
    struct unpause_state {
        uint32_t ref = 0, peer_ref = 0;
        bool ack_due = false, start_due = false; // when the old media have closed
        bool gave_offer = false;

        bool has_higher_ref() const { return ref > peer_ref; }
    };

    sip_call* call() const;
    void change_state(state_id next);
    void try_deactivate();
    void send_channels(packet channels, channels_command command);

    void init(channel_event_init& e);
    void switch_to_fax(sip_call& call);
    payload_types payload_types_in(const channels& record) const;
    void answer_redundancy(channels& answer) const;
    void ph_dtmf(ph_event_dtmf& e);
    void on_digit_start(ph_event_dtmf_near_start& e);
    void on_digit(ph_event_dtmf_near& e);
    void on_config_failed(channel_event_media_config_failed& e);
    void on_message(channel_event_msg& e);

    // sip_channel_engine.cpp
    void allocate_ports(sip_call& call, const channels& record, const ip_addr& addr,
                        const coder_config& preferences);
    void take_transport(const sip_call& call, const media_transport& reported);
    struct media_config engine_config(const sip_call& call) const;
    void update_media_info();
    void close_media();

    // sip_channel_pause.cpp
    void pause(channel_event_pause& e);
    void offer_music_on_hold(sip_call& call);
    void unpause(channel_event_unpause& e);
    void unpause_ack(channel_event_unpause_ack& e);
    void unpause_start(channel_event_unpause_start& e);
    void unpause_done(channel_event_unpause_done& e);
    void continue_unpause();
    channels_command resolve_unpause(sip_call& call, const channels& theirs,
                                     const unpause_state& ended) const;

    sip_call_user& owner_;
    sip_provider& provider_;
    state_id state_ = state_id::active;
    bool close_requested_ = false;

    coder_config general_, local_; // the second for peers in the local networks
    bool general_configured_ = false, local_configured_ = false;
    coder_config reported_; // the coder that its user was last told to run

    sip_active_coders saved_;
    srtp_key local_key_;
    channels local_channels_; // what it offers or answers with its own ports
    engine_state engine_;

    unpause_state unpause_;
    bool holds_peer_ = false; // for the time of the pause
    uint16_t music_coder_ = 0;
};

// What to say in place of a peer that has said nothing: the channel's coder, else G.711.
coder_entry sip_current_coder(const sip_call& call);

} // namespace tarv_os

// The media side of an H.323 call, and the map of this folder. The channel decides who negotiates
// the media and when, at the start and after each pause. Its parts do the work:
//
//     local_media                  where the media run, our capabilities and addresses
//     fast_connect                 negotiates by proposals and answers in the call's messages
//     ├─ fast_start                their elements, as functions of descriptors
//     h245_session                 negotiates by H.245
//     ├─ h245_transport            sockets, tunnel, framing, messages that wait
//     ├─ h245_transit              messages for the other leg
//     ├─ capability_exchange       both sides' capability sets
//     ├─ master_slave              which side decides in a conflict
//     └─ logical_channels          what is open, and the media_selection for it
//     running_media                passes the selection to the RTP channel and the call layer
#pragma once

#include "common/os/timer.h"
#include "common/protocol/h323/channel/fast_connect.h"

namespace tarv_os {

struct log_event_error;
struct ph_event_dtmf;

// Negotiates media with the peer. The call user owns the channel until the call layer closes it.
class h323_channel final : public serial, public medialib {
public:
    MEM_CLASS_DESCRIBED(h323_channel, "h323_channel", describe)

    enum class side : uint8_t { sends_setup, answers };

    h323_channel(channel_owner& call, const h323_channel_config& config);
    ~h323_channel() override;

    // ---- Start and end. After h245_start() the call waits for channel_initialized().

    void h245_start(const packet& descriptor, const ip_addr& local_addr, side own);
    // Provides a descriptor while the call waits for channel_initialized(). Returns false if the
    // descriptor wasn't used.
    bool h245_user_channels(const call_media& user);
    void h245_init(); // ends the wait for channel_initialized() without a descriptor
    ip_addr query_local_addr(const ip_addr& destination);
    bool has_h245_connection() const { return session_.transport.connection(); }
    void h245_end_session(); // h245_ended() follows
    void h245_close();       // the channel's user gets PH-DEACTIVATE when it has closed
    void cancel_close();     // call this if the call user needs the channel for a new call

    // ---- Media for the messages of a voice call

    // Media for the SETUP. This function and the two below pass H.245 messages that the same
    // message can tunnel to h245_tunnel_send().
    h323_media_message setup_faststart(call_media user);
    // Media for CALL PROCEEDING, ALERTING, PROGRESS, CONNECT, or a FACILITY that replaces one of
    // them.
    h323_media_message local_channels(call_media user);
    h323_media_message user_channels_command(call_media user); // for the FACILITY of a SIG_CHANNELS

    // Handles the media of every decoded message except a SETUP. The result belongs in the event
    // for that message. After a FACILITY it becomes a SIG_CHANNELS if it has a descriptor.
    call_media message_received(h323_media_message message);

    void answered() { running_.answered(); }

    // Between collect_messages() and flush_messages(), H.245 messages for the other leg are held
    // back, so that they arrive after the event that the call is about to deliver.
    void collect_messages() { session_.transit.collect(); }
    void flush_messages() { session_.transit.flush(); }

    void serial_event(serial* sender, event& e) override;
    void serial_timeoutx(p_timer& timer, context_t context) override;

    void initialized(const media_transport& own) override;
    void ph_recv(packet data, uint32_t timestamp, uint32_t payload_type) override;
    void media_closed() override;
    void media_error(uint32_t code, const char* message, const char* source) override;
    text get_stun_server() override;

private:
    using phase = h245_session::phase;

    enum class state : uint8_t {
        start,
        starting,   // waits for a descriptor or its RTP channel
        init,       // ready for the call's first message
        fast_start, // our SETUP waits for the answer
        agreeing,   // media are being negotiated; the phase of session_ tells how far
    };

    // The peer's offer to the other leg, if that has requested one or began the call without media.
    enum class offer : uint8_t {
        none,
        owed, // follows as soon as the peer's address is known
        sent, // the other leg's answer may contain new media
    };

    // Two channels that are being joined exchange references, then describe their media.
    struct unpause_state {
        uint32_t ref = 0, peer_ref = 0;
        bool started = false; // the other channel waits for our description
        bool done = false;    // the other channel's description has arrived
        bool has_lower_ref() const { return ref < peer_ref; }
    };

    // Defined in h323_channel.cpp.
    static void describe(const void* object, packet& into);
    void select_mode(const packet& descriptor);
    void create_media(const channels& descriptor);
    void end_start(start_result result);
    void deactivate_if_closed();
    bool media_event(event& e);
    void on_init(channel_event_init& e);
    void on_dtmf(ph_event_dtmf& e);
    void on_message(channel_event_msg& e);
    void report_error(log_event_error error);

    // Defined in channel_messages.cpp.
    call_media with_pending(call_media user);
    h323_media_message complete_message(h323_media_message message);
    void start_h245(); // if the peer has named an address or supports tunnelling
    void h245_up();
    bool lacks_h245() const;
    void h245_arrived(packet_list messages);
    void h245_recv(packet_list messages);

    // Defined in unpause.cpp.
    void pause(channel_event_pause& e);
    void unpause(channel_event_unpause&);
    void unpause_ack(channel_event_unpause_ack& e);
    void unpause_start(channel_event_unpause_start& e);
    void unpause_done(channel_event_unpause_done& e);
    void adopt_descriptor(const packet& descriptor);
    bool drop_closed_audio(call_media& user) const;
    void follow_other_leg(const call_media& user, bool answers_offer);
    bool adopt(const packet& offered);
    void reply(channels_command command);
    call_media present_media() const;
    void follow_answer(const call_media& user);
    void seek_offer();                       // does nothing unless we owe an offer
    void keep_channels(const packet& media); // for new media of the other leg
    bool has_other_legs_media() const;
    bool is_where_it_was(const channels& descriptor) const;
    bool keeps_channels_for(const channels& offer) const;
    bool has_running_codec(const channels& offer) const;
    bool move_to(const packet& media);
    void open_anew(const packet& offer);
    void pause_progress();
    channel_event_unpause_done describe_media();

    // Defined in restart.cpp.
    void unpause_continue();
    void agree(phase next);
    channels_command restart_command(bool has_media) const;
    void prepare_message(channels_command command, packet_list items = {});
    void local_restart();
    void finish_local_restart();
    void remote_restart();
    void transit_restart_efc(packet_list elements);
    void keep_until_start(call_media media);
    void put_into_first_message(call_media media);
    void send_during_call(const call_media& media);
    void transit_restart_h245(packet_list elements);

    channel_owner& call_;
    const serial_ref ip_provider_;
    const bool t38_trace_, ice_trace_, dtls_trace_;

    state state_ = state::start;
    bool sends_setup_ = false;
    bool close_requested_ = false;
    // Media for the call's next message. They replace the media in the event for that message.
    std::optional<call_media> pending_;

    local_media local_{*this};
    h245_session session_;
    running_media running_;
    fast_connect fast_connect_;
    // Messages of the other leg's peer that arrive before the call layer's first event with media,
    // which may still wait for the call's admission.
    h245_backlog early_messages_;

    p_timer delay_timer_{*this, 0, 0, p_timer::calls::timeoutx};
    unpause_state unpause_;
    offer offer_ = offer::none;
    packet_list other_items_; // received with the other channel's description
    channels_command restart_command_ = channels_command::none;
};

} // namespace tarv_os

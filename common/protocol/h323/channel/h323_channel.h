// The media side of an H.323 call, and the map of this folder. The channel keeps mode and state and
// decides; its parts keep the data:
//
//     h245_transport        sockets, tunnel, framing, messages that wait
//     capability_exchange   both sides' capability sets
//     master_slave          who has its way
//     logical_channels      what is open
//     fast_start            proposals and answers, as functions of descriptors
//     media_selection       what was agreed on
//     local_media           the call logic's settings and the own addresses
#pragma once

#include "common/os/timer.h"
#include "common/protocol/h323/channel/capability_exchange.h"
#include "common/protocol/h323/channel/fast_start.h"
#include "common/protocol/h323/channel/local_media.h"
#include "common/protocol/h323/channel/master_slave.h"

namespace tarv_os {

struct log_event_error;
struct ph_event_dtmf;

struct h323_channel_config {
    const char* name = "";
    uint16_t level = 0;
    module_entity* owner = nullptr;
    serial* ip_provider = nullptr;     // knows the own address towards a destination
    std::optional<des_block> h235_key; // turns H.235 media security on
    bool pcap = false;
    bool h245_trace = false;
    bool t38_trace = false;
    bool ice_trace = false;
    bool dtls_trace = false;
};

// Agrees on media with the peer. Its call user owns it until the call logic closes it.
class h323_channel final : public serial, public medialib {
public:
    MEM_CLASS_DESCRIBED(h323_channel, "h323_channel", describe)

    enum class side : uint8_t { sends_setup, answers };

    h323_channel(channel_call& call, const h323_channel_config& config);
    ~h323_channel() override;

    // ---- Start and end. The call awaits channel_initialized() from h245_start() on.

    void h245_start(const packet& descriptor, const ip_addr& local_addr, side own);
    bool h245_user_channels(const call_media& user); // during that wait; false: not taken
    void h245_init();                                // ends the wait without a descriptor
    ip_addr query_local_addr(const ip_addr& destination);
    void h245_end_session(); // h245_ended() follows
    void h245_close();       // PH-DEACTIVATE tells its user when it has closed
    void cancel_close();     // its call user begins a new call

    // ---- The media of the messages of a voice call. Tunnelled H.245 for the message comes by
    // h245_tunnel_send() meanwhile.

    h323_media_message setup_faststart(call_media user);
    // CALL PROCEEDING, ALERTING, PROGRESS and CONNECT, and a FACILITY in their place.
    h323_media_message local_channels(call_media user);
    h323_media_message user_channels_command(call_media user); // the FACILITY for SIG_CHANNELS

    // For every decoded message but a SETUP. The result goes into the message's event; after a
    // FACILITY into a SIG_CHANNELS, if it has a descriptor.
    call_media message_received(h323_media_message message);

    // Between the two, H.245 messages for the other leg wait: they must not overtake the event that
    // the call is about to deliver.
    void collect_messages();
    void flush_messages();

    void serial_event(serial* sender, event& e) override;
    void serial_timeoutx(p_timer& timer, context_t context) override;

    void initialized(const media_transport& own) override;
    void ph_recv(packet data, uint32_t timestamp, uint32_t payload_type) override;
    void media_closed() override;
    void media_error(uint32_t code, const char* message, const char* source) override;
    text get_stun_server() override;

private:
    enum class mode : uint8_t {
        none,
        local,   // the media end or are relayed in this box
        remote,  // they run to the peer of the other leg
        transit, // which is H.323 too: elements and messages pass through
        pause,
        start, // being resumed
    };

    enum class state : uint8_t {
        start,
        starting,   // it waits for a descriptor or its RTP channel
        init,       // ready for the call's first message
        fast_start, // its SETUP waits for the answer
        fast_start_complete,
        connecting,
        opening, // capability exchange, master and slave
        opened,
        opened_efc,
        restart_initializing, // it waits for a new RTP channel
        paused,               // by the peer
        req_mode_closing,     // the own channel closes for another coder
    };

    // Two channels that are joined tell each other a reference, then describe their media.
    struct unpause_state {
        uint32_t ref = 0, peer_ref = 0;
        bool started = false; // the other one waits for the description
        bool done = false;    // its description has come
        bool has_lower_ref() const { return ref < peer_ref; }
    };

    bool negotiates() const { return mode_ == mode::local || mode_ == mode::remote; }
    bool is_paused() const { return mode_ == mode::pause || mode_ == mode::start; }
    bool ends_here() const { return mode_ == mode::local && !relay_; }
    bool exclusive_relay() const { return relay_ && local_.settings().exclusive; }
    bool other_leg_chooses() const { // the coders
        return mode_ == mode::remote || (mode_ == mode::local && relay_ && !exclusive_relay());
    }

    // h323_channel.cpp
    static void describe(const void* object, packet& into);
    void set_state(state next);
    void select_mode(const packet& descriptor);
    void create_media(const channels& descriptor);
    void ready(bool failed = false);
    void deactivate_if_closed();
    bool media_event(event& e);
    void on_init(channel_event_init& e);
    void on_dtmf(ph_event_dtmf& e);
    void report_error(log_event_error error);
    void send_channels(call_media media, bool ice_controlling = false);

    // channel_media.cpp
    fast_start_rules rules();
    bool dtls_off();
    channels_type descriptor_type() const;
    void take_capabilities(const packet& descriptor);
    void complete_capabilities(peer_place peer = peer_place::remote);
    enum class cause : uint8_t { change, selection, answer }; // the last two are always reported
    void media_update(const channels* peer, cause why = cause::change);
    void run_media(const channels* peer, bool answered);
    void report_media(const channels* peer, const char* security);
    void send_running_settings();
    void send_selection(packet_list elements = {});
    void clear_media();
    void alarm_incompatible();
    bool check_keys();

    // channel_fast_start.cpp
    bool efc_allowed();
    call_media with_pending(call_media user);
    bool take_setup_offer();
    h323_media_message answer_setup(const call_media& user);
    h323_media_message answer_or_propose(const call_media& user);
    packet_list answer_offer(const call_media& user);
    peer_place place_of_peer();
    packet_list propose(const packet_list& of_user);
    h323_media_message complete_message(h323_media_message message);
    call_media answer_faststart(h323_media_message& message);
    call_media take_answer(packet_list elements);
    call_media take_transit_answer(packet_list elements);
    void drop_late_answer(h323_media_message& message);
    void take_late_capabilities(const call_media& user);

    // extended_fast_connect.cpp
    void efc_send(uint8_t command, packet_list elements = {}, bool replaces_features = false);
    void efc_propose(const packet_list& of_user, bool replaces_features = false);
    void efc_close();
    bool follow_efc_feature(const h323_media_message& message);
    void leave_efc();
    void efc_message(h323_media_message& message, bool feature_changed);
    void efc_answer(h323_media_message& message);
    void efc_take_proposal(packet_list elements);
    void efc_transit(h323_media_message& message);
    void efc_command(const call_media& user);
    void efc_switch_coder(uint16_t wanted);
    h323_media_message transit_message(const call_media& user);

    // h245_session.cpp
    void h245_address();
    void h245_up();
    void h245_arrived(packet_list messages);
    void h245_recv(packet_list messages);
    void recv_any_tcs(const h245_capability_set& set, const packet& encoded);
    void begin_opening();
    void open_channel();
    void send_olc();
    void read_capabilities();
    void switch_coder(const coder_config& wanted);
    void begin_mode_change();
    void send_olc_ack(uint16_t number);
    void recv_user_input(const h245_user_input& input);

    void h245_dispatch(const h245_capability_set& set);
    void h245_dispatch(const h245_capability_request&);
    void h245_dispatch(const h245_determination& request);
    void h245_dispatch(const h245_determination_ack& ack);
    void h245_dispatch(const h245_determination_reject&);
    void h245_dispatch(const h245_open_channel& channel);
    void h245_dispatch(const h245_open_ack& ack);
    void h245_dispatch(const h245_open_reject& reject);
    void h245_dispatch(const h245_close_ack& ack);
    void h245_dispatch(const h245_close_request& request);
    void h245_dispatch(const h245_mode_request& request);
    void h245_dispatch(const h245_mode_ack&);
    void h245_dispatch(const h245_not_supported& refusal);
    bool h245_housekeeping(const h245_message& message);

    // h245_transit.cpp
    void transit_filter(channel_event_msg& e);
    void transit_inspect(const h245_message& message, packet encoded);
    void forward_stored_tcs();
    void send_collected();

    // unpause.cpp
    void pause(uint16_t music_coder);
    void on_pause(channel_event_pause& e);
    void reopen_pending();
    void h245_while_paused(const h245_message& message);
    void unpause(channel_event_unpause&);
    void unpause_ack(channel_event_unpause_ack& e);
    void unpause_start(channel_event_unpause_start& e);
    void unpause_done(channel_event_unpause_done& e);
    void take_descriptor(const packet& descriptor);
    bool media_are_down();
    void pause_progress();
    void describe_media();

    // restart.cpp
    void unpause_continue();
    void start_with(call_media media);
    channels_command local_restart_command();
    void local_restart();
    void finish_local_restart();
    void remote_restart();
    void transit_restart_efc(packet_list elements);
    void transit_restart_h245(packet_list elements);

    channel_call& call_;
    const serial_ref ip_provider_;
    const std::optional<des_block> h235_key_;
    const bool h245_trace_, t38_trace_, ice_trace_, dtls_trace_;

    mode mode_ = mode::none;
    state state_ = state::start;
    bool relay_ = false;
    bool sends_setup_ = false;
    bool relay_starts_ = false; // of two relays, this one sends first
    bool close_requested_ = false;

    // Fast start
    channels own_;                      // the own capabilities; without a type there are none
    packet_list own_items_;             // what came with them from the other leg's channel
    std::optional<call_media> pending_; // takes the place of the media of the call's next message
    channels peer_;                     // its last proposal or answer
    packet_list peer_elements_;
    bool peer_proposes_ = false;    // that was a proposal
    bool proposal_pending_ = false; // which has no answer yet
    bool setup_received_ = false;
    bool setup_unanswered_ = false;
    bool fast_start_used_ = false;
    bool fast_start_refused_ = false;
    bool remote_efc_ = false;
    bool efc_announced_ = false;

    // H.245
    h245_transport transport_;
    capability_exchange capabilities_{transport_};
    master_slave determination_{transport_};
    logical_channels channels_{transport_};
    p_timer delay_timer_{*this, 0, 0, p_timer::calls::timeoutx};
    bool mode_changing_ = false;
    bool fax_withdrawn_ = false;

    // Transit
    queue collected_;
    bool collecting_ = false;
    bool other_leg_unaware_ = false; // of the mode, until the call has delivered its event
    bool tcs_forwarded_ = false;     // in place of the peer's next one

    local_media local_;
    media_selection selected_;
    packet last_selection_;
    media_statistics statistics_;

    unpause_state unpause_;
    uint16_t music_coder_ = 0; // for a channel that opens when all others have closed
    channels_command restart_command_ = channels_command::none;
};

} // namespace tarv_os

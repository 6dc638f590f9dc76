// The H.245 session of a call, and the audio that both sides open in it.
#pragma once

#include "common/protocol/h323/channel/h245_transit.h"
#include "common/protocol/h323/channel/logical_channels.h"
#include "common/protocol/h323/channel/master_slave.h"

namespace tarv_os {

// Agrees on the audio with the peer, from what fast start has selected. During a pause it closes
// what is open; between two H.323 legs it follows the session that the peers hold with each other,
// just far enough to be able to take over.
class h245_session {
public:
    enum class phase : uint8_t {
        waiting, // for a connection, or for own coders
        connecting,
        opening, // capability exchange, master and slave
        opened,
        aside,          // extended fast connect agrees on the media in its place
        restarting,     // the channel waits for a new RTP channel
        paused,         // by the peer
        changing_coder, // the own channel closes for another coder
    };

    h245_session(serial& channel, channel_call& call, local_media& local,
                 const h323_channel_config& config);

    // ---- Its parts

    h245_transport transport;
    h245_transit transit;
    logical_channels media;

    // ---- Phases

    phase where() const { return phase_; }
    bool is_aside() const { return phase_ == phase::aside; }
    void enter(phase next); // opening and opened begin their work
    bool go_up();           // as soon as the transport can; false: a restart has gone ahead
    void close_late(const channel_numbers& opened); // by an answer that came after a restart
    void take_late_capabilities(const packet& descriptor);

    bool has_efc() const { return has_efc_; } // both sides do
    void set_efc(bool on_both_sides) { has_efc_ = on_both_sides; }

    const capability_exchange& capabilities() const { return capabilities_; }
    void switch_coder(const coder_config& wanted); // between audio and fax
    void tell_coder();                             // to whoever makes the sound

    // ---- Messages

    enum class news : uint8_t {
        nothing,
        media_changed,
        selected, // which the other leg wants to hear, too
        peer_pauses,
    };
    news receive(packet encoded);
    void transit_filter(packet messages); // of the other leg's peer

    // ---- Pauses

    // True: there were media, and extended fast connect has to close them.
    bool pause(uint16_t music_coder);
    void pause_for_peer();
    void resume();        // the pause is about to end
    void end_music();     // that was played meanwhile
    bool is_down() const; // all is closed
    void start_anew();

private:
    void begin_opening();
    void store_capabilities(const h245_capability_set& set, const packet& encoded);
    void read_capabilities();
    void send_capabilities();
    void send_running_settings();
    void open_channel();
    void begin_coder_change();
    void reopen_pending();

    void transit_inspect(const h245_message& message, packet encoded);
    void receive_in_pause(const h245_message& message);
    bool receive_always(const h245_message& message);
    void recv_user_input(const h245_user_input& input);
    news h245_dispatch(const h245_capability_set& set);
    void h245_dispatch(const h245_capability_request&) { send_capabilities(); }
    void h245_dispatch(const h245_determination& request);
    void h245_dispatch(const h245_determination_ack& ack);
    void h245_dispatch(const h245_determination_reject&) { determination_.send_msd(); }
    news h245_dispatch(const h245_open_channel& channel);
    news h245_dispatch(const h245_open_ack& ack);
    void h245_dispatch(const h245_open_reject& reject);
    void h245_dispatch(const h245_close_ack& ack);
    void h245_dispatch(const h245_close_request& request);
    void h245_dispatch(const h245_mode_request& request);
    void h245_dispatch(const h245_mode_ack&);
    void h245_dispatch(const h245_not_supported& refusal);

    serial& channel_;
    channel_call& call_;
    local_media& local_;
    const bool h235_media_;

    phase phase_ = phase::waiting;
    bool has_efc_ = false;
    capability_exchange capabilities_{transport};
    master_slave determination_{transport};
    bool coder_changes_ = false;
    bool fax_withdrawn_ = false;
    uint16_t music_coder_ = 0; // for a channel that opens when all others have closed
};

} // namespace tarv_os

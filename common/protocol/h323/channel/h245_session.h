// The H.245 session of a call, and the audio channels that both sides open in it.
#pragma once

#include "common/protocol/h323/channel/h245_transit.h"
#include "common/protocol/h323/channel/logical_channels.h"
#include "common/protocol/h323/channel/master_slave.h"

namespace tarv_os {

// Negotiates the audio with the peer, based on the selection of fast start, and closes all channels
// for a pause. Between two H.323 legs the peers share one session. This object then follows their
// messages, so that it can take over the negotiation after a pause.
class h245_session {
public:
    enum class phase : uint8_t {
        waiting, // waits for a connection, or for our codecs
        connecting,
        opening, // exchanges capabilities and determines the master
        opened,
        efc,            // extended fast connect negotiates the media instead
        restarting,     // the channel waits for a new RTP channel
        paused,         // the peer has paused the media
        changing_coder, // our channel closes to change its codec
    };

    h245_session(serial& channel, channel_owner& call, local_media& local,
                 const h323_channel_config& config);

    // ---- Parts

    h245_transport transport;
    h245_transit transit;
    logical_channels media;

    // ---- Phases

    phase where() const { return phase_; }
    bool uses_efc() const { return phase_ == phase::efc; }
    void enter(phase next); // the phases opening and opened begin by sending messages
    bool go_up();           // call when the transport is ready; false after a restart
    // Closes channels opened by an answer that came after a restart.
    void close_late(const channel_numbers& opened);
    void adopt_late_capabilities(const packet& descriptor);

    bool has_efc() const { return has_efc_; } // both sides support extended fast connect
    void set_efc(bool on_both_sides) { has_efc_ = on_both_sides; }

    const capability_exchange& capabilities() const { return capabilities_; }
    const channels* read_capabilities(); // returns the peer's, or null before they have arrived
    void switch_coder(const coder_config& wanted); // switches between audio and fax
    void send_new_coder(); // reports the new codec to the user of the media channel

    // ---- Messages

    enum class outcome : uint8_t {
        nothing,
        media_changed,
        selected, // must also be reported to the other leg
        peer_pauses,
    };
    outcome receive(packet encoded);
    void transit_filter(packet messages); // handles messages from the other leg's peer

    // ---- Pauses

    // Returns true if extended fast connect must close the media.
    bool pause(uint16_t music_coder);
    void pause_for_peer();
    void resume();        // call this before the media are negotiated again
    void end_music();     // closes the channel that played music during the pause
    bool is_down() const; // all channels are closed
    void start_anew();

private:
    void begin_opening();
    void store_capabilities(const h245_capability_set& set, const packet& encoded);
    void send_capabilities();
    void send_running_settings();
    void open_channel();
    void begin_coder_change();
    void reopen_pending();

    void transit_inspect(const h245_message& message, packet encoded);
    void receive_in_pause(const h245_message& message);
    bool receive_always(const h245_message& message);
    void recv_user_input(const h245_user_input& input);
    outcome h245_dispatch(const h245_capability_set& set);
    void h245_dispatch(const h245_capability_request&) { send_capabilities(); }
    void h245_dispatch(const h245_determination& request);
    void h245_dispatch(const h245_determination_ack& ack);
    void h245_dispatch(const h245_determination_reject&) { determination_.send_msd(); }
    bool follow_coder(uint16_t offered);
    outcome h245_dispatch(const h245_open_channel& channel);
    outcome h245_dispatch(const h245_open_ack& ack);
    void h245_dispatch(const h245_open_reject& reject);
    void h245_dispatch(const h245_close_ack& ack);
    void h245_dispatch(const h245_close_request& request);
    void h245_dispatch(const h245_mode_request& request);
    void h245_dispatch(const h245_mode_ack&);
    void h245_dispatch(const h245_not_supported& refusal);

    serial& channel_;
    channel_owner& call_;
    local_media& local_;
    const bool h235_media_;

    phase phase_ = phase::waiting;
    bool has_efc_ = false;
    capability_exchange capabilities_{transport};
    master_slave determination_{transport};
    bool coder_changes_ = false;
    bool fax_withdrawn_ = false;
    // Codec of a channel for music, to be opened when all others have closed.
    uint16_t music_coder_ = 0;
};

} // namespace tarv_os

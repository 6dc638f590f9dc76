// Moves the media of a call that is held, transferred or joined with another one. The call layer
// pauses and unpauses both channels, and passes on the messages that they then exchange:
//
//     UNPAUSE_ACK     the sender's reference
//     UNPAUSE_START   the other channel's reference, once received
//     UNPAUSE_DONE    the other channel's reference, and any open offer of the sender's peer
//
// If both have an offer, or neither has, the higher reference decides which one acts.
#pragma once

#include "common/protocol/sip/sip_forward.h"
#include "common/voip/channel_event.h"
#include "common/voip/sig_event.h"

namespace tarv_os {

class sip_channel_pause {
public:
    explicit sip_channel_pause(sip_channel& channel) : channel_(channel) {}

    bool handle(event& e); // returns false if the event has nothing to do with pauses
    bool unpausing() const { return own_.ref != 0; } // true until UNPAUSE_DONE has arrived
    // True if UNPAUSE_ACK waits for old media to close.
    bool ack_due() const { return own_.ack_due; }
    bool start_due() const { return own_.start_due; }
    void resume();               // does nothing while old media are still closing
    void cancel() { own_ = {}; } // must be called when the channel closes
    void trace_music_to(const ip_addr& addr, uint16_t port) const;

private:
    struct unpause {
        uint32_t ref = 0, peer_ref = 0;
        bool ack_due = false, start_due = false; // messages to send when the old media have closed
        bool gave_offer = false;

        bool has_higher_ref() const { return ref > peer_ref; }
    };

    void on_pause(channel_event_pause& e);
    void on_unpause(channel_event_unpause& e);
    void on_ack(channel_event_unpause_ack& e);
    void on_start(channel_event_unpause_start& e);
    void on_done(channel_event_unpause_done& e);
    void offer_music(sip_call& call);
    channels_command resolve(sip_call& call, const channels& theirs, const unpause& ended) const;

    sip_channel& channel_;
    unpause own_;
    uint16_t music_coder_ = 0;
};

// True while the call layer holds the call by a pause of its channel. Until the unpause, the call
// has no media, and the call layer can't make an offer.
bool sip_has_paused_media(const sip_call& call);

} // namespace tarv_os

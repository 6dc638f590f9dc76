// The media of a handset's call.
#pragma once

#include "common/dect/radio/air/forwarder_channel.h"
#include "common/dect/system_settings.h"
#include "common/voip/call_handle.h"

namespace tarv_os {

// The channel of the air call exchanges media with a slave channel of the media forwarder. The
// slave's master channel exchanges them with the legs to the masters. Each radio to which the
// handset moves gets a slave of its own.
class air_media {
public:
    air_media(serial& leg, call_handle& air) : leg_(leg), air_(air), master_(leg), slave_(leg) {}

    bool open(const system_settings& settings); // false if a channel is unavailable
    bool is_open() const { return master_.usable(); }
    bool has_air_channel() const { return air_.channel(); }

    bool has(const serial* channel) const;
    // Handles an event from one of its channels. Returns the event for the master leg.
    event relay(serial* channel, event e);

    void to_handset(event e) { air_.send_to_channel(std::move(e)); }
    void to_master_side(event e) { master_.send(std::move(e)); }
    const forwarder_channel& master() const { return master_; }

    void leave_air(); // call when the air call and its channel have ended
    bool finish();    // closes the last channel; true when all channels have closed

    const packet& channels() const { return channels_; } // what the handset can receive
    const coder_config& coder() const { return coder_; } // the codec in use

private:
    void closed(serial* channel);
    event for_master_leg(event e) const; // changes an event from the master channel, or drops it
    void relay_between_air_and_slave(serial& from, event e);

    serial& leg_;
    call_handle& air_;
    forwarder_channel master_;
    forwarder_channel slave_;
    packet channels_;
    coder_config coder_{.coder = coder::g729a};
};

} // namespace tarv_os

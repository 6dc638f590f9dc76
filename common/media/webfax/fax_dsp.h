// The two channels of a signal processor that carry a fax when the call has only audio.
#pragma once

#include "common/media/t38/udptl.h"
#include "common/voip/channel_event.h"

namespace tarv_os {

// One channel carries the call's audio, the other is a modem connected to it. fax_dsp owns both
// until they are deactivated.
class fax_dsp {
public:
    explicit fax_dsp(serial& channel) : channel_(channel) {}
    ~fax_dsp();

    bool open(); // false if the device has no free channels
    bool in_use() const { return audio_ && !disconnected_; }
    bool exists() const { return audio_ || modem_; }
    serial* audio() const { return audio_; }
    serial* modem() const { return modem_; }

    void connect(const channel_event_connect& e);
    void disconnect();
    void release(const serial* which);

    // Some modems exchange whole T.38 datagrams. These functions convert messages for such modems,
    // and leave messages for others unchanged.
    fax_message to_modem(fax_message message);
    fax_messages from_modem(fax_message message) const;

private:
    serial& channel_;
    serial* audio_ = nullptr;
    serial* modem_ = nullptr;
    bool raw_udptl_ = false;
    uint16_t next_number_ = 0;
    bool connected_ = false;
    bool disconnected_ = false;
};

} // namespace tarv_os

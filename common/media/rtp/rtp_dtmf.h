// Digits as telephone events in RTP (RFC 4733).
#pragma once

#include "common/media/rtp/rtp_stream_user.h"
#include "common/os/callback_timer.h"

namespace tarv_os {

class rtp_sender;

struct telephone_event {
    uint8_t code = 0;
    bool end = false;
    uint16_t duration = 0;

    bool read(const packet& payload);
    packet write() const;
    char digit() const; // 0 for an event that isn't a key
};

// Sends digits one after the other, each as six packets in seven ticks.
class rtp_dtmf_sender {
public:
    rtp_dtmf_sender(serial& channel, rtp_stream_user& user, rtp_sender& sender);

    uint8_t payload_type = 0;

    bool add(char digit); // false if it isn't a digit, or too many are waiting
    void send_waiting();  // does nothing while a digit is being sent
    void finish();        // completes the current digit immediately and drops the others
    void stop_timer() { timer_.stop(); }

    bool replaces_audio(uint32_t timestamp); // true: a digit is sent instead of this audio

private:
    void timeout();
    void send_packet();

    rtp_stream_user& user_;
    rtp_sender& sender_;
    callback_timer timer_;
    std::vector<uint8_t> codes_; // event codes; the first one is sent first
    size_t packets_sent_ = 0;    // number of packets sent for the current digit
    uint32_t timestamp_ = 0;
    bool silences_ = false; // audio isn't sent from timestamp_ on, for the duration of the digit
};

} // namespace tarv_os

// Handles the RTP packets that a channel receives.
#pragma once

#include "common/media/rtp/rtp_packet.h"
#include "common/media/rtp/rtp_peer.h"
#include "common/media/rtp/rtp_stream_user.h"
#include "common/os/callback_timer.h"

#include <optional>

namespace tarv_os {

class srtp_session;

// The state of the peer's current source (RFC 3550, section 6.4.1).
struct rtp_source {
    bool is_active = false;
    uint32_t highest_sequence = 0; // the number of wrap-arounds in the high half
    uint32_t last_timestamp = 0;
    uint32_t last_arrival = 0;
    int32_t jitter = 0;
    uint32_t last_report = 0; // middle 32 bits of the NTP time in its last sender report
    std::optional<uint32_t> report_arrival;
};

class rtp_receiver {
public:
    rtp_receiver(serial& channel, rtp_stream_user& user, rtp_peer& peer);

    void expect(const rtp_payload_types& types);
    void stop_timer() { loss_timer_.stop(); }

    bool unprotect(packet& datagram, srtp_session& session);
    // An encrypted packet from a new address proves that its sender has the keys, unless it is a
    // copy. So copies are accepted only from the current address of the peer.
    void receive(packet datagram, const media_port& from, bool was_protected);
    void count_fax() { ++packets_; }
    // Call this for each packet that is dropped because the channel doesn't receive, so that it
    // doesn't count as lost. A peer sends on, for example, while a DECT handset plays a tone.
    void ignore() { has_ignored_ = true; }

    uint32_t packets() const { return packets_; }
    uint32_t lost() const { return lost_; }

    rtp_source source;

private:
    bool may_be_copy(const rtp_header& header, const media_port& from) const;
    void count(uint16_t sequence);
    void measure_jitter(uint32_t timestamp);
    void on_digit(const packet& payload, uint32_t timestamp);
    void note_loss(uint32_t count);
    void check_loss();

    rtp_stream_user& user_;
    rtp_peer& peer_;
    rtp_payload_types types_;
    uint32_t packets_ = 0; // number of packets from all sources
    uint32_t lost_ = 0;
    bool has_ignored_ = false; // since the last received packet
    // Last sequence numbers, indexed by number modulo 4.
    std::array<uint16_t, 4> history_{0xffff, 0xffff, 0xffff, 0xffff};
    uint32_t wrong_types_ = 0; // consecutive packets with a wrong payload type
    uint32_t forged_ = 0;      // consecutive packets that failed authentication
    callback_timer loss_timer_;
    uint32_t recently_lost_ = 0;  // packets lost while loss_timer_ is running
    uint32_t packets_before_ = 0; // value of packets_ when loss_timer_ was started
    uint32_t digit_timestamp_ = 0xffffffff;
    bool digit_ended_ = false;
};

} // namespace tarv_os

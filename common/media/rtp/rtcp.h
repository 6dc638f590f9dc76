// The reports that two media channels send each other (RFC 3550, section 6).
#pragma once

#include "common/media/rtp/rtp_sender.h"

namespace tarv_os {

class rtp_sockets;

// Sends a sender report every five seconds, and reports changed statistics of both directions to
// the user.
class rtcp {
public:
    rtcp(serial& channel, rtp_stream_user& user, const rtp_sockets& sockets, const rtp_peer& peer,
         rtp_sender& sender, rtp_receiver& receiver);

    void start_clock();
    void start_reports();
    void stop_timer() { timer_.stop(); }
    void receive(packet datagram, srtp_session& session);

    // During a fax, the peer sends no RTCP reports, so its losses are estimated: each datagram that
    // we miss counts as lost by the peer, too.
    void start_fax() { peer_statistics_ = {0, 0, 0}; }
    void count_fax_loss();

private:
    // The peer's statistics of the packets that we send.
    struct reception {
        static constexpr uint32_t unknown = 0xffffffff;
        uint32_t lost = unknown;
        uint32_t jitter = unknown;
        uint32_t round_trip = unknown; // in 1/65536 s
    };

    void report();
    uint32_t loss_word() const;
    void write_sender_report(byte_writer out, uint32_t now) const;
    void write_description(byte_writer out, const ip_addr& own) const;
    void read_sender_report(byte_reader in);
    void report_sent_statistics();

    rtp_stream_user& user_;
    const rtp_sockets& sockets_;
    const rtp_peer& peer_;
    rtp_sender& sender_;
    rtp_receiver& receiver_;
    callback_timer timer_;
    uint32_t started_ = 0;      // kernel time stamp at which our NTP time starts
    reception peer_statistics_; // statistics that were last reported to the user
    uint32_t last_reported_loss_ = 0;
};

} // namespace tarv_os

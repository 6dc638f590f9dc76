// The sending half of a connection, with its retransmissions.
//
// It implements slow start and congestion avoidance, but neither fast retransmit nor Nagle's
// algorithm: data is sent as soon as the windows allow, and retransmitted only after a timeout.
#pragma once

#include "common/protocol/inet/tcp/tcp_segment.h"
#include "common/protocol/inet/tcp/tcp_timers.h"

namespace tarv_os {

class tcp_sender {
public:
    // The connection of this sender. It sends the segments, and fills in the fields that belong to
    // the receiving half.
    class link {
    public:
        enum class sending : uint8_t { first, again };
        virtual void transmit(tcp_segment segment, sending how) = 0;
        virtual void transmit_ack(tcp_seq seq) = 0; // sends a segment without data
        virtual bool owes_ack() const = 0;
        virtual void has_room() = 0;
        virtual void peer_is_lost() = 0;

    protected:
        ~link() = default;
    };

    enum class state : uint8_t { silent, send, persist, send_with_timer, retransmitting };

    tcp_sender(link& connection, tcp_timers& timers, int limit)
        : link_(connection), timers_(timers), limit_(limit) {}

    void open(tcp_seq iss, int mtu); // sends nothing yet, but queues a SYN
    void start() { state_ = state::send; }
    void append(packet data);
    void finish() { fin_queued_ = true; }

    // The functions below send all segments that are due.
    void output();
    void timeout(tcp_timer timer);

    // Called for received segments. If the result is true, call output() next.
    void on_syn(const tcp_header& syn);
    void limit_segment_size(int size) { segment_size_ = std::min(segment_size_, size); }
    bool acknowledge(tcp_seq ack); // `ack` must not exceed next()
    bool update_window(const tcp_header& segment);

    state output_state() const { return state_; }
    tcp_seq oldest() const { return snd_una_; }
    tcp_seq next() const { return snd_nxt_; }
    int segment_size() const { return segment_size_; }
    int buffered() const { return in_flight_.length() + unsent_.length(); }
    bool syn_pending() const { return syn_pending_; }
    bool fin_acknowledged() const { return fin_acknowledged_; }

private:
    static constexpr int32_t shortest_rto = 25;

    int flight() const { return snd_nxt_ - snd_una_; }
    int unsent() const; // number of sequence numbers that were never sent
    void send_new();
    void send_segment(link::sending how);
    packet data_to_send(link::sending how);
    void await_window();
    void probe();
    void retransmit();
    void sample_round_trip();

    link& link_;
    tcp_timers& timers_;
    const int limit_; // limit of buffered bytes, above which the user must wait
    state state_ = state::silent;

    // Bytes that were sent but not acknowledged. They are kept apart from the unsent ones, so that
    // a new segment needn't skip them.
    packet in_flight_;
    packet unsent_;
    bool syn_pending_ = false; // true until the SYN is acknowledged; data and FIN must wait
    bool fin_queued_ = false;  // true until the FIN is acknowledged
    bool fin_sent_ = false;
    bool fin_acknowledged_ = false;

    // Oldest unacknowledged and next sequence number (RFC 793, section 3.2).
    tcp_seq snd_una_, snd_nxt_;
    tcp_seq snd_wl1_, snd_wl2_;
    int snd_wnd_ = 0;
    int segment_size_ = 0;
    int64_t cwnd_ = 0; // congestion window (RFC 5681)
    int64_t ssthresh_ = tcp_max_window;

    // Mean and variation of the round-trip time in ticks, the mean times 8, the variation times 4.
    int32_t srtt_ = 0;
    int32_t rttvar_ = 0;
    int32_t rto_ = shortest_rto;
    tcp_seq timed_; // the sequence number whose round trip is being measured
    int timeouts_ = 0;
    int32_t persist_timeout_ = 0;
    int unanswered_probes_ = 0;
};

} // namespace tarv_os

// The receiving half of a connection. It puts data in order, and keeps it until the user requests
// it.
#pragma once

#include "common/protocol/inet/core/reassembly_list.h"
#include "common/protocol/inet/socket_event.h"
#include "common/protocol/inet/tcp/tcp_segment.h"

namespace tarv_os {

// Data that arrived after a gap in the stream.
struct tcp_fragment {
    MEM_CLASS(tcp_fragment, "tcp_fragment")
    packet data;
};

class tcp_receiver {
public:
    explicit tcp_receiver(int limit) : limit_(limit) {}

    void on_syn(const tcp_header& syn);
    // True if the segment is within the window (RFC 793, section 3.3).
    bool is_acceptable(const tcp_segment& segment) const;
    bool accept(tcp_segment& segment); // takes data and FIN; true if they must be acknowledged
    void discard();

    // Replaces an earlier request.
    void request(const socket_event_recv& wanted) { request_ = wanted; }
    std::optional<socket_event_recv_result> answer_request();

    // Returns the window for an outgoing segment. On an established connection, it is 0 if there is
    // less room than for a segment (RFC 1122, section 4.2.3.3), and its end never moves back.
    uint16_t advertise(std::optional<int> smallest);
    bool window_has_grown() const; // true if the window has grown enough to notify the peer

    bool has_syn() const { return has_syn_; }
    bool has_fin() const { return has_fin_; }
    tcp_seq next() const { return rcv_nxt_; }
    int buffered() const { return buffer_.length(); }

private:
    int room() const { return limit_ - buffer_.length(); }

    const int limit_;
    packet buffer_;
    reassembly_list<tcp_seq, tcp_fragment> out_of_order_; // data after gaps, all within the window
    std::optional<socket_event_recv> request_;

    tcp_seq rcv_nxt_;
    tcp_seq advertised_edge_;
    int advertised_ = 0;
    bool has_syn_ = false;
    bool has_fin_ = false; // true once the FIN and all data before it have arrived
};

} // namespace tarv_os

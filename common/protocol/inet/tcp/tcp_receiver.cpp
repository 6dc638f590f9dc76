#include "common/protocol/inet/tcp/tcp_receiver.h"

#include "common/protocol/inet/core/packet_head.h"

namespace tarv_os {

constexpr int growth_worth_an_update = 4000;
// Limits the pieces after gaps. Further ones are dropped, and will be retransmitted.
constexpr size_t most_pieces = 100;

void tcp_receiver::on_syn(const tcp_header& syn) {
    has_syn_ = true;
    rcv_nxt_ = syn.seq + 1;
    advertised_edge_ = syn.seq + std::min(limit_, tcp_max_window);
}

bool tcp_receiver::is_acceptable(const tcp_segment& segment) const {
    const int length = segment.sequence_length();
    const auto in_window = [&](tcp_seq seq) { return seq >= rcv_nxt_ && seq - rcv_nxt_ < room(); };
    if (!length)
        return segment.seq == rcv_nxt_ || in_window(segment.seq);
    return in_window(segment.seq) || in_window(segment.seq + (length - 1));
}

bool tcp_receiver::accept(tcp_segment& segment) {
    if (has_fin_)
        return false;
    packet data = std::move(segment.data);
    tcp_seq start = segment.seq + segment.syn;
    const tcp_seq end = start + data.length();
    if (start < rcv_nxt_) {
        data.drop_head(rcv_nxt_ - start);
        start = rcv_nxt_;
    }
    const int excess = (end - rcv_nxt_) - room();
    data.drop_tail(excess);

    const bool has_data = !data.empty();
    const bool in_order = start == rcv_nxt_;
    if (!in_order || out_of_order_.size()) {
        if (in_order || out_of_order_.size() < most_pieces)
            out_of_order_.add(start, std::move(data));
        data = out_of_order_.take(rcv_nxt_);
    }
    rcv_nxt_ += data.length();
    join_piece(buffer_, std::move(data));

    // A FIN that arrives early is ignored, and will be retransmitted.
    if (segment.fin && in_order && end == rcv_nxt_) {
        has_fin_ = true;
        rcv_nxt_ += 1;
        out_of_order_.clear();
    }
    return has_data || has_fin_;
}

void tcp_receiver::discard() {
    buffer_ = {};
    out_of_order_.clear();
}

std::optional<socket_event_recv_result> tcp_receiver::answer_request() {
    if (!request_)
        return {};
    const int wanted = std::max(request_->count, 0);
    const int there = std::min(wanted, buffer_.length());
    const bool closed = has_fin_ && (!wanted || there < wanted);
    const bool enough =
        there && (there == wanted || request_->options & socket_event_recv::partial);
    if (!closed && !enough)
        return {};
    request_.reset();
    return socket_event_recv_result{there ? buffer_.take_head(there) : packet::empty_packet(),
                                    closed ? socket_event_recv_result::closed
                                           : socket_event_recv_result::ok};
}

uint16_t tcp_receiver::advertise(std::optional<int> smallest) {
    advertised_ = std::clamp(room(), 0, tcp_max_window);
    if (smallest) {
        if (advertised_ < std::min(*smallest, limit_))
            advertised_ = 0;
        advertised_ = std::max(advertised_, advertised_edge_ - rcv_nxt_);
        advertised_edge_ = rcv_nxt_ + advertised_;
    }
    return static_cast<uint16_t>(advertised_);
}

bool tcp_receiver::window_has_grown() const {
    return std::min(room(), tcp_max_window) - advertised_ > growth_worth_an_update;
}

} // namespace tarv_os

#include "common/protocol/inet/tcp/tcp_sender.h"

#include "common/os/debug.h"
#include "common/protocol/inet/core/ip_api.h"
#include "common/protocol/inet/core/packet_head.h"

namespace tarv_os {

constexpr int32_t longest_rto = 150;
constexpr int32_t longest_retransmission_wait = 1000;
constexpr int most_retransmissions = 4;
constexpr int32_t longest_persist_wait = 3000;
constexpr uint32_t stopwatch_ticks = 100000;

void tcp_sender::open(tcp_seq iss, int mtu) {
    snd_una_ = snd_nxt_ = snd_wl2_ = timed_ = iss;
    syn_pending_ = true;
    const int fitting = std::min(mtu, ip_max_length) - tcp_header::plain_size;
    segment_size_ = fitting < 1 ? tcp_default_segment_size : fitting;
    cwnd_ = snd_wnd_ = segment_size_;
}

void tcp_sender::append(packet data) {
    unsent_.join(std::move(data));
    if (buffered() <= limit_)
        link_.has_room();
}

// ---- Acknowledgements and windows

void tcp_sender::on_syn(const tcp_header& syn) {
    snd_wnd_ = syn.window;
    snd_wl1_ = syn.seq;
}

bool tcp_sender::acknowledge(tcp_seq ack) {
    unanswered_probes_ = 0;
    int acknowledged = ack - snd_una_;
    if (acknowledged <= 0)
        return false;
    timers_.retransmission.stop();
    snd_una_ = ack;
    if (ack > timed_)
        sample_round_trip();
    acknowledged -= std::exchange(syn_pending_, false);
    if (fin_sent_ && ack == snd_nxt_) {
        fin_queued_ = false;
        fin_acknowledged_ = true;
    }
    const bool was_full = buffered() > limit_;
    in_flight_.drop_head(acknowledged);
    if (was_full && buffered() <= limit_)
        link_.has_room();

    if (state_ == state::retransmitting) {
        timeouts_ = 0;
        state_ = state::send_with_timer;
    }
    if (buffered() || fin_queued_ || fin_sent_)
        return true;
    state_ = state::send;
    return false;
}

bool tcp_sender::update_window(const tcp_header& segment) {
    if (segment.seq < snd_wl1_ || (segment.seq == snd_wl1_ && segment.ack_seq < snd_wl2_))
        return false;
    const bool wider =
        segment.ack_seq + segment.window > snd_wl2_ + snd_wnd_ || (!snd_wnd_ && segment.window);
    snd_wnd_ = segment.window;
    snd_wl1_ = segment.seq;
    snd_wl2_ = segment.ack_seq;
    if (wider && state_ == state::persist) {
        timers_.persist.stop();
        state_ = state::send_with_timer;
    }
    return wider;
}

// Updates the retransmission timeout by Van Jacobson's estimator. Also enlarges the congestion
// window, once a round trip.
void tcp_sender::sample_round_trip() {
    if (!timers_.stopwatch.running())
        return;
    const auto taken = static_cast<int32_t>(timers_.stopwatch.stop());
    if (!srtt_)
        srtt_ = 8 * taken;
    const int32_t error = taken - (srtt_ >> 3);
    srtt_ += error;
    rttvar_ += std::abs(error) - (rttvar_ >> 2);
    rto_ = std::max(((srtt_ >> 2) + rttvar_) >> 1, shortest_rto);
    if (rto_ > longest_rto) {
        debug::printf("tcb_rexmt=%u", rto_);
        rto_ = longest_rto;
    }
    cwnd_ += ssthresh_ <= cwnd_ ? int64_t{segment_size_} * segment_size_ / cwnd_ : segment_size_;
}

// ---- When to send

void tcp_sender::output() {
    switch (state_) {
    case state::send:
    case state::send_with_timer:
        return send_new();
    case state::persist: // leaves the timer running, so that new data doesn't delay the next probe
        return send_segment(link::sending::again);
    case state::silent:
    case state::retransmitting:
        return;
    }
}

void tcp_sender::timeout(tcp_timer timer) {
    const bool timed_out = timer == tcp_timer::retransmission;
    if (timed_out && (state_ == state::send_with_timer || state_ == state::retransmitting))
        retransmit();
    else if (state_ == state::send_with_timer)
        send_new();
    else if (state_ == state::persist && timer == tcp_timer::persist)
        probe();
}

int tcp_sender::unsent() const {
    return syn_pending_ ? 1 - flight() : buffered() + fin_queued_ - flight();
}

void tcp_sender::send_new() {
    if (!unsent()) {
        if (flight() && !timers_.retransmission.running())
            timers_.retransmission.start(rto_);
        if (link_.owes_ack())
            send_segment(link::sending::first);
        return;
    }
    if (!snd_wnd_ && !syn_pending_) {
        await_window();
        return send_segment(link::sending::first);
    }
    if (!timers_.stopwatch.running()) {
        timed_ = snd_nxt_;
        timers_.stopwatch.start(stopwatch_ticks);
    }
    state_ = state::send_with_timer;
    if (!timers_.retransmission.running())
        timers_.retransmission.start(rto_);
    while (unsent() && (syn_pending_ || flight() < std::min<int64_t>(snd_wnd_, cwnd_)))
        send_segment(link::sending::first);
}

void tcp_sender::await_window() {
    state_ = state::persist;
    timeouts_ = 0;
    timers_.persist.start(persist_timeout_ = rto_);
}

// Probes a closed window, in case the peer's update was lost. The old sequence number makes the
// peer answer. A peer that answers may keep its window closed forever (RFC 1122, section 4.2.2.17).
// Once the interval is at its longest, unanswered probes are counted like retransmissions, or the
// user would never be notified of a lost peer.
void tcp_sender::probe() {
    if (persist_timeout_ == longest_persist_wait && ++unanswered_probes_ > most_retransmissions)
        return link_.peer_is_lost();
    if (buffered())
        link_.transmit_ack(snd_una_ - 1);
    else
        send_segment(link::sending::again);
    persist_timeout_ = std::min(2 * persist_timeout_, longest_persist_wait);
    timers_.persist.start(persist_timeout_);
}

void tcp_sender::retransmit() {
    const bool is_loss = snd_wnd_ || syn_pending_; // else the peer has closed its window again
    if (is_loss && ++timeouts_ > most_retransmissions)
        return link_.peer_is_lost();
    timers_.stopwatch.stop(); // an acknowledgement could be for either transmission
    if (!is_loss) {
        await_window();
        return probe();
    }
    send_segment(link::sending::again);
    timers_.retransmission.start(std::min(rto_ << timeouts_, longest_retransmission_wait));
    if (std::exchange(state_, state::retransmitting) != state::retransmitting)
        ssthresh_ = cwnd_;
    ssthresh_ = std::max<int64_t>(std::min<int64_t>(snd_wnd_, ssthresh_) / 2, segment_size_);
    cwnd_ = segment_size_;
}

// ---- What to send

packet tcp_sender::data_to_send(link::sending how) {
    if (how == link::sending::again) {
        const int length = std::min({buffered(), snd_wnd_, segment_size_});
        if (length > in_flight_.length())
            in_flight_.join(unsent_.take_head(length - in_flight_.length()));
        return in_flight_.copy_head(length);
    }
    const int length = std::min({unsent_.length(), snd_wnd_ - flight(), segment_size_});
    if (length <= 0)
        return {};
    packet data = unsent_.take_head(length);
    in_flight_.join(data);
    return data;
}

void tcp_sender::send_segment(link::sending how) {
    tcp_segment segment;
    segment.seq = how == link::sending::again || syn_pending_ ? snd_una_ : snd_nxt_;
    if (syn_pending_) {
        segment.syn = true;
        segment.max_segment_size = segment_size_;
    } else {
        segment.data = data_to_send(how);
        segment.psh = !segment.data.empty();
        segment.fin = fin_queued_ && segment.seq + segment.data.length() == snd_una_ + buffered();
        fin_sent_ |= segment.fin;
    }
    snd_nxt_ = std::max(snd_nxt_, segment.seq + segment.sequence_length());
    link_.transmit(std::move(segment), how);
}

} // namespace tarv_os

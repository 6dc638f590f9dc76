// Handles the segments that a connection receives (RFC 793, section 3.9).
#include "common/os/kernel.h"
#include "common/protocol/inet/tcp/tcp_layer.h"
#include "common/protocol/inet/tcp/tcp_socket.h"

namespace tarv_os {

constexpr uint32_t fin_wait2_ticks = 60 * ticks_per_second;
constexpr uint32_t time_wait_ticks = 30 * ticks_per_second;

// A SYN may replace a connection that only lingers (RFC 1122, section 4.2.2.13). If its sequence
// number is old, it is a retransmission of that connection's SYN.
bool tcp_socket::may_be_replaced_by(const tcp_header& syn) const {
    return released_ &&
           (state_ == tcp_state::closed || (syn.syn && !syn.ack && syn.seq > receiver_.next()));
}

void tcp_socket::input(tcp_segment segment) {
    if (state_ == tcp_state::init || state_ == tcp_state::closed)
        return;
    if ((segment.syn && segment.fin) ||
        (state_ != tcp_state::syn_sent && !receiver_.is_acceptable(segment))) {
        if (state_ > tcp_state::syn_received && !segment.rst)
            transmit_ack(sender_.next());
        return;
    }
    in_input_ = true;
    input_by_state(segment);
    in_input_ = false;
    if (std::exchange(output_deferred_, false))
        output();
}

void tcp_socket::input_by_state(tcp_segment& segment) {
    if (state_ == tcp_state::syn_sent)
        return input_syn_sent(segment);
    if (segment.rst)
        return abort(0);
    if (segment.syn) {
        if (sender_.output_state() == tcp_sender::state::silent && !segment.ack)
            return;
        reset(segment);
        return abort(0);
    }
    if (state_ == tcp_state::syn_received)
        input_syn_received(segment);
    else
        input_synchronised(segment);
}

void tcp_socket::input_syn_sent(tcp_segment& segment) {
    if (segment.ack && segment.ack_seq != sender_.next())
        return reset(segment);
    if (segment.rst)
        return abort(0);
    if (!segment.syn)
        return reset(segment);
    if (segment.max_segment_size)
        sender_.limit_segment_size(*segment.max_segment_size);
    sender_.on_syn(segment);
    receiver_.on_syn(segment);
    ack_now_ = true;
    on_ack(segment);
    on_data(segment);
    if (sender_.syn_pending())
        return enter(tcp_state::syn_received); // simultaneous open
    establish();
    start_keep_alive();
}

// Only a peer that has received our SYN can acknowledge its number.
void tcp_socket::input_syn_received(tcp_segment& segment) {
    if (!segment.ack)
        return;
    if (segment.ack_seq != sender_.oldest() + 1 || segment.ack_seq != sender_.next())
        return reset(segment);
    on_ack(segment);
    establish();
    on_data(segment);
    start_keep_alive();
    update_closing_state();
}

void tcp_socket::input_synchronised(tcp_segment& segment) {
    if (segment.ack) {
        missed_probes_ = 0;
        on_ack(segment);
        on_data(segment);
        if (sender_.update_window(segment))
            output();
    }
    if (state_ == tcp_state::time_wait)
        timers_.closing.start(time_wait_ticks);
    else
        update_closing_state();
}

void tcp_socket::on_ack(const tcp_segment& segment) {
    if (!segment.ack)
        return;
    if (segment.ack_seq > sender_.next())
        transmit_ack(sender_.next());
    else if (sender_.acknowledge(segment.ack_seq))
        output();
}

void tcp_socket::on_data(tcp_segment& segment) {
    if (state_ == tcp_state::last_ack || receiver_.has_fin())
        return;
    ack_now_ |= receiver_.accept(segment);
    deliver();
    if (ack_now_)
        output();
}

void tcp_socket::establish() {
    enter(tcp_state::established);
    layer_.log(*this, "TCP-Up", key());
    if (passive_)
        send_bound(socket_event_accept_complete{});
    else
        send_bound(socket_event_connect_complete{});
}

// Enters the state that follows from the FINs of both sides.
void tcp_socket::update_closing_state() {
    const bool theirs = receiver_.has_fin(), ours = sender_.fin_acknowledged();
    if (state_ == tcp_state::last_ack && ours) {
        receiver_.discard();
        abort(0);
    } else if (theirs && ours) {
        enter_time_wait();
    } else if (state_ == tcp_state::established && theirs) {
        enter(tcp_state::close_wait);
    } else if (state_ == tcp_state::fin_wait1 && theirs) {
        enter(tcp_state::closing);
    } else if (state_ == tcp_state::fin_wait1 && ours) {
        enter(tcp_state::fin_wait2);
        timers_.closing.start(fin_wait2_ticks);
    }
}

void tcp_socket::enter_time_wait() {
    timers_.stop_all_but_closing();
    enter(tcp_state::time_wait);
    timers_.closing.start(time_wait_ticks);
    receiver_.discard();
    report_down(0);
}

void tcp_socket::reset(const tcp_segment& segment) {
    if (segment.rst)
        return;
    layer_.mib().count_reset();
    layer_.transmit(*this, tcp_reset_for(segment, segment.data.length() + segment.fin));
}

} // namespace tarv_os

#include "common/media/t38/t38.h"

namespace tarv_os {

constexpr int longest_piece = 24;
constexpr int longest_repeated = 6;
constexpr uint32_t repeat_ticks = 4;
constexpr uint32_t reorder_ticks = 10;
// Limits the memory that an unauthenticated sender can fill.
constexpr size_t max_waiting_datagrams = 256;

t38::t38(serial& owner, t38_user& user, bool trace, bool pass_through)
    : user_(user), trace_(trace), pass_through_(pass_through),
      repeat_timer_(owner, [this] { repeat(); }),
      reorder_timer_(owner, [this] { skip_missing(); }) {}

void t38::activate(bool on) {
    after_loss_ = false;
    repeated_.reset();
    if (!on)
        return;
    active_ = true;
    for (fax_message& message : std::exchange(send_backlog_, {}))
        send(std::move(message));
    for (packet& datagram : std::exchange(receive_backlog_, {}))
        receive(std::move(datagram));
}

void t38::stop_timers() {
    repeat_timer_.stop();
    reorder_timer_.stop();
}

// ---- Sending

static fax_control without_end(fax_control control) {
    if (control.is_indicator())
        return control;
    return control.with(control.field() < fax_field::t4_data ? fax_field::hdlc_data
                                                             : fax_field::t4_data);
}

void t38::send(fax_message message) {
    if (pass_through_)
        return user_.t38_send(std::move(message.data));
    if (!active_)
        return send_backlog_.push_back(std::move(message));
    for (; message.data.length() > longest_piece; message.data.drop_head(longest_piece))
        send_piece({without_end(message.control), message.data.copy_head(longest_piece)});
    send_piece(std::move(message));
}

void t38::send_piece(fax_message piece) {
    const std::optional<fax_message> before = std::exchange(repeated_, {});
    if (before)
        repeat_timer_.stop();
    user_.t38_send(udptl_encode(next_number_++, piece, before ? &*before : nullptr, trace_));
    if (piece.data.length() > longest_repeated)
        return;
    repeated_ = std::move(piece);
    repeat_timer_.start(repeat_ticks);
}

void t38::repeat() {
    if (!repeated_)
        return;
    user_.t38_send(udptl_encode(next_number_ - 1, *repeated_, nullptr, trace_));
    repeat_timer_.start(repeat_ticks);
}

// ---- Receiving

void t38::receive(packet datagram) {
    if (pass_through_) {
        user_.t38_deliver({fax_control(fax_control::uncoded), std::move(datagram)});
    } else if (!active_) {
        if (receive_backlog_.size() < max_waiting_datagrams)
            receive_backlog_.push_back(std::move(datagram));
    } else if (std::optional<udptl_datagram> read = udptl_decode(datagram, trace_)) {
        deliver_in_order(std::move(*read));
    }
}

void t38::deliver_in_order(udptl_datagram datagram) {
    // Extends the 16-bit number. Before the first datagram there is nothing to compare it with.
    const int64_t number =
        expected_ ? expected_ + static_cast<int16_t>(datagram.number - expected_) : datagram.number;
    if (number == expected_ + 1 && datagram.secondary)
        deliver(std::move(*datagram.secondary));
    if (number == expected_) {
        deliver(std::move(datagram.primary));
        deliver_held();
        if (held_.empty())
            reorder_timer_.stop();
    } else if (number > expected_ && !held_.contains(number) &&
               held_.size() < max_waiting_datagrams) {
        held_[number].reset(new held_datagram{std::move(datagram.primary)});
        if (held_.size() == 1)
            reorder_timer_.start(reorder_ticks);
    }
}

static fax_control as_damaged(fax_control control) {
    if (control.field() == fax_field::hdlc_fcs_ok)
        return control.with(fax_field::hdlc_fcs_bad);
    if (control.field() == fax_field::hdlc_fcs_ok_sig_end)
        return control.with(fax_field::hdlc_fcs_bad_sig_end);
    return control;
}

void t38::deliver(fax_messages messages) {
    held_.erase(expected_++);
    for (fax_message& message : messages) {
        fax_control& control = message.control;
        if (control.is_indicator())
            after_loss_ = false;
        else if (control.field() != fax_field::hdlc_data && std::exchange(after_loss_, false))
            control = as_damaged(control);
        user_.t38_deliver(std::move(message));
    }
}

void t38::deliver_held() {
    while (!held_.empty() && held_.begin()->first == expected_)
        deliver(std::move(held_.begin()->second->messages));
    if (!held_.empty())
        reorder_timer_.start(reorder_ticks);
}

void t38::skip_missing() {
    if (held_.empty())
        return;
    user_.t38_lost();
    expected_ = held_.begin()->first;
    after_loss_ = true;
    deliver_held();
}

} // namespace tarv_os

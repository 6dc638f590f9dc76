#include "common/protocol/h323/channel/logical_channels.h"

namespace tarv_os {

// ---- What others open and close

void logical_channels::note(const channel_numbers& opened) {
    for (const uint16_t number : opened.xmit)
        x_chs_[number] = false;
    for (const uint16_t number : opened.recv)
        r_chs_[number] = false;
}

void logical_channels::adopt(const channel_numbers& opened) {
    clear();
    note(opened);
    if (opened.xmit.empty())
        return;
    own_ = own_state::open;
    own_number_ = opened.xmit.front();
}

// `senders` are the channels that the sender of the message transmits on.
static void follow_relayed(h245_tag message, std::map<uint16_t, bool>& senders,
                           std::map<uint16_t, bool>& receivers) {
    switch (message.kind) {
    case h245_tag::open:
        senders[message.number] = false;
        break;
    case h245_tag::open_ack:
        receivers.try_emplace(message.number, false);
        break;
    case h245_tag::close:
        if (const auto closed = senders.find(message.number); closed != senders.end())
            closed->second = true;
        break;
    case h245_tag::close_ack:
    case h245_tag::open_reject:
        receivers.erase(message.number);
        break;
    case h245_tag::other:
    case h245_tag::capability_set:
        break;
    }
}

void logical_channels::relayed_out(h245_tag message) {
    follow_relayed(message, x_chs_, r_chs_);
}

void logical_channels::relayed_in(h245_tag message) {
    follow_relayed(message, r_chs_, x_chs_);
}

void logical_channels::end_relaying() {
    for (const auto& [number, closing] : numbers(r_chs_))
        if (closing)
            recv_clc(number);
}

void logical_channels::forget_states() {
    own_ = own_state::none;
    gave_way_ = false;
    peer_unanswered_.reset();
}

void logical_channels::clear() {
    forget_states();
    x_chs_.clear();
    r_chs_.clear();
}

// ---- The own channel

void logical_channels::send_olc(h245_open_channel channel) {
    own_number_ = channel.number;
    own_ = own_state::none;
    if (!transport_.send(std::move(channel)))
        return;
    own_ = own_state::opening;
    x_chs_[own_number_] = false;
}

void logical_channels::send_clc(uint16_t number) {
    if (const auto open = x_chs_.find(number); open != x_chs_.end())
        open->second = true;
    transport_.send(h245_close_channel{number});
}

void logical_channels::close_own() {
    if (!own_in_use())
        return;
    own_ = own_state::closing;
    send_clc(own_number_);
}

void logical_channels::close_all() {
    if (own_ != own_state::none)
        own_ = x_chs_.contains(own_number_) ? own_state::closing : own_state::none;
    for (const auto& [number, closing] : numbers(x_chs_))
        if (!closing)
            send_clc(number);
}

void logical_channels::close_first(const channel_numbers& stale) {
    note(stale);
    for (auto& [number, closing] : x_chs_)
        if (!std::exchange(closing, true))
            transport_.send_first(h245_close_channel{number});
}

void logical_channels::give_way() {
    gave_way_ = true;
    if (own_ == own_state::opening) {
        own_ = own_state::conflicting;
        return;
    }
    own_ = own_state::closing_to_reopen;
    send_clc(own_number_);
}

bool logical_channels::was_rejected_early() const {
    return own_ == own_state::conflicting && !x_chs_.contains(own_number_);
}

bool logical_channels::recv_olc_ack(uint16_t number) {
    if (number != own_number_)
        return false;
    if (own_ == own_state::conflicting)
        give_way();
    if (own_ != own_state::opening)
        return false;
    own_ = own_state::open;
    gave_way_ = false;
    return true;
}

bool logical_channels::recv_olc_reject(uint16_t number) {
    x_chs_.erase(number);
    return number == own_number_ && own_ == own_state::conflicting;
}

bool logical_channels::recv_clc_ack(uint16_t number) {
    // The channel may have been opened again since it was closed.
    if (const auto known = x_chs_.find(number); known != x_chs_.end() && known->second)
        x_chs_.erase(known);
    if (number != own_number_ || own_ < own_state::closing_to_reopen)
        return false;
    return std::exchange(own_, own_state::none) == own_state::closing_to_reopen;
}

void logical_channels::recv_request_channel_close(uint16_t number) {
    if (number != own_number_ || own_ == own_state::none || own_ == own_state::closing)
        return;
    transport_.send(h245_close_request_ack{number});
    own_ = own_state::closing;
    send_clc(number);
}

// ---- The peer's

void logical_channels::send_olc_ack(const h245_open_ack& ack) {
    r_chs_[ack.number] = false;
    transport_.send(ack);
}

void logical_channels::leave_unanswered(uint16_t number) {
    peer_unanswered_ = number;
}

void logical_channels::recv_clc(uint16_t number) {
    r_chs_.erase(number);
    if (peer_unanswered_ == number)
        peer_unanswered_.reset();
    transport_.send(h245_close_ack{number});
}

} // namespace tarv_os

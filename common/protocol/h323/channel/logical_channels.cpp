#include "common/protocol/h323/channel/logical_channels.h"

#include "common/protocol/h323/h245/media_key.h"

namespace tarv_os {

// ---- The media

const media_selection& logical_channels::apply() {
    selected_.applied = true;
    return selected_;
}

void logical_channels::complete_capabilities(peer_place peer) {
    local_.complete(peer);
    const std::vector<coder_entry>& coders = local_.own().coders;
    if (!local_.is_local() && !coders.empty())
        selected_.multicast = {coders.front().multicast_addr, coders.front().multicast_port};
}

// ---- Channels opened or closed by others

void logical_channels::add(const channel_numbers& opened) {
    for (const uint16_t number : opened.xmit)
        sent_channels_[number] = false;
    for (const uint16_t number : opened.recv)
        received_channels_[number] = false;
}

void logical_channels::adopt(media_selection selection, const channel_numbers& opened) {
    clear();
    selected_ = std::move(selection);
    local_.save_own();
    add(opened);
    if (opened.xmit.empty())
        return;
    own_ = own_state::open;
    own_number_ = opened.xmit.front();
}

// `senders` are the channels on which the sender of the message transmits media.
static void follow_relayed(h245_tag message, std::map<uint16_t, bool>& senders,
                           std::map<uint16_t, bool>& receivers) {
    switch (message.kind) {
    case h245_tag::open:
        senders[message.number] = false;
        break;
    case h245_tag::close:
        if (const auto closed = senders.find(message.number); closed != senders.end())
            closed->second = true;
        break;
    case h245_tag::close_ack:
    case h245_tag::open_reject:
        receivers.erase(message.number);
        break;
    case h245_tag::open_ack: // may be late, for a channel of a phone that rang before
    case h245_tag::other:
    case h245_tag::capability_set:
        break;
    }
}

void logical_channels::relayed_out(h245_tag message) {
    follow_relayed(message, sent_channels_, received_channels_);
}

void logical_channels::relayed_in(h245_tag message) {
    follow_relayed(message, received_channels_, sent_channels_);
}

void logical_channels::end_relaying() {
    for (const auto& [number, closing] : numbers(received_channels_))
        if (closing)
            recv_clc(number);
}

void logical_channels::forget_states() {
    own_ = own_state::none;
    has_yielded_ = false;
    peer_unanswered_.reset();
}

void logical_channels::clear() {
    forget_selection();
    forget_states();
    sent_channels_.clear();
    received_channels_.clear();
}

// ---- Our channel

void logical_channels::open_own(const capability_exchange::match& common, uint32_t peer_id) {
    media_stream& audio = selected_.audio;
    if (common.own) {
        if (!audio.coder)
            audio.coder = common.peer->coder;
        const auto [shorter, longer] = std::minmax(common.own->xmit, common.peer->recv);
        audio.xmit = shorter ? shorter : longer; // 0: no packet time was given
        audio.xmit_type = dynamic_payload_type(common.own->pt);
    }
    selected_.peer_id = peer_id;
    if (h235_key_)
        selected_.own_key = local_.own().key;
    send_olc();
}

void logical_channels::play_music(uint16_t coder) {
    constexpr uint16_t packet_time = 100;
    selected_.audio = {.coder = coder, .xmit = packet_time};
    send_olc();
}

static uint8_t session_for(uint16_t number) {
    return is_fax(number) ? 3 : 1;
}

// T.38 over TCP has no control channel.
static std::optional<transport_address> control_address(uint16_t number, transport_address media) {
    if (number == coder::t38tcp)
        return {};
    ++media.port;
    return media;
}

void logical_channels::send_olc() {
    const media_stream& audio = selected_.audio;
    const bool silence = local_.settings().sc;
    h245_media media = media_of(local_.own(), {.coder = audio.coder, .pt = audio.xmit_type},
                                audio.xmit, h235_key_.has_value());
    media.silence = silence;
    h245_rtp_parameters rtp{.session = session_for(audio.coder),
                            .media_guaranteed = audio.coder == coder::t38tcp,
                            .control =
                                control_address(audio.coder, local_.address_for(audio.coder))};
    if (rtp.control)
        rtp.control_guaranteed = false;
    if (!is_fax(audio.coder)) {
        rtp.silence = silence;
        rtp.payload_type = audio.xmit_type;
        if (selected_.multicast.port)
            rtp.media = selected_.multicast;
    }
    h245_open_channel channel{.data = media, .rtp = rtp};
    if (h235_key_)
        channel.h235_key = key_encode(selected_.own_key, *h235_key_, trace_);
    own_number_ = channel.number;

    own_ = own_state::none;
    if (!transport_.send(std::move(channel)))
        return;
    own_ = own_state::opening;
    sent_channels_[own_number_] = false;
}

void logical_channels::send_clc(uint16_t number) {
    if (const auto open = sent_channels_.find(number); open != sent_channels_.end())
        open->second = true;
    transport_.send(h245_close_channel{number});
}

void logical_channels::close_own() {
    if (!own_in_use())
        return;
    own_ = own_state::closing;
    send_clc(own_number_);
}

void logical_channels::reopen_if_closing() {
    if (own_ == own_state::closing)
        own_ = own_state::closing_to_reopen;
}

void logical_channels::close_all() {
    if (own_ != own_state::none)
        own_ = sent_channels_.contains(own_number_) ? own_state::closing : own_state::none;
    for (const auto& [number, closing] : numbers(sent_channels_))
        if (!closing)
            send_clc(number);
}

void logical_channels::close_all_ahead_of_queue(const channel_numbers& stale) {
    add(stale);
    for (auto& [number, closing] : sent_channels_)
        if (!std::exchange(closing, true))
            transport_.send_ahead_of_queue(h245_close_channel{number});
}

void logical_channels::yield_to_master() {
    has_yielded_ = true;
    if (own_ == own_state::opening) {
        own_ = own_state::conflicting;
        return;
    }
    own_ = own_state::closing_to_reopen;
    send_clc(own_number_);
}

bool logical_channels::was_rejected_early() const {
    return own_ == own_state::conflicting && !sent_channels_.contains(own_number_);
}

bool logical_channels::recv_olc_ack(const h245_open_ack& ack) {
    if (ack.number != own_number_)
        return false;
    if (own_ == own_state::conflicting)
        yield_to_master();
    if (own_ != own_state::opening)
        return false;
    own_ = own_state::open;
    has_yielded_ = false;
    selected_.audio.remote = ack.media.value_or(transport_address{});
    return true;
}

bool logical_channels::recv_olc_reject(uint16_t number) {
    sent_channels_.erase(number);
    return number == own_number_ && own_ == own_state::conflicting;
}

bool logical_channels::recv_clc_ack(uint16_t number) {
    // If our channel has been opened again since, this acknowledges the closing of the earlier one.
    if (const auto known = sent_channels_.find(number);
        known != sent_channels_.end() && known->second)
        sent_channels_.erase(known);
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

// ---- The peer's channel

bool logical_channels::accept(const h245_open_channel& channel, const h245_media& media) {
    const h245_rtp_parameters rtp = channel.rtp.value_or(h245_rtp_parameters{});
    selected_.multicast =
        rtp.media && ip_addr_is_multicast(rtp.media->ip) ? *rtp.media : transport_address{};
    media_stream& audio = selected_.audio;
    audio.coder = media.coder;
    audio.recv = media.packet_time;
    audio.silence = media.silence || rtp.silence.value_or(false);
    audio.recv_type = dynamic_payload_type(rtp.payload_type);
    send_olc_ack(channel.number);
    if (!h235_key_ || channel.h235_key.empty())
        return false;
    selected_.peer_key =
        key_decode(channel.h235_key, media.h235_suite ? media.h235_suite : +srtp_suite::aes128_80,
                   *h235_key_, trace_);
    return true;
}

void logical_channels::send_olc_ack(uint16_t number) {
    const uint16_t received = selected_.audio.coder;
    const transport_address here = local_.address_for(received);
    if (local_.transport().rtp_port) {
        received_channels_[number] = false;
        transport_.send(
            h245_open_ack{number, session_for(received), here, control_address(received, here)});
    } else if (!selected_.multicast.port) {
        peer_unanswered_ = number;
    }
}

void logical_channels::answer_peer() {
    if (const auto number = std::exchange(peer_unanswered_, {}))
        send_olc_ack(*number);
}

void logical_channels::recv_clc(uint16_t number) {
    received_channels_.erase(number);
    if (peer_unanswered_ == number)
        peer_unanswered_.reset();
    transport_.send(h245_close_ack{number});
}

} // namespace tarv_os

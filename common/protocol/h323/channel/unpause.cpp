// The media of a call move when it is held, transferred or joined with another one. The call logic
// pauses both channels and unpauses them, and passes on what they then tell each other:
//
//     UNPAUSE_ACK     the own reference
//     UNPAUSE_START   the other's reference, when it has come
//     UNPAUSE_DONE    that again, when the old media are down, with the peer's open proposal
#include "common/protocol/h323/channel/h323_channel.h"

namespace tarv_os {

// ---- Taking the media down

void h323_channel::on_pause(channel_event_pause& e) {
    pause(e.value);
}

void h323_channel::pause(uint16_t music_coder) {
    const bool tcs_was_sent = capabilities_.forget_own();
    const bool had_coder = selected_.audio.coder;
    mode_ = mode::pause;
    unpause_ = {};
    own_ = {};
    own_items_ = {};
    pending_.reset();
    selected_ = {};
    fast_start_used_ = mode_changing_ = false;
    channels_.forget_states();
    media_close();

    if (state_ == state::restart_initializing) {
        call_.channel_initialized(false);
        state_ = remote_efc_ ? state::opened_efc : state::opened;
    } else if (state_ == state::req_mode_closing) {
        state_ = state::opened;
    }

    if (state_ == state::opened_efc && (had_coder || !channels_.empty())) {
        efc_close();
        call_.efc_send({.efc_command = efc::close});
    } else if ((state_ == state::opening || state_ == state::opened) &&
               (tcs_was_sent || !channels_.empty())) {
        capabilities_.send_empty_tcs();
        channels_.close_all();
        channels_.end_relaying();
        music_coder_ = music_coder;
        reopen_pending();
    }
}

void h323_channel::reopen_pending() {
    constexpr uint16_t music_packet_time = 100;
    if (!music_coder_ || !channels_.empty())
        return;
    selected_.audio = {.coder = std::exchange(music_coder_, 0), .xmit = music_packet_time};
    send_olc();
}

void h323_channel::h245_while_paused(const h245_message& message) {
    if (const auto* set = std::get_if<h245_capability_set>(&message)) {
        const bool pauses = set->alternatives.empty();
        if (!pauses && !capabilities_.own_sent())
            capabilities_.send_empty_tcs();
        channels_.close_all();
        if (pauses || state_ == state::paused)
            state_ = pauses ? state::paused : state::opened;
    } else if (const auto* opened = std::get_if<h245_open_ack>(&message)) {
        if (channels_.recv_olc_ack(opened->number))
            selected_.audio.remote = opened->media.value_or(transport_address{});
    } else if (const auto* refused = std::get_if<h245_open_reject>(&message)) {
        channels_.recv_olc_reject(refused->number);
    } else if (const auto* closed = std::get_if<h245_close_ack>(&message)) {
        channels_.recv_clc_ack(closed->number);
    } else {
        h245_housekeeping(message);
    }
    reopen_pending();
    pause_progress();
}

// ---- Agreeing with the other channel

// The lower reference acts where it is nobody's turn. That should be the side with extended fast
// connect, or else the one that was called.
void h323_channel::unpause(channel_event_unpause&) {
    constexpr uint32_t sent_setup = 1u << 30, lacks_efc = 1u << 31;
    if (!is_paused())
        pause(0);
    mode_ = mode::start;
    music_coder_ = 0;
    tcs_forwarded_ = unpause_.started = unpause_.done = false;
    unpause_.ref = std::max((kernel::box_unique_id() & (sent_setup - 1)) |
                                (sends_setup_ ? sent_setup : 0) | (remote_efc_ ? 0 : lacks_efc),
                            1u);
    send_bound(channel_event_unpause_ack{unpause_.ref});
}

void h323_channel::unpause_ack(channel_event_unpause_ack& e) {
    unpause_.peer_ref = e.ref;
    send_bound(channel_event_unpause_start{e.ref});
}

void h323_channel::unpause_start(channel_event_unpause_start& e) {
    if (mode_ != mode::start || e.ref != unpause_.ref)
        return;
    unpause_.started = true;
    channels_.close_own();
    if (state_ == state::opened && !capabilities_.stored())
        transport_.send(h245_capability_request{});
    pause_progress();
}

void h323_channel::unpause_done(channel_event_unpause_done& e) {
    if (!e.ref)
        return take_descriptor(e.channels);
    if (mode_ != mode::start || e.ref != unpause_.ref)
        return;
    unpause_.done = true;
    take_capabilities(e.channels);
    queue items;
    if (e.faststart)
        items.put_tail(std::move(e.faststart));
    own_items_ = std::vector(items.begin(), items.end());
    pause_progress();
}

// The call logic hands over media without an unpause.
void h323_channel::take_descriptor(const packet& descriptor) {
    if (mode_ == mode::local) {
        if (state_ <= state::starting)
            return;
        media_initialized(); // for a new taker of the running media
        if (own_.coders.empty())
            take_capabilities(descriptor);
    } else if (mode_ != mode::none &&
               channels_packet_peek(descriptor).type == channels_type::local) {
        unpause_ = {};
        take_capabilities(descriptor);
        unpause_continue();
    }
}

bool h323_channel::media_are_down() {
    switch (state_) {
    case state::start:
    case state::fast_start:
    case state::opened_efc:
        return media_close();
    case state::opening:
    case state::opened:
        return channels_.empty() && !capabilities_.unacknowledged() && media_close();
    case state::paused:
    case state::req_mode_closing:
        return false;
    case state::starting:
    case state::init:
    case state::fast_start_complete:
    case state::connecting:
    case state::restart_initializing:
        break;
    }
    return channels_.empty() && media_close();
}

void h323_channel::pause_progress() {
    if (mode_ != mode::start || !(unpause_.started || unpause_.done) || !media_are_down())
        return;
    if (std::exchange(unpause_.started, false))
        describe_media();
    if (std::exchange(unpause_.done, false))
        unpause_continue();
}

// A peer without extended fast connect can only be answered in the first message with media. One
// that has not been called yet is hoped to have it.
void h323_channel::describe_media() {
    const bool fresh = take_setup_offer();
    const bool not_called =
        !setup_received_ && (state_ == state::start || (state_ == state::starting && sends_setup_));
    const channels_type type =
        remote_efc_ || not_called ? channels_type::h323efc : channels_type::h323;
    if (state_ == state::start)
        proposal_pending_ = peer_proposes_;

    channel_event_unpause_done done{.ref = unpause_.peer_ref, .channels = packet_from_type(type)};
    if (proposal_pending_ || (fresh && (remote_efc_ || state_ == state::start)))
        done.channels = peer_.encode_as(type);
    if (proposal_pending_) {
        queue elements;
        for (const packet& element : peer_elements_)
            elements.put_tail(element);
        done.faststart = elements.get_all();
    }
    send_bound(std::move(done));
}

} // namespace tarv_os

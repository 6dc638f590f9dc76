// New media after a pause, in the mode given by the other channel's descriptor.
#include "common/protocol/h323/channel/h323_channel.h"

namespace tarv_os {

void h323_channel::unpause_continue() {
    session_.start_anew();
    if (state_ == state::init) // the call hasn't sent its first message yet
        state_ = state::starting;

    const channels_type type = local_.own().type;
    const bool between_h323 = type == channels_type::h323 || type == channels_type::h323efc;
    local_.set_mode_from(between_h323 && lacks_h245() ? channels_type::remote : type);
    if (local_.is_local())
        return local_restart();
    if (local_.negotiates())
        return remote_restart();
    if (!local_.is_transit())
        return;
    if (type == channels_type::h323efc &&
        (session_.has_efc() || (sends_setup_ && state_ <= state::starting)))
        transit_restart_efc(std::exchange(other_items_, {}));
    else
        transit_restart_h245(std::exchange(other_items_, {}));
}

// If both peers have an open proposal, only the one at the channel with the lower reference is
// answered. If neither peer has one, that channel asks its peer for a proposal.
channels_command h323_channel::restart_command(bool has_media) const {
    const bool peer_proposes = fast_connect_.has_proposal();
    const bool has_partner = local_.is_transit() || local_.other_leg_chooses();
    if (has_partner && peer_proposes == has_media && unpause_.has_lower_ref())
        return peer_proposes ? channels_command::none : channels_command::request;
    return has_media ? channels_command::proposal : channels_command::none;
}

// Stores the media for the call's first message, which has been waiting for them.
void h323_channel::prepare_message(channels_command command, packet_list items) {
    pending_ = {.command = command};
    if (command != channels_command::proposal)
        return;
    pending_->channels = local_.own().encode();
    pending_->faststart = std::move(items);
}

void h323_channel::agree(phase next) {
    state_ = state::agreeing;
    session_.enter(next);
}

// ---- Media in this device

void h323_channel::local_restart() {
    local_.set_signaling_addr(local_.signaling_addr());
    local_.set_sends_first(unpause_.has_lower_ref());
    if (local_.is_exclusive_relay())
        local_.use_exclusive_coder();
    other_items_ = {};
    restart_command_ = restart_command(!local_.own().coders.empty());
    if (restart_command_ != channels_command::proposal)
        local_.drop_coders();

    if (state_ == state::start) {
        if (restart_command_ == channels_command::request)
            call_.deliver(sig_event_channels{{.channels = packet_from_type(channels_type::relay),
                                              .command = channels_command::close}});
        return;
    }
    if (state_ != state::starting)
        agree(phase::restarting);
    else if (restart_command_ == channels_command::none)
        return; // the other leg's answer or proposal will start the media
    else
        prepare_message(restart_command_);
    call_.mark_channel_initialized();
    create_media(local_.own());
}

void h323_channel::finish_local_restart() {
    const channels_command command = std::exchange(restart_command_, channels_command::none);
    // H.245 can't wait for the other leg's codecs. If they aren't known yet, it offers the
    // preferred one.
    if (command == channels_command::proposal || !session_.has_efc())
        session_.media.complete_capabilities();
    if (!session_.has_efc()) {
        fast_connect_.forget_proposal();
        agree(phase::opening);
        return lacks_h245() ? fast_connect_.resume_answer() : start_h245();
    }
    agree(phase::efc);
    fast_connect_.restart(command);
}

// ---- Media at the peer of a leg that isn't H.323

void h323_channel::remote_restart() {
    if (state_ == state::start)
        return;
    session_.media.complete_capabilities();
    const bool has_coders = !local_.own().coders.empty();
    const channels_command command = restart_command(has_coders);
    packet_list items = std::exchange(other_items_, {});
    if (state_ == state::starting) {
        if (command == channels_command::none)
            return;
        prepare_message(command, std::move(items));
        end_start(start_result::ready);
    } else if (!session_.has_efc()) {
        agree(has_coders ? phase::opening : phase::waiting);
        start_h245();
        seek_offer();
    } else {
        agree(phase::efc);
        fast_connect_.restart(command, items);
    }
}

// ---- Between two H.323 legs

void h323_channel::transit_restart_efc(packet_list elements) {
    call_media media{.channels = local_.own().encode(),
                     .command = restart_command(!elements.empty())};
    if (media.command == channels_command::proposal)
        media.faststart = std::move(elements);
    else if (media.command == channels_command::none && !fast_connect_.has_proposal())
        local_.forget_own();

    switch (state_) {
    case state::start:
        return keep_until_start(std::move(media));
    case state::starting:
        return put_into_first_message(std::move(media));
    case state::init:
    case state::fast_start:
    case state::agreeing:
        return send_during_call(media);
    }
}

void h323_channel::keep_until_start(call_media media) {
    other_items_ = std::move(media.faststart);
    if (media.command == channels_command::request)
        call_.deliver(sig_event_channels{{.channels = packet_from_type(channels_type::h323efc),
                                          .command = channels_command::request}});
}

// The message waits until there are media for it.
void h323_channel::put_into_first_message(call_media media) {
    if (media.command == channels_command::none)
        return;
    pending_ = std::move(media);
    end_start(start_result::ready);
}

void h323_channel::send_during_call(const call_media& media) {
    if (session_.uses_efc() && media.command == channels_command::none)
        return;
    agree(phase::efc);
    fast_connect_.command(media);
}

void h323_channel::transit_restart_h245(packet_list elements) {
    const bool awaits_connection = state_ == state::agreeing &&
                                   session_.where() == phase::waiting &&
                                   !session_.transport.is_up();
    if (state_ == state::start) {
        other_items_ = std::move(elements);
    } else if (state_ == state::starting) {
        put_into_first_message({.channels = local_.own().encode_as(channels_type::h323),
                                .command = channels_command::proposal,
                                .faststart = sends_setup_ ? std::move(elements) : packet_list()});
    } else if (session_.uses_efc()) {
        fast_connect_.leave();
    } else if (!awaits_connection) {
        agree(phase::opened);
        session_.transit.send_stored(session_.capabilities().stored());
    }
}

} // namespace tarv_os

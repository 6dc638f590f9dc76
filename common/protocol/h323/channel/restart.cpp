// New media after a pause, in the mode that the other channel's descriptor asks for. Where both
// peers have a proposal open, the one of the channel with the lower reference is answered; where
// neither has, that channel asks for one.
#include "common/protocol/h323/channel/h323_channel.h"

namespace tarv_os {

void h323_channel::unpause_continue() {
    capabilities_.forget_own();
    selected_ = {};
    relay_ = own_.type == channels_type::relay;
    if (state_ == state::init) // the call has not yet used what it was ready with
        state_ = state::starting;

    switch (own_.type) {
    case channels_type::none:
        mode_ = mode::none;
        return;
    case channels_type::local:
    case channels_type::relay:
        mode_ = mode::local;
        return local_restart();
    case channels_type::h323:
    case channels_type::h323efc:
        mode_ = mode::transit;
        if (own_.type == channels_type::h323efc &&
            (remote_efc_ || (sends_setup_ && state_ <= state::starting)))
            return transit_restart_efc(std::exchange(own_items_, {}));
        return transit_restart_h245(std::exchange(own_items_, {}));
    case channels_type::remote:
    case channels_type::skinny:
    case channels_type::sip:
        mode_ = mode::remote;
        return remote_restart();
    }
}

// The call has been waiting to send its first message with media.
void h323_channel::start_with(call_media media) {
    pending_ = std::move(media);
    ready();
}

// ---- Media in this box

channels_command h323_channel::local_restart_command() {
    const bool has_coders = !own_.coders.empty();
    if (other_leg_chooses() && proposal_pending_ == has_coders && unpause_.has_lower_ref())
        return proposal_pending_ ? channels_command::none : channels_command::request;
    return has_coders ? channels_command::proposal : channels_command::none;
}

void h323_channel::local_restart() {
    local_.set_signaling_addr(local_.signaling_addr());
    relay_starts_ = relay_ && unpause_.has_lower_ref();
    if (exclusive_relay())
        own_ = local_.exclusive_descriptor();
    own_items_ = {};
    restart_command_ = local_restart_command();
    if (restart_command_ != channels_command::proposal)
        own_.coders.clear();

    if (state_ == state::start) {
        if (restart_command_ == channels_command::request)
            send_channels({.channels = packet_from_type(channels_type::relay),
                           .command = channels_command::close});
        return;
    }
    if (state_ != state::starting)
        state_ = state::restart_initializing;
    else if (restart_command_ == channels_command::none)
        return; // the other leg's answer or proposal will start it
    else if (restart_command_ == channels_command::request)
        pending_ = {.command = restart_command_};
    else
        pending_ = {.channels = own_.encode(), .command = restart_command_};
    call_.mark_channel_initialized();
    create_media(own_);
}

void h323_channel::finish_local_restart() {
    const channels_command command = std::exchange(restart_command_, channels_command::none);
    // H.245 has no way to wait for the other leg: without coders it names the preferred one.
    if (command == channels_command::proposal || !remote_efc_)
        complete_capabilities();
    if (!remote_efc_) {
        peer_proposes_ = proposal_pending_ = false;
        set_state(state::opening);
        return h245_address();
    }
    set_state(state::opened_efc);
    if (command == channels_command::proposal)
        efc_propose({});
    else if (command == channels_command::request)
        efc_send(efc::request);
}

// ---- Media at the peer of a leg that is not H.323

void h323_channel::remote_restart() {
    if (state_ == state::start)
        return;
    complete_capabilities();
    const bool has_coders = !own_.coders.empty();
    const bool lower = unpause_.has_lower_ref();
    const bool proposes = has_coders && !(proposal_pending_ && lower);
    const bool requests = !has_coders && !proposal_pending_ && lower;
    packet_list items = std::exchange(own_items_, {});

    if (state_ == state::starting) {
        if (proposes)
            start_with({.channels = own_.encode(),
                        .command = channels_command::proposal,
                        .faststart = std::move(items)});
        else if (requests)
            start_with({.command = channels_command::request});
    } else if (!remote_efc_) {
        set_state(has_coders ? state::opening : state::fast_start_complete);
        h245_address();
    } else {
        set_state(state::opened_efc);
        if (proposes)
            efc_propose(items);
        else if (requests)
            efc_send(efc::request);
    }
}

// ---- Between two H.323 legs

void h323_channel::transit_restart_efc(packet_list elements) {
    call_media media{.channels = own_.encode()};
    const bool yields = proposal_pending_ == !elements.empty() && unpause_.has_lower_ref();
    if (!elements.empty() && !yields) {
        media.command = channels_command::proposal;
        media.faststart = std::move(elements);
    } else if (yields && !proposal_pending_) {
        media.command = channels_command::request;
    } else if (!proposal_pending_) {
        own_ = {};
    }

    if (state_ == state::start) {
        own_items_ = std::move(media.faststart);
        if (media.command == channels_command::request)
            send_channels({.channels = packet_from_type(channels_type::h323efc),
                           .command = channels_command::request});
    } else if (state_ == state::starting) {
        if (media.command != channels_command::none)
            start_with(std::move(media));
    } else if (state_ != state::opened_efc || media.command != channels_command::none) {
        set_state(state::opened_efc);
        efc_command(media);
    }
}

void h323_channel::transit_restart_h245(packet_list elements) {
    if (state_ == state::start) {
        own_items_ = std::move(elements);
    } else if (state_ == state::starting) {
        own_.type = channels_type::h323;
        start_with({.channels = own_.encode(),
                    .command = channels_command::proposal,
                    .faststart = sends_setup_ ? std::move(elements) : packet_list()});
    } else if (state_ == state::opened_efc) {
        leave_efc();
    } else if (state_ != state::fast_start_complete || transport_.is_up()) {
        set_state(state::opened);
        forward_stored_tcs();
    }
}

} // namespace tarv_os

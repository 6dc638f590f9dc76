// With extended fast connect (H.460.6) proposals and answers go on for the whole call, and H.245
// has no part in the media.
#include "common/protocol/h323/channel/h323_channel.h"

namespace tarv_os {

void h323_channel::efc_send(uint8_t command, packet_list elements, bool replaces_features) {
    call_.efc_send({.fast_start = std::move(elements),
                    .efc_command = command,
                    .efc_features = efc::feature,
                    .replaces_features = replaces_features});
}

void h323_channel::efc_propose(const packet_list& of_user, bool replaces_features) {
    if (packet_list elements = propose(of_user); !elements.empty())
        efc_send(efc::proposal, std::move(elements), replaces_features);
}

void h323_channel::efc_close() {
    clear_media();
    peer_proposes_ = proposal_pending_ = false;
}

// ---- From the peer

// A peer gives it up when its call is joined with one that lacks it, and takes it up again later.
bool h323_channel::follow_efc_feature(const h323_media_message& message) {
    const bool announced = (message.efc_features & efc::feature) == efc::feature;
    if (state_ == state::opened_efc) {
        if (announced || !message.replaces_features)
            return false;
        remote_efc_ = false;
        efc_close();
        set_state(negotiates() ? state::opening : state::opened);
        return true;
    }
    if (!announced || !(message.efc_command || message.replaces_features) ||
        state_ < state::fast_start_complete || !efc_allowed())
        return false;
    remote_efc_ = true;
    clear_media();
    set_state(state::opened_efc);
    return true;
}

void h323_channel::efc_message(h323_media_message& message, bool feature_changed) {
    const bool says_something = message.efc_command || !message.fast_start.empty();
    if (mode_ == mode::transit && (says_something || feature_changed))
        return efc_transit(message);
    if (!says_something || state_ != state::opened_efc)
        return;
    if (negotiates())
        return efc_answer(message);
    peer_proposes_ = proposal_pending_ = false;
    if (message.efc_command & efc::request)
        call_.efc_send({.efc_command = efc::close});
}

void h323_channel::efc_answer(h323_media_message& message) {
    if (message.efc_command & efc::request) {
        if (other_leg_chooses())
            return send_channels({.command = channels_command::request});
        complete_capabilities();
        efc_propose({});
    } else if (message.efc_command & efc::proposal) {
        efc_take_proposal(std::move(message.fast_start));
    } else if (message.efc_command & efc::close) {
        efc_close();
        media_update(nullptr);
        selected_ = {};
        if (other_leg_chooses())
            send_channels({.command = channels_command::close});
    } else if (!own_.coders.empty()) {
        if (call_media taken = take_answer(std::move(message.fast_start)); taken.channels)
            send_selection(std::move(taken.faststart));
    }
}

void h323_channel::efc_take_proposal(packet_list elements) {
    peer_ = read_offer(elements, rules());
    peer_.type = descriptor_type();
    peer_elements_ = std::move(elements);
    peer_proposes_ = proposal_pending_ = !peer_.coders.empty();
    if (mode_ == mode::transit || other_leg_chooses())
        return send_channels({.channels = peer_.encode(),
                              .command = channels_command::proposal,
                              .faststart = peer_elements_});
    if (!peer_proposes_)
        return;
    if (packet_list answer = answer_offer({}); !answer.empty())
        efc_send(efc::selection, std::move(answer));
}

void h323_channel::efc_transit(h323_media_message& message) {
    if (message.efc_command & efc::proposal)
        return efc_take_proposal(std::move(message.fast_start));
    call_media media{.command = channels_command::select,
                     .faststart = std::move(message.fast_start)};
    channel_numbers opened;
    media.channels = read_answer(media.faststart, opened, rules()).encode_as(descriptor_type());
    if (message.efc_command & efc::close) {
        media.command = channels_command::close;
        efc_close();
    } else if (message.efc_command & efc::request) {
        media.command = channels_command::request;
    } else {
        channels_.note(opened);
    }
    send_channels(std::move(media));
}

// ---- From the call logic

void h323_channel::leave_efc() {
    efc_close();
    call_.efc_send({.replaces_features = true});
    set_state(state::opened);
}

// Only a peer with extended fast connect can be sent anything but an answer.
h323_media_message h323_channel::transit_message(const call_media& user) {
    if (user.channels)
        own_ = channels::decode(user.channels);
    const bool in_efc = state_ == state::opened_efc;
    h323_media_message message;
    if (user.command == channels_command::request || user.command == channels_command::close) {
        if (user.command == channels_command::close)
            efc_close();
        if (in_efc)
            message.efc_command =
                user.command == channels_command::close ? efc::close : efc::request;
    } else if (user.command != channels_command::proposal) {
        channel_numbers opened;
        message.fast_start = pass_answer(user.faststart, own_.key, opened, rules());
        channels_.note(opened);
    } else if (in_efc) {
        message.fast_start = pass_proposal(user.faststart, own_.key, rules());
        message.efc_command = message.fast_start.empty() ? efc::selection : efc::proposal;
    }
    if (!message.fast_start.empty()) {
        fast_start_used_ = true;
        proposal_pending_ = false;
    }
    return message;
}

void h323_channel::efc_command(const call_media& user) {
    if (mode_ == mode::transit) {
        const channels_type type = channels_packet_peek(user.channels).type;
        if (state_ == state::opened_efc && type == channels_type::h323)
            return leave_efc();
        if (state_ == state::opened && type == channels_type::h323efc && remote_efc_) {
            clear_media();
            set_state(state::opened_efc);
        }
        if (state_ != state::opened_efc)
            return;
        h323_media_message message = transit_message(user);
        return efc_send(message.efc_command, std::move(message.fast_start), true);
    }
    if (!negotiates())
        return;
    switch (user.command) {
    case channels_command::proposal:
        take_capabilities(user.channels);
        complete_capabilities();
        return efc_propose(user.faststart, true);
    case channels_command::none:
    case channels_command::select:
        if (!user.channels || !(proposal_pending_ || (peer_proposes_ && other_leg_chooses())))
            return;
        take_capabilities(user.channels);
        if (packet_list answer = answer_offer(user); !answer.empty())
            efc_send(efc::selection, std::move(answer), true);
        return;
    case channels_command::request:
        return efc_send(efc::request, {}, true);
    case channels_command::close:
        efc_close();
        return efc_send(efc::close, {}, true);
    }
}

// Between audio and fax: the peer takes what stands first.
void h323_channel::efc_switch_coder(uint16_t wanted) {
    complete_capabilities();
    local_.add_fax(own_);
    std::ranges::stable_partition(own_.coders, [&](const coder_entry& entry) {
        return coder_compatible(wanted, entry.coder, choice::exclusive);
    });
    efc_propose({});
}

} // namespace tarv_os

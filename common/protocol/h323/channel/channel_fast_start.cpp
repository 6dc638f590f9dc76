// The media in the messages that set up a call.
#include "common/protocol/h323/channel/h323_channel.h"

namespace tarv_os {

bool h323_channel::efc_allowed() {
    const h323_media_settings settings = call_.media_settings();
    return settings.fast_start && settings.tunneling && !settings.no_efc;
}

call_media h323_channel::with_pending(call_media user) {
    return std::exchange(pending_, {}).value_or(std::move(user));
}

packet_list h323_channel::propose(const packet_list& of_user) {
    packet_list elements = make_proposal(own_, of_user, rules());
    if (!elements.empty())
        peer_proposes_ = proposal_pending_ = false;
    return elements;
}

// ---- The own SETUP

h323_media_message h323_channel::setup_faststart(call_media given) {
    if (state_ != state::init)
        return {};
    const call_media user = with_pending(std::move(given));
    const h323_media_settings settings = call_.media_settings();
    if (negotiates() || mode_ == mode::transit)
        take_capabilities(user.channels);
    if (negotiates())
        complete_capabilities();

    h323_media_message setup;
    if (settings.fast_start && negotiates())
        setup.fast_start = propose(user.faststart);
    else if (settings.fast_start && mode_ == mode::transit)
        setup.fast_start = pass_proposal(user.faststart, own_.key, rules());
    efc_announced_ = efc_allowed() && (mode_ != mode::transit || own_.type != channels_type::h323);
    if (efc_announced_) {
        setup.efc_features = efc::feature;
        setup.efc_command = setup.fast_start.empty() ? efc::request : efc::proposal;
    }
    setup.symmetric_operation =
        (efc_announced_ || !setup.fast_start.empty()) && !settings.plain_peer;
    setup_unanswered_ = true;
    set_state(state::fast_start);
    return setup;
}

call_media h323_channel::message_received(h323_media_message message) {
    h323_peer_media* peer = call_.peer_media();
    if (!peer || close_requested_)
        return {};
    packet_list tunneled = std::exchange(message.h245, {});
    peer->note(message);

    call_media result;
    const bool ends_fast_start = !message.fast_start.empty() || message.fast_connect_refused ||
                                 message.h245_port || !tunneled.empty() ||
                                 message.in == message.carrier::connect ||
                                 (efc_announced_ && (peer->efc || message.efc_command));
    if (!setup_unanswered_) {
        const bool feature_changed = follow_efc_feature(message);
        if (state_ == state::opened_efc || feature_changed)
            efc_message(message, feature_changed);
    } else if (ends_fast_start) {
        setup_unanswered_ = false;
        remote_efc_ = efc_announced_ && (peer->efc || message.efc_command);
        if (state_ == state::fast_start)
            result = answer_faststart(message);
        else
            drop_late_answer(message);
    }
    if (result.channels)
        result.command = channels_command::select;
    // After a FACILITY the call logic has just heard of it.
    if (state_ == state::opened_efc && proposal_pending_ && sends_setup_ &&
        message.in != message.carrier::facility)
        result = {.channels = peer_.encode(), .command = channels_command::proposal};

    other_leg_unaware_ = static_cast<bool>(result.channels);
    h245_address();
    h245_arrived(std::move(tunneled));
    other_leg_unaware_ = false;
    return result;
}

call_media h323_channel::answer_faststart(h323_media_message& message) {
    const state next = remote_efc_ ? state::opened_efc : state::fast_start_complete;
    packet_list& elements = message.fast_start;
    if (!negotiates() && mode_ != mode::transit) {
        if (mode_ == mode::start && !remote_efc_)
            drop_late_answer(message);
        set_state(next);
        return {};
    }
    fast_start_used_ |= !elements.empty();
    state_ = next;
    if (remote_efc_ && message.efc_command) {
        efc_message(message, false);
        return {};
    }
    if (mode_ == mode::transit)
        return take_transit_answer(std::move(elements));
    if (elements.empty())
        return {};
    if (!own_.coders.empty())
        return take_answer(std::move(elements));
    peer_ = read_offer(elements, rules());
    peer_.type = descriptor_type();
    return {};
}

// The result is for the other leg, if there is one.
call_media h323_channel::take_answer(packet_list elements) {
    channel_numbers opened;
    peer_ = read_answer(elements, opened, rules());
    peer_proposes_ = proposal_pending_ = false;
    if (!check_keys())
        return {};
    selected_ = adopt_answer(peer_, own_);
    channels_.adopt(opened);
    if (!selected_.audio.coder && !peer_.coders.empty()) {
        alarm_incompatible();
        return {};
    }
    media_update(&peer_, cause::answer);
    if (ends_here())
        return {};
    return {.channels = last_selection_, .faststart = std::move(elements)};
}

// Also without elements the other leg needs a descriptor, which tells it its mode.
call_media h323_channel::take_transit_answer(packet_list elements) {
    if (elements.empty())
        return {.channels = packet_from_type(descriptor_type())};
    channel_numbers opened;
    channels answer = read_answer(elements, opened, rules());
    channels_.note(opened);
    const auto audio = std::ranges::find_if(answer.coders, [](const coder_entry& entry) {
        return entry.coder != coder::h264 && entry.coder != coder::dtmf;
    });
    if (audio == answer.coders.end())
        answer.coders.clear();
    else
        answer.coders = {{.coder = audio->coder,
                          .xmit = audio->xmit,
                          .recv = audio->recv,
                          .addr = audio->addr,
                          .port = audio->port,
                          .pt = audio->pt}};
    last_selection_ = answer.encode_as(descriptor_type());
    return {.channels = last_selection_, .faststart = std::move(elements)};
}

// The media of the SETUP have moved since, and H.245 is going to find the new ones.
void h323_channel::drop_late_answer(h323_media_message& message) {
    if (std::exchange(remote_efc_, false))
        return call_.efc_send({.replaces_features = true});
    if (message.fast_start.empty())
        return;
    channel_numbers opened;
    read_answer(message.fast_start, opened, rules());
    capabilities_.send_empty_tcs_first();
    channels_.close_first(opened);
}

// ---- The peer's SETUP

// False if it has done that before.
bool h323_channel::take_setup_offer() {
    h323_peer_media* peer = call_.peer_media();
    if (!peer || !peer->offer.channels)
        return false;
    call_media offer = std::exchange(peer->offer, {});
    peer_ = channels::decode(offer.channels);
    peer_elements_ = std::move(offer.faststart);
    setup_received_ = true;
    remote_efc_ = peer_.type == channels_type::h323efc && efc_allowed();
    peer_proposes_ = !peer_.coders.empty() && call_.media_settings().fast_start;
    proposal_pending_ = peer_proposes_ && remote_efc_;
    return true;
}

h323_media_message h323_channel::local_channels(call_media user) {
    h323_media_message message;
    if (state_ == state::init) {
        message = answer_setup(with_pending(std::move(user)));
    } else if (state_ != state::opened_efc) {
        take_late_capabilities(user);
    } else if (user.channels && (mode_ == mode::transit || other_leg_chooses())) {
        message = mode_ == mode::transit ? transit_message(user) : answer_or_propose(user);
        message.efc_features = efc::feature;
    }
    return complete_message(std::move(message));
}

h323_media_message h323_channel::user_channels_command(call_media user) {
    if (state_ == state::init)
        return local_channels(std::move(user));
    if (state_ == state::opened_efc || mode_ == mode::transit)
        efc_command(user);
    else
        take_late_capabilities(user);
    return complete_message({});
}

h323_media_message h323_channel::answer_setup(const call_media& user) {
    take_setup_offer();
    const bool other_leg_lacks_efc =
        mode_ == mode::transit && channels_packet_peek(user.channels).type == channels_type::h323;
    const bool uses_efc = remote_efc_ && !other_leg_lacks_efc;
    state_ = uses_efc ? state::opened_efc : state::fast_start_complete;

    h323_media_message message;
    if (negotiates())
        message = answer_or_propose(user);
    else if (mode_ == mode::transit && (uses_efc || peer_proposes_))
        message = transit_message(user);
    if (uses_efc) {
        message.efc_features = efc::feature;
    } else {
        fast_start_refused_ = message.fast_start.empty();
        peer_proposes_ = proposal_pending_ = false;
    }
    pause_progress();
    return message;
}

h323_media_message h323_channel::answer_or_propose(const call_media& user) {
    if (!user.channels)
        return {.efc_command = user.command == channels_command::request && remote_efc_
                                   ? efc::request
                                   : efc::selection};
    take_capabilities(user.channels);
    if (peer_proposes_)
        return {.fast_start = answer_offer(user)};
    complete_capabilities();
    if (state_ != state::opened_efc)
        return {};
    packet_list elements = propose(user.faststart);
    const uint8_t command = elements.empty() ? efc::selection : efc::proposal;
    return {.fast_start = std::move(elements), .efc_command = command};
}

peer_place h323_channel::place_of_peer() {
    return ends_here() && call_.check_local_addr(peer_.coders.front().addr) ? peer_place::nearby
                                                                            : peer_place::remote;
}

// The answer to the peer's proposal, from the own capabilities.
packet_list h323_channel::answer_offer(const call_media& user) {
    const peer_place place = place_of_peer();
    complete_capabilities(place);
    if (own_.coders.empty() || !check_keys())
        return {};
    auto answer = select_answer(peer_, own_,
                                {.peers_preference = ends_here() && place == peer_place::remote,
                                 .peers_packet_times = ends_here(),
                                 .peers_dtmf_type = mode_ == mode::local},
                                user.faststart, rules());
    if (!answer) {
        alarm_incompatible();
        return {};
    }
    selected_ = answer->selection;
    channels_.adopt(answer->opened);
    proposal_pending_ = false;
    fast_start_used_ = true;
    media_update(&peer_, cause::selection);
    if (user.command == channels_command::proposal && !ends_here())
        send_selection();
    return std::move(answer->elements);
}

// The other leg may have had no coders to name when H.245 began.
void h323_channel::take_late_capabilities(const call_media& user) {
    if (!other_leg_chooses() || !own_.coders.empty() || state_ < state::fast_start_complete ||
        state_ > state::opened || channels::decode(user.channels).coders.empty())
        return;
    take_capabilities(user.channels);
    complete_capabilities();
    if (transport_.is_up() || state_ >= state::opening)
        set_state(state::opening);
}

// What every message after the SETUP says beside its elements.
h323_media_message h323_channel::complete_message(h323_media_message message) {
    const h323_media_settings settings = call_.media_settings();
    const h323_peer_media* peer = call_.peer_media();
    h245_address();
    message.fast_connect_refused =
        (fast_start_refused_ || !settings.fast_start) && !settings.plain_peer;
    if (!(peer && peer->tunneling && settings.tunneling))
        message.h245_port = transport_.listen_port();
    if (message.h245_port)
        message.h245_addr = local_.signaling_addr();
    return message;
}

} // namespace tarv_os

#include "common/protocol/h323/channel/fast_connect.h"

namespace tarv_os {

void fast_connect::send(uint8_t command, packet_list elements, features sent) {
    call_.efc_send({.fast_start = std::move(elements),
                    .efc_command = command,
                    .efc_features = efc::feature,
                    .replaces_features = sent == features::replacement});
}

void fast_connect::propose(const packet_list& from_call_layer, features sent) {
    packet_list elements = own_proposal(from_call_layer);
    own_proposal_pending_ = !elements.empty();
    if (own_proposal_pending_)
        send(efc::proposal, std::move(elements), sent);
}

void fast_connect::restart(channels_command command, const packet_list& from_call_layer) {
    own_proposal_pending_ = false;
    if (command == channels_command::proposal)
        propose(from_call_layer);
    else if (command == channels_command::request)
        send(efc::request);
}

void fast_connect::forget_media() {
    session_.media.clear();
    forget_proposal();
    own_proposal_pending_ = false;
}

void fast_connect::close_media() {
    forget_media();
    call_.efc_send({.efc_command = efc::close});
}

// ---- Messages of the peer

// A peer drops extended fast connect when its call is joined with one that lacks it, and may use it
// again later.
bool fast_connect::update_efc_support(const h323_media_message& message) {
    // A PROGRESS can't announce it. After such an answer, the first sign of it may be a command.
    const bool announced = (message.efc_features & efc::feature) == efc::feature ||
                           (message.efc_command && !session_.has_efc());
    const bool dropped = !announced && message.replaces_features;
    if (dropped)
        session_.set_efc(false);
    if (session_.uses_efc()) {
        if (!dropped)
            return false;
        forget_media();
        session_.enter(local_.negotiates() ? phase::opening : phase::opened);
        return true;
    }
    const bool answers = efc_announced_ && !message.fast_start.empty();
    const bool may_begin = message.efc_command || message.replaces_features || answers;
    if (!announced || !may_begin || !efc_allowed())
        return false;
    session_.set_efc(true);
    session_.media.clear();
    session_.enter(phase::efc);
    return true;
}

void fast_connect::efc_message(h323_media_message& message, bool feature_changed) {
    const bool says_something = message.efc_command || !message.fast_start.empty();
    if (local_.is_transit() && (says_something || feature_changed))
        return pass_on(message);
    if (!says_something || !session_.uses_efc())
        return;
    if (local_.negotiates())
        return efc_answer(message);
    forget_proposal();
    if ((message.efc_command & efc::request) ||
        (local_.is_paused() && (message.efc_command & efc::proposal)))
        call_.efc_send({.efc_command = efc::close});
}

void fast_connect::efc_answer(h323_media_message& message) {
    if (message.efc_command & efc::request) {
        if (local_.other_leg_chooses()) {
            call_media request{.command = channels_command::request};
            if (local_.is_relay()) // the other leg may have no media yet, and must be a relay, too
                request.channels = packet_from_type(channels_type::relay);
            return call_.deliver(sig_event_channels{std::move(request)});
        }
        session_.media.complete_capabilities();
        propose({});
    } else if (message.efc_command & efc::proposal) {
        on_proposal(std::move(message.fast_start));
    } else if (message.efc_command & efc::close) {
        forget_media();
        running_.media_update();
        session_.media.clear();
        if (local_.other_leg_chooses())
            call_.deliver(sig_event_channels{{.command = channels_command::close}});
    } else if (!local_.own().coders.empty()) {
        if (call_media taken = on_answer(std::move(message.fast_start)); taken.channels)
            call_.deliver(sig_event_channels{std::move(taken)});
    }
}

void fast_connect::on_proposal(packet_list elements) {
    if (!proposal_pending_)
        former_peer_ = std::move(peer_);
    peer_ = read_offer(elements, rules());
    peer_.type = running_.descriptor_type();
    peer_elements_ = std::move(elements);
    peer_proposes_ = proposal_pending_ = !peer_.coders.empty();
    if (local_.is_transit() || local_.other_leg_chooses()) {
        call_media media = proposal();
        media.faststart = peer_elements_;
        return call_.deliver(sig_event_channels{std::move(media)});
    }
    refuse_unknown_codecs();
    if (!peer_proposes_)
        return;
    if (packet_list answer = answer_proposal({}); !answer.empty())
        send(efc::selection, std::move(answer));
}

// Refuses a change to codecs that we don't have, by repeating the answer for the running media.
void fast_connect::refuse_unknown_codecs() {
    const channels& own = local_.own();
    if (session_.media.selected().audio.coder && !own.coders.empty() &&
        !has_common_codec(peer_, own))
        peer_ = std::move(former_peer_);
}

void fast_connect::pass_on(h323_media_message& message) {
    if (message.efc_command & efc::proposal)
        return on_proposal(std::move(message.fast_start));
    call_media media{.command = channels_command::select,
                     .faststart = std::move(message.fast_start)};
    channel_numbers opened;
    media.channels =
        read_answer(media.faststart, opened, rules()).encode_as(running_.descriptor_type());
    if (message.efc_command & efc::close) {
        media.command = channels_command::close;
        forget_media();
    } else if (message.efc_command & efc::request) {
        media.command = channels_command::request;
    } else {
        session_.media.add(opened);
    }
    call_.deliver(sig_event_channels{std::move(media)});
}

// ---- Requests of the call layer

void fast_connect::leave() {
    forget_media();
    call_.efc_send({.replaces_features = true});
    session_.enter(phase::opened);
}

h323_media_message fast_connect::next_message(const call_media& user) {
    h323_media_message message =
        local_.is_transit() ? transit_message(user) : answer_or_propose(user);
    message.efc_features = efc::feature;
    return message;
}

h323_media_message fast_connect::transit_message(const call_media& user) {
    using enum channels_command;
    if (user.channels)
        local_.set_own(user.channels);
    if (user.command == close)
        forget_media();
    const bool answers = user.command == none || user.command == select;
    if (!answers && !session_.uses_efc())
        return {}; // a peer without extended fast connect understands only answers

    h323_media_message message;
    if (answers) {
        channel_numbers opened;
        message.fast_start = pass_answer(user.faststart, local_.own().key, opened, rules());
        session_.media.add(opened);
    } else if (user.command == proposal) {
        message.fast_start = pass_proposal(user.faststart, local_.own().key, rules());
        message.efc_command = message.fast_start.empty() ? efc::selection : efc::proposal;
    } else {
        message.efc_command = user.command == close ? efc::close : efc::request;
    }
    if (!message.fast_start.empty()) {
        running_.set_fast_start_used();
        proposal_pending_ = false;
    }
    return message;
}

void fast_connect::command(const call_media& user) {
    if (local_.is_transit())
        return command_in_transit(user);
    if (!local_.negotiates())
        return;
    switch (user.command) {
    case channels_command::proposal:
        local_.set_own(user.channels);
        session_.media.complete_capabilities();
        return propose(user.faststart, features::replacement);
    case channels_command::none:
    case channels_command::select:
        if (!user.channels)
            return;
        if (!proposal_pending_ && !(peer_proposes_ && local_.other_leg_chooses()))
            return;
        local_.set_own(user.channels);
        refuse_unknown_codecs();
        // The other leg has answered an earlier offer, and its answer to this one follows. None
        // follows if its phone has selected a codec that wasn't offered. Both then stay silent.
        if (local_.other_leg_chooses() && !has_common_codec(peer_, local_.own()))
            return;
        if (packet_list answer = answer_proposal(user); !answer.empty())
            send(efc::selection, std::move(answer), features::replacement);
        return;
    case channels_command::request:
        return send(efc::request, {}, features::replacement);
    case channels_command::close:
        forget_media();
        return send(efc::close, {}, features::replacement);
    }
}

void fast_connect::command_in_transit(const call_media& user) {
    const channels_type type = channels_packet_peek(user.channels).type;
    if (session_.uses_efc() && type == channels_type::h323)
        return leave();
    const bool uses_h245 = session_.where() == phase::opened || session_.where() == phase::paused;
    if (uses_h245 && type == channels_type::h323efc && session_.has_efc()) {
        session_.media.clear();
        session_.enter(phase::efc);
    }
    if (!session_.uses_efc())
        return;
    h323_media_message message = transit_message(user);
    send(message.efc_command, std::move(message.fast_start), features::replacement);
}

// Proposes the wanted codec first, since the peer selects the first codec of a proposal.
void fast_connect::switch_coder(uint16_t wanted) {
    if (is_fax(wanted) == is_fax(session_.media.selected().audio.coder))
        return;
    session_.media.complete_capabilities();
    local_.add_fax();
    local_.prefer(wanted);
    propose({});
}

} // namespace tarv_os

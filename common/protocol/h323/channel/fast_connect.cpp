#include "common/protocol/h323/channel/fast_connect.h"

namespace tarv_os {

fast_start_rules fast_connect::rules() const {
    return {.protection = {h235_key_, call_.shared_secret()},
            .keying = local_.settings().keying,
            .relay = local_.is_relay(),
            .no_dtls = local_.no_dtls(call_.media_settings()),
            .no_dtmf = local_.no_dtmf(),
            .trace = trace_};
}

// The calling side must offer fast start to use extended fast connect. The called side needs no
// fast start for it.
bool fast_connect::efc_allowed() const {
    const h323_media_settings settings = call_.media_settings();
    return (settings.fast_start || setup_received_) && settings.tunneling && !settings.no_efc;
}

// Selects the SRTP keys for a proposal and its answer. Returns false if the call uses H.235 media
// security, but the two sides have different cipher suites. The call then ends.
bool fast_connect::choose_keys() {
    if (h235_key_ && local_.own().key.suite != peer_.key.suite) {
        call_.media_alarm(0x60005, "SRTP Key Mismatch");
        return false;
    }
    if (!h235_key_ && local_.is_local())
        local_.settle_keys(peer_, rules());
    return true;
}

packet_list fast_connect::own_proposal(const packet_list& from_call_layer) {
    packet_list elements = make_proposal(local_.own(), from_call_layer, rules());
    if (!elements.empty())
        forget_proposal();
    return elements;
}

// ---- Our SETUP

h323_media_message fast_connect::setup(const call_media& user) {
    const h323_media_settings settings = call_.media_settings();
    h323_media_message setup;
    if (local_.negotiates()) {
        local_.set_own(user.channels);
        session_.media.complete_capabilities();
        if (settings.fast_start)
            setup.fast_start = own_proposal(user.faststart);
    } else if (local_.is_transit()) {
        local_.set_own(user.channels);
        if (settings.fast_start)
            setup.fast_start = pass_proposal(user.faststart, local_.own().key, rules());
    }
    efc_announced_ =
        efc_allowed() && (!local_.is_transit() || local_.own().type != channels_type::h323);
    if (efc_announced_) {
        setup.efc_features = efc::feature;
        setup.efc_command = setup.fast_start.empty() ? efc::request : efc::proposal;
    }
    setup.symmetric_operation =
        (efc_announced_ || !setup.fast_start.empty()) && !settings.plain_peer;
    setup_unanswered_ = true;
    return setup;
}

bool fast_connect::end_wait_if_answered(const h323_media_message& message,
                                        const h323_peer_media& peer, bool has_h245) {
    const bool has_efc = efc_announced_ && (peer.efc || message.efc_command);
    const bool answers = !message.fast_start.empty() || message.fast_connect_refused ||
                         message.h245_port || has_h245 || has_efc ||
                         message.in == h323_media_message::carrier::connect;
    if (!answers)
        return false;
    setup_unanswered_ = false;
    session_.set_efc(has_efc);
    return true;
}

call_media fast_connect::answer_faststart(h323_media_message& message) {
    session_.enter(session_.has_efc() ? phase::efc : phase::waiting);
    packet_list& elements = message.fast_start;
    if (!local_.negotiates() && !local_.is_transit()) {
        if (local_.mode() == media_mode::start && !session_.has_efc())
            drop_late_answer(message);
        return {};
    }
    if (!elements.empty())
        running_.set_fast_start_used();
    if (session_.has_efc() && message.efc_command) {
        efc_message(message, false);
        return {};
    }
    if (local_.is_transit())
        return on_transit_answer(std::move(elements));
    if (elements.empty())
        return {};
    if (!local_.own().coders.empty())
        return on_answer(std::move(elements));
    peer_ = read_offer(elements, rules());
    peer_.type = running_.descriptor_type();
    return {};
}

call_media fast_connect::on_answer(packet_list elements) {
    own_proposal_pending_ = false;
    channel_numbers opened;
    peer_ = read_answer(elements, opened, rules());
    forget_proposal();
    if (!choose_keys())
        return {};
    media_selection selection = adopt_answer(peer_, local_.own());
    if (!selection.audio.coder && !peer_.coders.empty()) {
        const uint16_t running = session_.media.selected().audio.coder;
        if (running && std::ranges::count(peer_.coders, running, &coder_entry::coder)) {
            local_.restore_own();
            return local_.ends_here() ? call_media{} : running_.refusal();
        }
        call_.alarm_incompatible();
        return {};
    }
    session_.media.adopt(std::move(selection), opened);
    call_media selected = running_.media_update(&peer_, running_media::cause::answer);
    if (local_.ends_here())
        return {};
    selected.faststart = std::move(elements);
    return selected;
}

// Even without elements, the other leg needs a descriptor, since its type tells the media mode.
call_media fast_connect::on_transit_answer(packet_list elements) {
    const channels_type type = running_.descriptor_type();
    if (elements.empty())
        return {.channels = packet_from_type(type), .command = channels_command::select};
    channel_numbers opened;
    channels answer = peer_ = read_answer(elements, opened, rules());
    session_.media.add(opened);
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
    return {.channels = answer.encode_as(type),
            .command = channels_command::select,
            .faststart = std::move(elements)};
}

void fast_connect::resume_answer() {
    session_.media.adopt(adopt_answer(peer_, local_.own()), {});
    running_.media_update(&peer_, running_media::cause::answer);
}

// The media have moved since our SETUP, so H.245 negotiates them again. Channels opened by this
// answer must close.
void fast_connect::drop_late_answer(h323_media_message& message) {
    if (session_.has_efc()) {
        session_.set_efc(false);
        return call_.efc_send({.replaces_features = true});
    }
    if (message.fast_start.empty())
        return;
    channel_numbers opened;
    read_answer(message.fast_start, opened, rules());
    session_.close_late(opened);
}

// ---- The peer's SETUP

// Takes over the media offer of the peer's SETUP. Returns false if there is no new offer.
bool fast_connect::adopt_setup_offer() {
    h323_peer_media* peer = call_.peer_media();
    if (!peer || !peer->offer.channels)
        return false;
    call_media offer = std::exchange(peer->offer, {});
    peer_ = channels::decode(offer.channels);
    peer_elements_ = std::move(offer.faststart);
    setup_received_ = true;
    session_.set_efc(peer_.type == channels_type::h323efc && efc_allowed());
    peer_proposes_ = !peer_.coders.empty() && call_.media_settings().fast_start;
    proposal_pending_ = peer_proposes_ && session_.has_efc();
    return true;
}

h323_media_message fast_connect::answer_setup(const call_media& user) {
    adopt_setup_offer();
    const bool other_leg_lacks_efc =
        local_.is_transit() && channels_packet_peek(user.channels).type == channels_type::h323;
    const bool uses_efc = session_.has_efc() && !other_leg_lacks_efc;
    session_.enter(uses_efc ? phase::efc : phase::waiting);

    h323_media_message message;
    if (local_.negotiates())
        message = answer_or_propose(user);
    else if (local_.is_transit() && (uses_efc || peer_proposes_))
        message = transit_message(user);
    if (uses_efc) {
        message.efc_features = efc::feature;
    } else {
        refused_ = message.fast_start.empty();
        forget_proposal();
    }
    return message;
}

h323_media_message fast_connect::answer_or_propose(const call_media& user) {
    const bool requests = user.command == channels_command::request && session_.has_efc();
    if (requests || !user.channels)
        return {.efc_command = requests ? efc::request : efc::selection};
    local_.set_own(user.channels);
    if (peer_proposes_)
        return {.fast_start = answer_proposal(user)};
    session_.media.complete_capabilities();
    if (!session_.uses_efc())
        return {};
    packet_list elements = own_proposal(user.faststart);
    const uint8_t command = elements.empty() ? efc::selection : efc::proposal;
    return {.fast_start = std::move(elements), .efc_command = command};
}

// If two proposals cross, the peer may take our proposal for the answer to its own. So unless the
// call layer has given new capabilities, our answer keeps the ICE credentials of our proposal.
packet_list fast_connect::answer_proposal(const call_media& user) {
    const bool nearby = local_.ends_here() && call_.check_local_addr(peer_.coders.front().addr);
    const bool cross = std::exchange(own_proposal_pending_, false);
    if (!cross || user.channels)
        session_.media.complete_capabilities(nearby ? peer_place::nearby : peer_place::remote);
    if (local_.own().coders.empty() || !choose_keys())
        return {};
    const uint16_t neutral = cross ? local_.own().coder_for_crossed_offer(peer_) : 0;
    if (neutral)
        local_.prefer(neutral);
    auto answer = select_answer(peer_, local_.own(),
                                {.peers_preference = !neutral && local_.ends_here() && !nearby,
                                 .peers_packet_times = local_.ends_here(),
                                 .peers_dtmf_type = local_.is_local()},
                                user.faststart, rules());
    if (!answer) {
        call_.alarm_incompatible();
        return {};
    }
    session_.media.adopt(answer->selection, answer->opened);
    proposal_pending_ = false;
    running_.set_fast_start_used();
    call_media selected = running_.media_update(&peer_, running_media::cause::selection);
    if (user.command == channels_command::proposal && !local_.ends_here())
        call_.deliver(sig_event_channels{std::move(selected)});
    return std::move(answer->elements);
}

// ---- Joining with another channel

// Without extended fast connect, a peer can be answered only in the first message with media. A
// peer that hasn't been called yet is assumed to support extended fast connect.
channel_event_unpause_done fast_connect::describe_peer(stage reached) {
    const bool fresh = adopt_setup_offer();
    const bool not_called = !setup_received_ && reached != stage::in_call;
    const channels_type type =
        session_.has_efc() || not_called ? channels_type::h323efc : channels_type::h323;
    if (reached == stage::unused)
        proposal_pending_ = peer_proposes_;

    channel_event_unpause_done description{.channels = packet_from_type(type)};
    if (proposal_pending_ || (fresh && (session_.has_efc() || reached == stage::unused)))
        description.channels = peer_.encode_as(type);
    if (proposal_pending_) {
        queue elements;
        for (const packet& element : peer_elements_)
            elements.put_tail(element);
        description.faststart = elements.get_all();
    }
    return description;
}

} // namespace tarv_os

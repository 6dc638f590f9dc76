// Media in the call's signalling messages, and H.245 messages, which may be tunnelled in them.
#include "common/protocol/h323/channel/h323_channel.h"

namespace tarv_os {

static constexpr uint32_t round_trip_delay_ticks = 6 * ticks_per_second;

call_media h323_channel::with_pending(call_media user) {
    return std::exchange(pending_, {}).value_or(std::move(user));
}

// ---- Sent

h323_media_message h323_channel::setup_faststart(call_media user) {
    if (state_ != state::init)
        return {};
    h323_media_message setup = fast_connect_.setup(with_pending(std::move(user)));
    if (local_.mode() == media_mode::remote && local_.own().coders.empty())
        offer_ = offer::owed;
    state_ = state::fast_start;
    return setup;
}

h323_media_message h323_channel::local_channels(call_media user) {
    h323_media_message message;
    if (state_ == state::init) {
        state_ = state::agreeing;
        message = fast_connect_.answer_setup(with_pending(std::move(user)));
        if (offer_ == offer::owed)
            reply(channels_command::request);
    } else if (session_.uses_efc()) {
        if (user.channels && (local_.is_transit() || local_.other_leg_chooses()))
            message = fast_connect_.next_message(user);
    } else if (state_ == state::agreeing) {
        follow_answer(user);
        session_.adopt_late_capabilities(user.channels);
    }
    return complete_message(std::move(message));
}

// A SIP phone on the other leg still lists its audio when it closes it, for example to switch to
// fax. Returns false if the offer has no other audio or fax that H.323 can name.
bool h323_channel::drop_closed_audio(call_media& user) const {
    if (user.command != channels_command::proposal || !user.channels ||
        local_.mode() != media_mode::remote || session_.where() == phase::paused)
        return true;
    constexpr uint64_t audio = audio_coders | coder_bit(coder::dtmf);
    channels offer = local_.read(user.channels);
    std::erase_if(offer.coders, [](const coder_entry& entry) {
        return !entry_has_port(entry) && coder_bit(entry.coder) & audio;
    });
    user.channels = offer.encode();
    return std::ranges::any_of(offer.coders, [](const coder_entry& entry) {
        constexpr uint64_t further = video_coders | collaboration_coders | coder_bit(coder::dtmf);
        return entry_has_port(entry) && !(coder_bit(entry.coder) & further);
    });
}

h323_media_message h323_channel::user_channels_command(call_media user) {
    const bool answers_offer = user.command == channels_command::select && offer_ == offer::sent;
    offer_ = user.command == channels_command::request ? offer::owed : offer::none;
    if (state_ == state::init)
        return local_channels(std::move(user));
    if (!drop_closed_audio(user)) {
        call_.deliver(sig_event_channels{running_.refusal()});
    } else if (session_.uses_efc() || local_.is_transit()) {
        fast_connect_.command(user);
    } else if (state_ == state::agreeing) {
        follow_other_leg(user, answers_offer);
        session_.adopt_late_capabilities(user.channels);
        seek_offer();
    }
    return complete_message({});
}

// Adds the values that every message after the SETUP has besides fast start elements. Also starts
// H.245, unless it must still wait for the end of fast start.
h323_media_message h323_channel::complete_message(h323_media_message message) {
    const h323_media_settings settings = call_.media_settings();
    const h323_peer_media* peer = call_.peer_media();
    start_h245();
    message.fast_connect_refused =
        (fast_connect_.is_refused() || !settings.fast_start) && !settings.plain_peer;
    if (!(peer && peer->tunneling && settings.tunneling))
        message.h245_port = session_.transport.announce_port();
    if (message.h245_port)
        message.h245_addr = local_.signaling_addr();
    return message;
}

// ---- Received

call_media h323_channel::message_received(h323_media_message message) {
    h323_peer_media* peer = call_.peer_media();
    if (!peer || close_requested_)
        return {};
    packet_list tunneled = std::exchange(message.h245, {});
    peer->update(message);

    call_media result;
    if (!fast_connect_.awaits_answer()) {
        const bool feature_changed =
            state_ == state::agreeing && fast_connect_.update_efc_support(message);
        pause_progress(); // the message may show that the peer lacks H.245
        if (feature_changed || session_.uses_efc())
            fast_connect_.efc_message(message, feature_changed);
    } else if (fast_connect_.end_wait_if_answered(message, *peer, !tunneled.empty())) {
        if (state_ == state::fast_start) {
            state_ = state::agreeing;
            result = fast_connect_.answer_faststart(message);
        } else {
            fast_connect_.drop_late_answer(message);
        }
    }
    // After a FACILITY, the call layer has already received the proposal as an event of its own,
    // and would offer it to the other leg twice.
    if (session_.uses_efc() && fast_connect_.has_proposal() &&
        message.in != h323_media_message::carrier::facility)
        result = fast_connect_.proposal();

    session_.transit.set_other_leg_unaware(static_cast<bool>(result.channels));
    start_h245();
    h245_arrived(std::move(tunneled));
    session_.transit.set_other_leg_unaware(false);
    return result;
}

// ---- H.245, which waits for the end of fast start

void h323_channel::start_h245() {
    const h323_peer_media* peer = call_.peer_media();
    if (!peer || state_ != state::agreeing || fast_connect_.awaits_answer() ||
        session_.transport.is_up() || close_requested_)
        return;
    const h323_media_settings settings = call_.media_settings();
    if (peer->tunneling && settings.tunneling) {
        session_.transport.use_tunnel();
    } else if (peer->h245_port && !ip_addr_is_any(peer->h245_addr) && !settings.plain_peer &&
               !session_.uses_efc()) {
        if (session_.transport.connect({peer->h245_addr, peer->h245_port}) &&
            session_.where() == phase::waiting)
            agree(phase::connecting);
    }
    h245_up();
}

// Our SETUP has no H.245 address. If the called peer connects without one either, there will be no
// H.245.
bool h323_channel::lacks_h245() const {
    const h323_peer_media* peer = call_.peer_media();
    const h323_media_settings settings = call_.media_settings();
    if (state_ != state::agreeing || !peer || !peer->connected)
        return false;
    const bool tunnels = peer->tunneling && settings.tunneling;
    const bool has_address = peer->h245_port && !settings.plain_peer;
    const bool has_transport = session_.transport.is_up() || session_.transport.connection();
    return !tunnels && !has_address && !has_transport && !session_.has_efc();
}

void h323_channel::h245_up() {
    if (state_ != state::agreeing || fast_connect_.awaits_answer() ||
        !session_.transport.can_go_up())
        return;
    if (session_.go_up() && local_.is_transit())
        running_.media_update();
    if (session_.uses_efc())
        return;
    if (h323_peer_media* peer = call_.peer_media())
        h245_recv(peer->early_h245.take());
    if (call_.media_settings().round_trip_delay)
        delay_timer_.start(round_trip_delay_ticks);
}

void h323_channel::serial_timeoutx(p_timer&, context_t) {
    delay_timer_.start(round_trip_delay_ticks);
    session_.transport.send(h245_delay_request{});
}

void h323_channel::h245_arrived(packet_list messages) {
    if (session_.transport.is_up())
        return h245_recv(std::move(messages));
    for (packet& encoded : messages) {
        const auto message = session_.transport.decode(encoded);
        if (message && std::holds_alternative<h245_end_command>(*message))
            session_.transport.recv_end_session();
        else if (h323_peer_media* peer = call_.peer_media())
            peer->early_h245.add(std::move(encoded));
    }
}

void h323_channel::h245_recv(packet_list messages) {
    for (packet& encoded : messages) {
        const auto outcome = session_.receive(std::move(encoded));
        if (outcome != h245_session::outcome::nothing) {
            call_media selected = running_.media_update();
            if (outcome == h245_session::outcome::peer_pauses)
                selected.channels = packet_from_type(local_.is_local() ? channels_type::h323
                                                                       : channels_type::remote);
            if (outcome == h245_session::outcome::selected && offer_ == offer::owed) {
                selected = running_.offer();
                offer_ = offer::sent;
            }
            if (outcome != h245_session::outcome::media_changed)
                call_.deliver(sig_event_channels{std::move(selected)});
            if (outcome == h245_session::outcome::peer_pauses)
                session_.pause_for_peer();
        }
        pause_progress();
        seek_offer();
    }
    session_.transit.send();
}

} // namespace tarv_os

// Media move when a call is held, transferred or joined with another one. The call layer pauses
// both channels and unpauses them. Then each channel sends to the other, through the call layer:
//
//     UNPAUSE_ACK     its own reference
//     UNPAUSE_START   the other channel's reference, as soon as that has arrived
//     UNPAUSE_DONE    the same reference when its old media have closed, with the proposal of its
//                     peer if that is unanswered
#include "common/protocol/h323/channel/h323_channel.h"

namespace tarv_os {

// ---- Taking the media down

void h323_channel::pause(channel_event_pause& e) {
    local_.pause();
    unpause_ = {};
    other_items_ = {};
    pending_.reset();
    offer_ = offer::none;
    running_.pause();
    media_close();
    if (session_.where() == phase::restarting)
        call_.channel_initialized(start_result::ready);
    if (session_.pause(e.value))
        fast_connect_.close_media();
}

// ---- Agreeing with the other channel

// Of two joined channels, the one with the lower reference acts first, unless there is another
// reason to choose. The upper bits of the reference prefer a channel with extended fast connect,
// then the channel of the called side.
void h323_channel::unpause(channel_event_unpause&) {
    constexpr uint32_t sent_setup = 1u << 30, lacks_efc = 1u << 31;
    channel_event_pause silent;
    if (!local_.is_paused())
        pause(silent);
    local_.resume();
    session_.resume();
    unpause_.started = unpause_.done = false;
    unpause_.ref =
        std::max((kernel::box_unique_id() & (sent_setup - 1)) | (sends_setup_ ? sent_setup : 0) |
                     (session_.has_efc() ? 0 : lacks_efc),
                 1u);
    send_bound(channel_event_unpause_ack{unpause_.ref});
}

void h323_channel::unpause_ack(channel_event_unpause_ack& e) {
    unpause_.peer_ref = e.ref;
    send_bound(channel_event_unpause_start{e.ref});
}

void h323_channel::unpause_start(channel_event_unpause_start& e) {
    if (local_.mode() != media_mode::start || e.ref != unpause_.ref)
        return;
    unpause_.started = true;
    session_.end_music();
    pause_progress();
}

void h323_channel::unpause_done(channel_event_unpause_done& e) {
    if (!e.ref)
        return adopt_descriptor(e.channels);
    if (local_.mode() != media_mode::start || e.ref != unpause_.ref)
        return;
    unpause_.done = true;
    local_.set_own(e.channels);
    queue items;
    if (e.faststart)
        items.put_tail(std::move(e.faststart));
    other_items_ = std::vector(items.begin(), items.end());
    pause_progress();
}

// The call layer may describe new media without an unpause.
void h323_channel::adopt_descriptor(const packet& descriptor) {
    if (local_.is_local()) {
        if (state_ <= state::starting)
            return;
        media_initialized(); // another object takes over the running RTP channel
        if (local_.own().coders.empty())
            local_.set_own(descriptor);
    } else if (local_.mode() != media_mode::none &&
               channels_packet_peek(descriptor).type == channels_type::local) {
        unpause_ = {};
        local_.set_own(descriptor);
        unpause_continue();
    }
}

// ---- New media of the other leg's peer, without a pause

// Handles new media of a SIP phone on the other leg, or its request for an offer.
void h323_channel::follow_other_leg(const call_media& user, bool answers_offer) {
    using enum channels_command;
    if (!unpause_.done && !local_.is_relay() && !has_other_legs_media())
        return;
    const bool offers = user.command == proposal;
    if ((offers || answers_offer || unpause_.done) && !adopt(user.channels)) {
        if (offers)
            call_.deliver(sig_event_channels{running_.refusal()});
        return;
    }
    if (offers || user.command == request)
        reply(user.command);
}

// Adopts new media of the other leg. Returns false if the present ones must continue.
bool h323_channel::adopt(const packet& offered) {
    const channels media = local_.read(offered);
    if (unpause_.done) {
        if (!media.coders.empty())
            local_.set_own(offered); // used as soon as the old media have closed
        return true;
    }
    // A relay's own address stays, so the peer needn't know of the other leg's new media. But the
    // codec can't change.
    if (local_.is_relay()) {
        const channels present = channels::decode(present_media().channels);
        return present.coders.empty() || has_common_codec(media, present);
    }
    if (media.coders.empty())
        return false;
    if (session_.where() != phase::paused && !keeps_channels_for(media))
        return move_to(offered);
    keep_channels(offered);
    return true;
}

// Answers a proposal of the other leg with the peer's media, or offers them if it has requested an
// offer. Does nothing if the peer's address isn't known yet: it follows when our channel is open.
void h323_channel::reply(channels_command command) {
    using enum channels_command;
    const bool knows_address = !unpause_.done && session_.media.selected().audio.remote.port;
    if (session_.where() != phase::paused && !knows_address)
        return;
    if (unpause_.done && std::exchange(unpause_.started, false))
        send_bound(describe_media()); // the other channel still waits for this
    call_media present = present_media();
    if (command == request) {
        offer_ = offer::sent;
        if (session_.where() != phase::paused)
            present = running_.offer();
        else if (present.command == select)
            present.command = proposal;
    }
    call_.deliver(sig_event_channels{std::move(present)});
}

// Returns the media that the other leg can use now. A peer that has paused them gets new ones only
// when it resumes, so until then there are none. But a relay still receives audio at its own port.
call_media h323_channel::present_media() const {
    using enum channels_command;
    if (session_.where() != phase::paused)
        return running_.selected();
    if (local_.is_relay())
        return {.channels = local_.own().encode_as(channels_type::relay), .command = select};
    return {.command = close};
}

// The party that answers may have another media address than the announcements played before.
void h323_channel::follow_answer(const call_media& user) {
    const channels descriptor = local_.read(user.channels);
    if (!has_other_legs_media() || session_.where() == phase::paused || descriptor.coders.empty())
        return;
    const bool is_settled = session_.media.selected().audio.coder;
    if (!keeps_channels_for(descriptor) && (is_settled || !is_where_it_was(descriptor)))
        move_to(user.channels);
    else if (local_.awaits_address())
        keep_channels(user.channels);
}

// The other leg may want an offer before it has described its media. But a peer that uses H.245
// gives its address only when a channel to it opens. So this opens one, in a codec of the peer. The
// peer's own channel waits for the other leg's answer.
void h323_channel::seek_offer() {
    if (offer_ != offer::owed || session_.where() > phase::opening ||
        local_.mode() != media_mode::remote || !local_.own().coders.empty())
        return;
    const channels* peer = session_.read_capabilities();
    if (!peer || peer->coders.empty())
        return;
    local_.assume_codecs_of(*peer);
    local_.drop_fax();
    session_.enter(phase::opening);
}

void h323_channel::keep_channels(const packet& media) {
    local_.set_own(media);
    session_.media.complete_capabilities();
    session_.media.answer_peer();
}

bool h323_channel::has_other_legs_media() const {
    return local_.mode() == media_mode::remote && !local_.own().coders.empty();
}

bool h323_channel::is_where_it_was(const channels& descriptor) const {
    const coder_entry &before = local_.own().coders.front(), &now = descriptor.coders.front();
    return local_.awaits_address() || (now.addr == before.addr && now.port == before.port);
}

// A phone without H.245 can't be notified of new media, so its channels stay.
bool h323_channel::keeps_channels_for(const channels& offer) const {
    return lacks_h245() || (has_running_codec(offer) && is_where_it_was(offer));
}

bool h323_channel::has_running_codec(const channels& offer) const {
    return std::ranges::count(offer.coders, session_.media.selected().audio.coder,
                              &coder_entry::coder);
}

// Without a common codec, the present media continue. Returns false then.
bool h323_channel::move_to(const packet& media) {
    const capability_exchange& capabilities = session_.capabilities();
    if (capabilities.peer() && !capabilities.common_coder(local_.read(media), true, 0).own)
        return false;
    open_anew(media);
    return true;
}

// H.245 can't offer new media during a call, so the channels close and open again towards the new
// address.
void h323_channel::open_anew(const packet& offer) {
    channel_event_pause silent;
    pause(silent);
    local_.resume();
    session_.resume();
    unpause_.done = true;
    local_.set_own(offer);
    pause_progress();
}

// Continues when another channel waits and our old media have closed. Call this after each event
// that may have been the last one missing.
void h323_channel::pause_progress() {
    if (local_.mode() != media_mode::start || !(unpause_.started || unpause_.done) ||
        !(session_.is_down() || lacks_h245()))
        return;
    if (!media_close())
        return; // media_closed() will call this again
    if (std::exchange(unpause_.started, false))
        send_bound(describe_media());
    if (std::exchange(unpause_.done, false))
        unpause_continue();
}

// For a peer without H.245, the other leg must negotiate with the answer that the peer has given.
channel_event_unpause_done h323_channel::describe_media() {
    using stage = fast_connect::stage;
    if (lacks_h245())
        return {unpause_.peer_ref, fast_connect_.answer().encode_as(channels_type::remote)};
    channel_event_unpause_done description = fast_connect_.describe_peer(
        state_ == state::start                      ? stage::unused
        : state_ == state::starting && sends_setup_ ? stage::before_setup
                                                    : stage::in_call);
    description.ref = unpause_.peer_ref;
    return description;
}

} // namespace tarv_os

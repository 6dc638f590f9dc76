#include "common/protocol/sip/negotiation/sip_app_media.h"

#include "common/protocol/sip/negotiation/sip_app_command.h"
#include "common/protocol/sip/negotiation/sip_channel.h"

#include <algorithm>

namespace tarv_os {

// ---- Channels from the call layer

const event_type* sip_app_media::handle(event& e) {
    const sip_channel* channel = call_.channel();
    private_event_media given;
    last_.came_with_conn = e.is<sig_event_conn>();
    if (!channel || !channel->pause.unpausing()) {
        given = sip_read_media(e);
        last_.had_sdp = static_cast<bool>(given.sdp);
        if (given.channels)
            last_.are_from_sip = given.sdp || given.refusal != media_refusal::none;
    }
    if (const auto* begin = e.as<sig_event_setup>()) {
        if (begin->media.channel == 0 || !channel)
            return nullptr;
        if (!given.channels || given.command == channels_command::request)
            return await_first_offer(given.channels);
    } else if (!given.channels && given.command != channels_command::request &&
               given.command != channels_command::close) {
        return nullptr;
    }
    if (!channel || channel->state() == sip_channel::state_id::closed || handle_refusal(given))
        return nullptr;
    if (call_.exchange.is_idle())
        call_.media.save_session();
    const bool has_ports = sip_app_command(call_, descriptions_, last_, given).handle();
    return has_ports ? nullptr : &private_event_media::type;
}

// A SIG_SETUP has brought no offer: either the peer must make one, or SIG_CHANNELS follows.
const event_type* sip_app_media::await_first_offer(const packet& request) {
    const sip_channel& channel = *call_.channel();
    if (request)
        last_.type = channels::decode(request).type;
    if (request || channel.state() == sip_channel::state_id::paused) {
        call_.exchange.accept(sip_exchange_event::app_requests_offer);
        return nullptr;
    }
    if (!call_.exchange.is_idle() && !channel.pause.unpausing())
        return nullptr;
    call_.exchange.accept(sip_exchange_event::app_will_offer);
    return &sig_event_channels::type;
}

// ---- Channels for the call layer

static const char* role_name(const channels_descriptor& side) {
    return side.offers() ? "offer" : side.answers() ? "answer" : "null";
}

call_media sip_app_media::hand_out(channels_command command, const channels& whole) const {
    const channels record = channels_without_closed_audio(whole);
    const bool relay = type() == channels_type::relay;
    call_media media{.channels =
                         record.encode_as(relay ? channels_type::relay : channels_type::remote),
                     .command = command};
    if (command != channels_command::request && !has_our_ports() && !descriptions_.peer.sdp.empty())
        media.faststart.add(descriptions_.peer.get_sdp());
    return media;
}

// Only SIP can tell the other party that the peer still holds the call. In other protocols, ICE and
// DTLS with the peer would fail and end the call. So that party gets silence until the peer
// retrieves the call.
channels sip_app_media::answer_of_peer() {
    channels answer = descriptions_.peer.record;
    if (!call_.hold.peer_holds_on() || type() != channels_type::remote || last_.are_from_sip)
        return answer;
    channels_silence(answer);
    answer.key = {};
    descriptions_.agreed = answer; // the peer's next offer then reaches the call layer
    return answer;
}

channels sip_app_media::active_channels() const {
    const sip_channel& channel = *call_.channel();
    const channels& peer = descriptions_.peer.record;
    channels active{.key = peer.key,
                    .audio = has_our_ports() ? channel.media.transport().audio : peer.audio,
                    .t38 = has_our_ports() ? channel.media.transport().t38 : peer.t38,
                    .coders = {channel.coders.audio()}};
    if (channel.coders.video().coder)
        active.add_coder(channel.coders.video());
    const auto dtmf = std::ranges::find(peer.coders, coder::dtmf, &coder_entry::coder);
    if (dtmf != peer.coders.end() &&
        channels_payload_type(descriptions_.app.record, coder::dtmf) != no_payload_type)
        active.add_coder(*dtmf);
    return active;
}

call_media sip_app_media::channels_out() {
    using enum sip_exchange;
    using enum sip_exchange_event;
    sip_offer_answer& exchange = call_.exchange;
    call_.note_function("channels_out", "media_state=%u channels_net=%s channels_app=%s ...",
                        static_cast<unsigned>(exchange.media_state()),
                        role_name(descriptions_.peer), role_name(descriptions_.app));

    if (exchange.is(app_must_offer))
        return hand_out(channels_command::request, descriptions_.peer.record);
    if (exchange.is_one_of({peer_offered, app_must_answer})) {
        call_.note_function("channels_out", "Provide channels offer ...");
        exchange.accept(offer_given);
        call_media offer = hand_out(channels_command::proposal, descriptions_.peer.record);
        offer.refusal = descriptions_.change.refusal;
        return offer;
    }
    if (exchange.accept(answer_given)) {
        const channels_command wanted = descriptions_.change.wanted_answer;
        if (wanted == channels_command::none) {
            call_.note_function("channels_out", "Don't provide channels answer.");
            return {};
        }
        call_.note_function("channels_out", "Provide channels answer ...");
        call_media answer = hand_out(wanted, answer_of_peer());
        answer.refusal = descriptions_.change.refusal;
        return answer;
    }
    if (exchange.is(app_answered) && call_.channel() && call_.channel()->coders.audio().coder) {
        call_.note_function("channels_out", "Provide active channel ...");
        return hand_out(channels_command::select, active_channels());
    }
    return {};
}

void sip_app_media::fill(call_media& media) {
    const int16_t channel = media.channel;
    if (call_media given = channels_out(); given.channels) {
        media = std::move(given);
        media.channel = channel;
    }
}

bool sip_app_media::complete(event& e) {
    if (auto* offer_or_answer = e.as<sig_event_channels>()) {
        if (!offer_or_answer->media.channels)
            fill(offer_or_answer->media);
        if (!offer_or_answer->media.channels)
            return false;
        offer_or_answer->ice_controlling |= descriptions_.peer.answers();
    }
    call_media* media =
        e.is<sig_event_alert, sig_event_progress, sig_event_conn>() ? sip_media_of(e) : nullptr;
    if (media && !media->channels && call_.exchange.is(sip_exchange::peer_answered))
        fill(*media);
    return true;
}

void sip_app_media::report_channels() {
    call_.process_net_event(sig_event_channels{.media = {.command = channels_command::select}});
}

void sip_app_media::offer_music() {
    descriptions_.clear();
    last_.offer.clear();
    call_.hold.app_describes(false);
}

} // namespace tarv_os
